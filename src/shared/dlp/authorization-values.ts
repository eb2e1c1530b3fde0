import { keyCharAt, skipSeparatorSpace } from './escapes.ts';
import { REDACTED_TOKEN } from './redaction-marker.ts';

// What follows "Authorization" is a secret whatever its scheme, also where the header stands in JSON, in JSON inside
// JSON, or on a command line. Everything up to the end of its line goes.
const letterOrEscape = Array.from('authorization', (letter) => {
  const codes = [letter.toUpperCase(), letter].map((form) => form.charCodeAt(0).toString(16));
  return String.raw`(?:${letter}|\\+u00(?:${codes.join('|')}))`;
});
const NOT_INSIDE_WORD = String.raw`(?:(?<![a-z0-9])|(?<=\\[nrtbfv]|\\u[0-9a-f]{4}))`;
const NOT_INSIDE_BACKSLASHES = String.raw`(?!(?<=\\)\\)`;

export const AUTHORIZATION_NAME = new RegExp(
  String.raw`(?<=^|\s)--(?:proxy-)?authorization[ \t]+|${NOT_INSIDE_WORD}${NOT_INSIDE_BACKSLASHES}${letterOrEscape.join('')}`,
  'gi',
);

/** The most that is read after the name in search of its separator. */
export const KEY_WINDOW = 256;

export function maskAuthorizationValues(text: string): string {
  let output = '';
  let copied = 0;
  for (const match of text.matchAll(AUTHORIZATION_NAME)) {
    if (match.index < copied) continue; // a name inside a value that is gone
    const nameEnd = match.index + match[0].length;
    const start = match[0].startsWith('--') ? nameEnd : headerValueStart(text, nameEnd);
    if (start === -1) continue;
    const end = foldedLineEnd(text, start);
    if (end === start) continue;
    output += text.slice(copied, start) + REDACTED_TOKEN;
    copied = end;
  }
  return output + text.slice(copied);
}

function headerValueStart(text: string, nameEnd: number): number {
  const after = keyCharAt(text, nameEnd);
  if (!after || /[a-z0-9]/i.test(after.char)) return -1; // a longer word, such as authorizationUrl
  let at = nameEnd;
  let brokenLine = false;
  for (let unit = 0; unit < KEY_WINDOW; unit += 1) {
    const read = keyCharAt(text, at);
    if (!read) return -1;
    if (read.char === ':' || read.char === '=') return skipSeparatorSpace(text, read.next);
    if (text[at] === '\r' || text[at] === '\n') {
      if (brokenLine) return -1;
      brokenLine = true;
      at = skipSeparatorSpace(text, read.next);
    } else {
      at = read.next;
    }
  }
  return -1;
}

const LINE_END = /\r\n?|\n/g;

/** A header goes on in the next line when that one begins with a space or a tab. */
function foldedLineEnd(text: string, start: number): number {
  LINE_END.lastIndex = start;
  for (let lineEnd = LINE_END.exec(text); lineEnd; lineEnd = LINE_END.exec(text)) {
    const next = text[LINE_END.lastIndex];
    if (next !== ' ' && next !== '\t') return lineEnd.index;
  }
  return text.length;
}
