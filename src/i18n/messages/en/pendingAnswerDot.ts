/**
 * Says in words that an answer from the user is awaited.
 */
export default {
  'pendingAnswerDot.label': 'Waiting for you',
};
