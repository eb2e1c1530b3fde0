/**
 * Offers Korean placeholder text for a missing key, a streaming answer and the idle state.
 */
export default {
  'composerPlaceholder.apiKeyMissing': '시작하려면 설정에서 API 키를 추가하세요',
  'composerPlaceholder.streamingHint': '다음 메시지를 입력하세요. {shortcut} 바로 보내기',
  'composerPlaceholder.defaultHint': '무엇이든 요청하세요. / 명령, @ 파일, {pasteModifier}+V 이미지',
};
