/**
 * Stands in for a starred conversation's text, identifying it by {sessionId}.
 */
export default {
  'useStarred.sessionFallbackText': 'Conversation {sessionId}',
};
