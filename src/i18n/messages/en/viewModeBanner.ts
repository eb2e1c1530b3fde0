/**
 * Marks a past view of the conversation: the first {slicedRangeEnd} messages, shown in their
 * earlier state.
 */
export default {
  'viewModeBanner.title': 'Checkpoint {compactNum}',
  'viewModeBanner.messageRange': 'The first {slicedRangeEnd} messages, as they were then.',
  'viewModeBanner.exitButton': 'Back to now',
  'viewModeBanner.exitAriaLabel': 'Leave the checkpoint and show the conversation as it is now',
};
