/**
 * Gives the words that tell a chosen answer from a typed one.
 */
export default {
  'askUserQuestionCard.answerChoicePrefix': 'Selected',
  'askUserQuestionCard.answerFreeTextPrefix': 'Typed',
};
