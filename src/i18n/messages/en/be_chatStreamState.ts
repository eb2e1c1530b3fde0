/**
 * Numbers answers, as in "Answer 2", and stands in when the model returns none.
 */
export default {
  'be_chatStreamState.answerLabel': 'Answer {index}',
  'be_chatStreamState.emptyAssistantResponse': 'The model gave no answer.',
};
