export default {
  'sideChatTarget.label': 'This chat is about',
  'sideChatTarget.remove': 'Remove',
};
