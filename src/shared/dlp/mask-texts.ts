import { isRecord } from '../is-record.ts';

/** A copy of a value with every text in it masked, however deep it lies. */
export function maskTexts(value: unknown, mask: (text: string) => string): unknown {
  if (typeof value === 'string') return mask(value);
  if (Array.isArray(value)) return value.map((item) => maskTexts(item, mask));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, held]) => [key, maskTexts(held, mask)]));
}
