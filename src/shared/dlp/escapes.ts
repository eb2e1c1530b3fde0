// Credentials also stand in text that was escaped, once or several times: JSON in a log line, a shell command in JSON.
const JSON_ESCAPES: ReadonlyMap<string | undefined, string> = new Map([
  ['"', '"'],
  ['\\', '\\'],
  ['/', '/'],
  ['b', '\b'],
  ['f', '\f'],
  ['n', '\n'],
  ['r', '\r'],
  ['t', '\t'],
]);

const LETTER_ESCAPES: ReadonlyMap<string | undefined, string> = new Map([
  ['n', '\n'],
  ['r', '\r'],
  ['t', '\t'],
  ['f', '\f'],
  ['v', '\v'],
  ['b', '\b'],
]);

const UNICODE_ESCAPE = /u([0-9a-f]{4})/iy;

/** Takes what stands between the quotes; null when an escape means nothing, so that the caller can assume the worst. */
export function decodeQuotedKey(body: string, quote: string): string | null {
  let key = '';
  for (let at = 0; at < body.length; at += 1) {
    if (body[at] !== '\\') {
      key += body[at];
      continue;
    }
    at += 1;
    const letter = body[at];
    const codeUnit = unicodeEscapeAt(body, at);
    const character = codeUnit ?? (letter === quote ? quote : JSON_ESCAPES.get(letter));
    if (character === undefined) return null;
    key += character;
    if (codeUnit !== undefined) at += 4;
  }
  return key;
}

/** Passes white space, written plainly or as an escape with any number of backslashes before it. */
export function skipSeparatorSpace(text: string, start: number): number {
  let at = start;
  while (at < text.length) {
    if (isSeparatorSpace(text[at]!)) {
      at += 1;
      continue;
    }
    let letterAt = at;
    while (text[letterAt] === '\\') letterAt += 1;
    if (letterAt === at) return at;
    const codeUnit = unicodeEscapeAt(text, letterAt);
    const character = codeUnit ?? LETTER_ESCAPES.get(text[letterAt]);
    if (character === undefined || !isSeparatorSpace(character)) return at;
    at = letterAt + (codeUnit === undefined ? 1 : 5);
  }
  return at;
}

/**
 * Reads one character of a key that may be escaped: what a unicode escape stands for, or one backslash for any other
 * run of them.
 */
export function keyCharAt(text: string, at: number): { char: string; next: number } | undefined {
  if (at >= text.length) return undefined;
  let letterAt = at;
  while (text[letterAt] === '\\') letterAt += 1;
  if (letterAt === at) return { char: text[at]!, next: at + 1 };
  const codeUnit = unicodeEscapeAt(text, letterAt);
  return codeUnit === undefined ? { char: '\\', next: letterAt } : { char: codeUnit, next: letterAt + 5 };
}

export function isSeparatorSpace(character: string): boolean {
  return /^\s$/.test(character);
}

function unicodeEscapeAt(text: string, at: number): string | undefined {
  UNICODE_ESCAPE.lastIndex = at;
  const digits = UNICODE_ESCAPE.exec(text)?.[1];
  return digits === undefined ? undefined : String.fromCharCode(Number.parseInt(digits, 16));
}
