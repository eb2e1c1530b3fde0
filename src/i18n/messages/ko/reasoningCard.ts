/**
 * Titles the reasoning card while thinking and after, with or without {duration}.
 */
export default {
  'reasoningCard.thinkingTitle': '생각 중',
  'reasoningCard.thoughtForDuration': '{duration} 동안 생각함',
  'reasoningCard.thoughtCompleteTitle': '생각함',
};
