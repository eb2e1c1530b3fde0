/**
 * Labels a side chat's subject; the empty hint differs for browser and terminal.
 */
export default {
  'sideChatTarget.label': 'This chat is about',
  'sideChatTarget.remove': 'Remove',
  'sideChatTarget.empty.browser': 'Ask something about this page.',
  'sideChatTarget.empty.terminal': 'Ask something about this terminal.',
};
