/**
 * Announces waiting questions; three starting with "Which port?" read "3 questions: Which port?".
 */
export default {
  'be_askUserQuestionGate.multiQuestionPreview': '{count} questions: {first}',
  'be_askUserQuestionGate.notificationTitle': 'The agent has a question',
};
