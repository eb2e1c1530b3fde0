/**
 * Titles reasoning while it runs and afterwards, with or without a known {duration}.
 */
export default {
  'reasoningCard.thinkingTitle': 'Thinking',
  'reasoningCard.thoughtForDuration': 'Thought for {duration}',
  'reasoningCard.thoughtCompleteTitle': 'Thought',
};
