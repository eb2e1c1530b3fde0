/**
 * Texts for choosing where work board tasks ask for approval. The label and hint keys end in the
 * same choice, chat or dialog, and an unusable stored value makes chat apply until it is repaired.
 */
export default {
  'workBoard.approvalSurfaceTitle': 'Questions of the work board',
  'workBoard.approvalSurfaceDescription':
    'Where its tasks will ask before they do something. The work board is not there yet; your choice is kept for it.',
  'workBoard.approvalSurface.chat': 'In the chat',
  'workBoard.approvalSurface.dialog': 'In a dialog',
  'workBoard.approvalSurfaceHint.chat': 'The question waits above the composer of its conversation.',
  'workBoard.approvalSurfaceHint.dialog': 'The question opens on the work board itself.',
  'workBoard.approvalSurfaceReadInvalid': 'What is stored here cannot be used. The chat is used until it is repaired.',
  'workBoard.approvalSurfaceSaveFailed': 'The choice was not saved.',
};
