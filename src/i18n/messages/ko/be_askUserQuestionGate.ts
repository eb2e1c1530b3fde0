/**
 * Korean notification texts; several questions are previewed by {count} and the {first} one.
 */
export default {
  'be_askUserQuestionGate.multiQuestionPreview': '질문 {count}개: {first}',
  'be_askUserQuestionGate.notificationTitle': '에이전트가 질문합니다',
};
