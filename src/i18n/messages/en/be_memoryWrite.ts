/**
 * Explains why a text was not remembered; only the broader refusal invites saving it again without
 * the secret.
 */
export default {
  'be_memoryWrite.authorizationKeyRejected':
    'Not remembered: the text holds an authorization key. Keys never go into the memory.',
  'be_memoryWrite.credentialRejected':
    'Not remembered: the text seems to hold a password, key or other secret. Save the fact without it.',
};
