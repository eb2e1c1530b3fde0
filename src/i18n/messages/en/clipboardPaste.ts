/**
 * Reports pasted images that could not be attached, with {error} in one variant and advice to
 * retry in the other.
 */
export default {
  'clipboardPaste.attachmentLimitReached': 'A message can carry at most {max} attachments. Remove one first.',
  'clipboardPaste.imageSaveFailed': 'The pasted image could not be attached. Copy it again and retry.',
  'clipboardPaste.imageSaveFailedWithError': 'The pasted image could not be attached ({error}).',
};
