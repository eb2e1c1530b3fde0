/**
 * Words the web settings. {label} names the service whose key is meant, and replaceKeyPlaceholder
 * makes clear that typing replaces a key that is already stored.
 */
export default {
  'webTab.pageTitle': '웹',
  'webTab.pageDescription': '에이전트가 웹을 검색하는 방법과 웹 주소를 여는 위치입니다.',
  'webTab.searchEngineTitle': '검색 엔진',
  'webTab.immediateApplyBadge': '바로 적용',
  'webTab.apiKeyTitle': '{label} 키',
  'webTab.apiKeyLabel': '{label} API 키',
  'webTab.keySet': '저장됨',
  'webTab.keyNotSet': '없음',
  'webTab.deleteButton': '키 삭제',
  'webTab.deleteFailed': '키를 삭제하지 못했습니다.',
  'webTab.replaceKeyPlaceholder': '저장된 키를 바꾸려면 입력하세요',
};
