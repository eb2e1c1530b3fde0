/**
 * Texts for the privacy page: the switch that replaces personal data before a message is sent, and
 * the statistics of what was replaced over {days} days, whose chart needs two days with entries.
 */
export default {
  'privacyTab.pageTitle': 'Privacy',
  'privacyTab.pageDescription': 'What is taken out before anything leaves this computer.',
  'privacyTab.redact': 'Hide personal data from models',
  'privacyTab.redactHint': 'Email addresses, phone numbers and the like are replaced before a message is sent.',
  'privacyTab.statsTitle': 'What was hidden',
  'privacyTab.statsDescription': 'Passwords, keys and personal data that were replaced in the last {days} days.',
  'privacyTab.statsFailed': 'The statistics could not be read.',
  'privacyTab.total': 'Replaced: {count}',
  'privacyTab.sparklineInsufficientData': 'A chart appears after two days with entries.',
};
