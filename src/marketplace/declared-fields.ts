import { hasControlChars } from '../shared/display-safe-text.ts';
import { validateExternalUrl } from '../shared/external-url.ts';

// Packages spell the keys of their records in several ways. The first spelling that is present speaks for the field, also
// when what it says is of no use.

export type Fields = Readonly<Record<string, unknown>>;

export function firstPresent(record: Fields, keys: readonly string[]): unknown {
  const key = keys.find((candidate) => Object.hasOwn(record, candidate) && record[candidate] != null);
  return key === undefined ? undefined : record[key];
}

export function boundedText(value: unknown, maxLength: number): string | undefined {
  const text = typeof value === 'string' ? value.trim() : '';
  return text !== '' && text.length <= maxLength && !hasControlChars(text) ? text : undefined;
}

export function normalizedUrl(value: unknown): string | undefined {
  const checked = validateExternalUrl(boundedText(value, 2048));
  return checked.ok ? checked.url.replace(/\/+$/, '') : undefined;
}
