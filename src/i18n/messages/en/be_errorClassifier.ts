/**
 * Turns failures of a model call into advice for the user. An unreachable model is kept apart from
 * a connection lost in mid-answer, since part of an answer may already exist in the second case.
 * Only the fallback shows the {raw} error.
 */
export default {
  'be_errorClassifier.invalidApiKey': 'The provider refused the API key. Check it in the model settings.',
  'be_errorClassifier.rateLimitExceeded': 'The provider’s rate limit was reached. Try again in a moment.',
  'be_errorClassifier.contextLengthExceeded': 'This conversation is too long for the model.',
  'be_errorClassifier.modelNotFound':
    'The provider does not know this model. Choose another one in the model settings.',
  'be_errorClassifier.networkError': 'The model could not be reached. Check the connection and the provider’s address.',
  'be_errorClassifier.answerBrokeOff': 'The connection to the model was lost in the middle of its answer.',
  'be_errorClassifier.unknownError': 'The model call failed: {raw}',
};
