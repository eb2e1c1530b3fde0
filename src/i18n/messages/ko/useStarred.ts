/**
 * Names a starred conversation by its {sessionId} when a text is lacking.
 */
export default {
  'useStarred.sessionFallbackText': '대화 {sessionId}',
};
