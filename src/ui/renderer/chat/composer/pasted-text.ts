import { isUnicodeBoundary } from '../../../../shared/text-window.ts';
import { looksLikeMarker } from './inline-tokens.ts';

export const MAX_PASTED_CHARS = 131_072;
const LONG_CHARS = 2000;
const LONG_LINES = 20;

/** Text that would bury the draft, or that the draft would read as its own marks, is kept apart from it. */
export const belongsInAttachment = (text: string): boolean =>
  text.length > LONG_CHARS || text.split('\n', LONG_LINES + 1).length > LONG_LINES || looksLikeMarker(text);

const omission = (chars: number): string => `\n[… ${chars} characters omitted …]\n`;

/** Keeps the start and, more of it, the end, where logs and errors say what happened. */
export function clipPastedText(text: string): string {
  if (text.length <= MAX_PASTED_CHARS) return text;
  const budget = MAX_PASTED_CHARS - omission(text.length).length;
  let headEnd = Math.floor(budget / 4);
  let tailStart = text.length - (budget - headEnd);
  if (!isUnicodeBoundary(text, headEnd)) headEnd -= 1;
  if (!isUnicodeBoundary(text, tailStart)) tailStart += 1;
  return text.slice(0, headEnd) + omission(tailStart - headEnd) + text.slice(tailStart);
}
