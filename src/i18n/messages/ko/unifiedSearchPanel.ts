/**
 * Words the search over memory and conversations. nothing means the search found no match, while
 * failed means the memory could not be read.
 */
export default {
  'unifiedSearchPanel.title': '검색',
  'unifiedSearchPanel.placeholder': '메모리와 대화 검색',
  'unifiedSearchPanel.notes': '메모리',
  'unifiedSearchPanel.conversations': '대화',
  'unifiedSearchPanel.searching': '검색 중…',
  'unifiedSearchPanel.nothing': '찾은 항목이 없습니다. 다른 단어로 검색해 보세요.',
  'unifiedSearchPanel.failed': '이 프로젝트의 메모리를 읽지 못했습니다.',
  'unifiedSearchPanel.retry': '다시 시도',
  'unifiedSearchPanel.openFailed': '대화를 열지 못했습니다. 삭제되었을 수 있습니다.',
};
