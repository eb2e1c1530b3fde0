/**
 * Labels the buttons of suggestion cards. Later, never and dismiss are separate ways to turn a
 * card down, and never alone promises that the suggestion will not return.
 */
export default {
  'overlayCardRegion.viewResult': 'View result',
  'overlayCardRegion.confirm': 'Continue',
  'overlayCardRegion.continueInNewConversation': 'Continue in new chat',
  'overlayCardRegion.later': 'Later',
  'overlayCardRegion.never': "Don't suggest again",
  'overlayCardRegion.running': 'Running',
  'overlayCardRegion.previous': 'Previous card',
  'overlayCardRegion.next': 'Next card',
  'overlayCardRegion.expand': 'Show whole text',
  'overlayCardRegion.collapse': 'Show less',
  'overlayCardRegion.dismiss': 'Dismiss',
};
