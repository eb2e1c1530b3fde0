/**
 * Names the kinds of sensitive data that a pattern can match, as labels without slots.
 */
export default {
  'be_dlp.patternCredential': 'Credential',
  'be_dlp.patternResidentId': 'Resident registration number',
  'be_dlp.patternEmail': 'Email address',
  'be_dlp.patternPhoneNumber': 'Phone number',
  'be_dlp.patternCreditCard': 'Card number',
};
