/**
 * Words transcript navigation and search. Korean puts the total first: with {current} 3 and
 * {total} 12, searchCount gives "12개 중 3".
 */
export default {
  'transcript.toEnd': '맨 끝으로',
  'transcript.toEndWithNews': '맨 끝으로, 아래에 새 내용 있음',
  'transcript.answers': '내 답변',
  'transcript.answersDismissed': '질문을 건너뜀',
  'transcript.searchLabel': '이 대화에서 검색',
  'transcript.searchCount': '{total}개 중 {current}',
  'transcript.searchNothing': '일치하는 항목 없음',
  'transcript.searchPrevious': '이전 항목',
  'transcript.searchNext': '다음 항목',
  'transcript.searchCase': '대소문자 구분',
  'transcript.searchClose': '검색 닫기',
};
