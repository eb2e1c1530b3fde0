import { withoutRedactions } from './redaction-marker.ts';

export const CREDENTIAL_WORDS = [
  'token',
  'secret',
  'password',
  'passwd',
  'pwd',
  'apikey',
  'api_key',
  'api-key',
  'accesskey',
  'access_key',
  'access-key',
  'privatekey',
  'private_key',
  'private-key',
  'credential',
  'bearer',
] as const;

/** Whether the name of a field, a variable or a flag says that its value is a secret. */
export function isCredentialKey(key: string): boolean {
  const rest = withoutRedactions(key);
  if (rest !== key && rest.trim() === '') return true; // who hid the key had a reason to
  const name = rest.toLowerCase();
  if (CREDENTIAL_WORDS.some((word) => name.includes(word))) return true;
  return name.split(/[^a-z0-9]/).some((part) => part === 'auth' || part === 'pat');
}
