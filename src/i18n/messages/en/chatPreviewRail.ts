export default {
  'chatPreviewRail.sideChat.changedMeanwhile': 'Not sent: another conversation was opened meanwhile.',
  'chatPreviewRail.sideChat.unavailable': 'The side chat is not available in this window.',
};
