// What stands in place of a secret. Later passes recognise these texts, so that nothing is replaced twice.
export const REDACTED_TOKEN = '[REDACTED:TOKEN]';
export const REDACTED_BEARER = `Bearer ${REDACTED_TOKEN}`;
export const REDACTED_JWT = '[REDACTED:JWT]';
export const REDACTED_PRIVATE_KEY = '[REDACTED:PRIVATE_KEY]';
export const REDACTED_CREDENTIALS = '[REDACTED:CREDENTIALS]';
export const REDACTED_DIAGNOSTIC = '[REDACTED:DIAGNOSTIC]';

const MARKER = String.raw`\[REDACTED:[A-Z_]+\]`;
const ANY_MARKER = new RegExp(MARKER);
const EVERY_MARKER = new RegExp(MARKER, 'g');
const REDACTION_MARKER = new RegExp(MARKER, 'y');

export function hasRedaction(text: string): boolean {
  return ANY_MARKER.test(text);
}

export function withoutRedactions(text: string): string {
  return text.replace(EVERY_MARKER, '');
}

/** Where the marker that begins at the index ends, or -1 when none begins there. */
export function redactionEndAt(text: string, start: number): number {
  REDACTION_MARKER.lastIndex = start;
  return REDACTION_MARKER.test(text) ? REDACTION_MARKER.lastIndex : -1;
}
