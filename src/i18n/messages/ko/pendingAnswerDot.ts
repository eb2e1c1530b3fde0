/**
 * Labels the dot that marks an answer still awaited.
 */
export default {
  'pendingAnswerDot.label': '답변을 기다리는 중',
};
