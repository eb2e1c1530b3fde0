/**
 * Labels the button for a new chat.
 */
export default {
  'mainToolbar.newChat': 'New chat',
};
