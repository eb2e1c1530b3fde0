/**
 * Covers the side chat, the choice and removal of project folders, and files too large to preview.
 * changedMeanwhile opens with "Not sent", which tells the user that the text still has to be sent.
 */
export default {
  'chatPreviewRail.pickRootTitle': 'Choose a project folder',
  'chatPreviewRail.sideChat.changedMeanwhile': 'Not sent: another conversation was opened meanwhile.',
  'chatPreviewRail.sideChat.empty': 'Ask something on the side. The main conversation does not see it.',
  'chatPreviewRail.sideChat.label': 'Side chat',
  'chatPreviewRail.sideChat.new': 'New side chat',
  'chatPreviewRail.sideChat.unavailable': 'The side chat is not available in this window.',
  'chatPreviewRail.removeRootCleanupPending': 'Some of its traces are still being cleaned up.',
  'chatPreviewRail.fileErrorTooLarge': 'This file is too large to be previewed.',
};
