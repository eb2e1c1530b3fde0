export default {
  'chatPreviewRail.sideChat.unavailable': 'The side chat is not available in this window.',
};
