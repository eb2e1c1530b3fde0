/**
 * Gives the chat tab its title.
 */
export default {
  'chatTab.title': 'Chat',
};
