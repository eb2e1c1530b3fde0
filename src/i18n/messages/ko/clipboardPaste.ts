/**
 * Reports in Korean a pasted image that could not be attached, with or without an error detail.
 */
export default {
  'clipboardPaste.attachmentLimitReached':
    '메시지 하나에는 첨부 항목을 최대 {max}개까지 넣을 수 있습니다. 먼저 하나를 제거해 주세요.',
  'clipboardPaste.imageSaveFailed': '붙여넣은 이미지를 첨부하지 못했습니다. 다시 복사해 시도해 주세요.',
  'clipboardPaste.imageSaveFailedWithError': '붙여넣은 이미지를 첨부하지 못했습니다({error}).',
};
