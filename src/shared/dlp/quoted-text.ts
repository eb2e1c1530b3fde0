// Where quoted texts end. Quotes never reach over a line feed: one that is left open would swallow the rest of a log.

/** The index of the quote that closes the one at the start, or -1 when none does before the limit. */
export function closingQuoteOnLine(text: string, start: number, limit: number): number {
  const quote = text[start];
  for (let at = start + 1; at < limit && text[at] !== '\n'; at += 1) {
    if (text[at] === quote) return at;
    if (text[at] === '\\' && text[at + 1] !== '\n') at += 1;
  }
  return -1;
}

/**
 * Finds the end of a text whose own quotes are escaped, as in JSON inside a JSON string. It starts at the backslash of
 * the opening quote; `close` is the backslash of the closing one, or -1.
 */
export function escapedStringScan(text: string, start: number, limit: number): { close: number; scanned: number } {
  let literal = false;
  let at = start + 2;
  while (at < limit && text[at] !== '\n' && text[at] !== '"') {
    const escaped = text[at] === '\\';
    if (escaped && (at + 1 >= limit || text[at + 1] === '\n')) break;
    const char = escaped ? text[at + 1] : text[at];
    if (escaped && char === '"' && !literal) return { close: at, scanned: at };
    literal = escaped && char === '\\' && !literal;
    at += escaped ? 2 : 1;
  }
  return { close: -1, scanned: at };
}
