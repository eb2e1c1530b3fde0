/**
 * Korean prefixes that tell a picked choice from a typed answer.
 */
export default {
  'askUserQuestionCard.answerChoicePrefix': '선택',
  'askUserQuestionCard.answerFreeTextPrefix': '입력',
};
