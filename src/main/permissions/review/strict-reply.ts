import { isRecord } from '../../../shared/is-record.ts';

/**
 * A model's answer that decides something is the very object that was asked for, or it counts for nothing: text around it
 * may be somebody else's.
 */
export function strictReply(text: string, maxChars: number, keys: readonly string[]): Record<string, unknown> | null {
  if (text.length > maxChars || !text.startsWith('{') || !text.endsWith('}')) return null;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isRecord(value)) return null;
  const found = Object.keys(value);
  return found.length === keys.length && keys.every((key) => found.includes(key)) ? value : null;
}

/** In one line, or nothing when only blanks were said. */
export function cleanText(value: unknown, maxChars: number): string | undefined {
  if (typeof value !== 'string') return undefined;
  const text = value
    .replaceAll(/[\p{Cc}\p{Cf}\s]+/gu, ' ')
    .trim()
    .slice(0, maxChars);
  return text === '' ? undefined : text;
}
