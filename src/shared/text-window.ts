// Long texts are shown in pieces. Offsets count UTF-16 units, and no piece begins or ends inside a character.
export interface TextWindow {
  startOffset: number;
  endOffset: number;
  /** Where the next window begins; null at the end of the text. */
  nextOffset: number | null;
  hasMore: boolean;
  text: string;
}

export interface HeadTailPreview {
  head: string;
  tail: string;
  omittedChars: number;
}

export function isUnicodeBoundary(text: string, offset: number): boolean {
  return !(isHighSurrogate(text.charCodeAt(offset - 1)) && isLowSurrogate(text.charCodeAt(offset)));
}

export function containsUnpairedSurrogate(text: string): boolean {
  return !text.isWellFormed();
}

/** The end of a text, without half a character at its start. */
export function lastChars(text: string, maximum: number): string {
  const start = Math.max(0, text.length - maximum);
  return text.slice(isUnicodeBoundary(text, start) ? start : start + 1);
}

/** Ask for two units or more: one unit at the start of a pair gives an empty window that leads nowhere. */
export function readBoundedTextWindow(text: string, start: number, maximum: number): TextWindow {
  let end = Math.min(text.length, start + maximum);
  if (!isUnicodeBoundary(text, end)) end -= 1;
  const hasMore = end < text.length;
  return {
    startOffset: start,
    endOffset: end,
    nextOffset: hasMore ? end : null,
    hasMore,
    text: text.slice(start, end),
  };
}

export function buildHeadTailPreview(text: string, maxChars: number, maxLines = 80): HeadTailPreview {
  if (maxChars <= 0) return { head: '', tail: '', omittedChars: text.length };
  if (text.length <= maxChars && countLineFeeds(text) < maxLines) return { head: text, tail: '', omittedChars: 0 };

  let headEnd = Math.ceil(maxChars / 2);
  if (!isUnicodeBoundary(text, headEnd)) headEnd -= 1;
  headEnd = endOfFirstLines(text, Math.ceil(maxLines / 2), headEnd);

  let tailStart = Math.max(headEnd, text.length - (maxChars - headEnd));
  if (!isUnicodeBoundary(text, tailStart)) tailStart += 1;
  tailStart = startOfLastLines(text, Math.floor(maxLines / 2), tailStart);

  return { head: text.slice(0, headEnd), tail: text.slice(tailStart), omittedChars: tailStart - headEnd };
}

function countLineFeeds(text: string): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) count += 1;
  return count;
}

/** The offset of the line feed behind the given number of lines, or `limit` when that comes first. */
function endOfFirstLines(text: string, lines: number, limit: number): number {
  let end = -1;
  for (let line = 0; line < lines; line += 1) {
    end = text.indexOf('\n', end + 1);
    if (end === -1 || end >= limit) return limit;
  }
  return Math.max(end, 0);
}

function startOfLastLines(text: string, lines: number, limit: number): number {
  let start = text.length + 1;
  for (let line = 0; line < lines; line += 1) {
    if (start < 2) return limit;
    start = text.lastIndexOf('\n', start - 2) + 1;
    if (start <= limit) return limit;
  }
  return Math.min(start, text.length);
}

function isHighSurrogate(code: number): boolean {
  return code >= 0xd800 && code < 0xdc00;
}

function isLowSurrogate(code: number): boolean {
  return code >= 0xdc00 && code < 0xe000;
}
