import { isCredentialKey } from './credential-keys.ts';
import { decodeQuotedKey, isSeparatorSpace, skipSeparatorSpace } from './escapes.ts';
import { closingQuoteOnLine, escapedStringScan } from './quoted-text.ts';
import { REDACTED_TOKEN, redactionEndAt } from './redaction-marker.ts';

// A value is hidden when its key says that it is a secret, whatever the value looks like: in settings, command lines,
// JSON, and JSON that was escaped into a string. One pass from left to right; keys before a separator are read
// backwards, but never over what was looked at before.
export function redactCredentialAssignments(text: string): string {
  return new AssignmentScan(text).run();
}

/** A key in quotes whose separator lies ahead. What stands inside it is searched on the way there. */
interface QuotedKey {
  readonly close: number;
  readonly separator: number;
  readonly keyStart: number;
  readonly key: string | null;
}

const AUTH_SCHEMES = new Set(['basic', 'bearer', 'digest', 'negotiate', 'token']);
const NONE = -1;

const isBlank = (char: string | undefined) => char === ' ' || char === '\t';
const isJsonSpace = (char: string | undefined) => isBlank(char) || char === '\n' || char === '\r';
const isQuote = (char: string | undefined) => char === '"' || char === "'";
const isSeparator = (char: string | undefined) => char === ':' || char === '=';
const isKeyCharacter = (char: string | undefined) => char !== undefined && /[A-Za-z0-9_.-]/.test(char);

class AssignmentScan {
  readonly #text: string;
  readonly #pending: QuotedKey[] = [];
  #output = '';
  #copied = 0;
  /** No key is read backwards over this index. */
  #floor = 0;
  /** The first character of the line that is more than indentation. */
  #lineFirst = NONE;
  #backslashes = 0;
  /** A string with escaped quotes was searched up to here, so that its own escapes start no new search. */
  #escapedScanned = 0;

  constructor(text: string) {
    this.#text = text;
  }

  run(): string {
    let at = 0;
    while (at < this.#text.length) at = this.#visit(at);
    return this.#output + this.#text.slice(this.#copied);
  }

  /** Answers where the scan goes on. */
  #visit(at: number): number {
    const text = this.#text;
    const char = text[at]!;
    const escaped = this.#backslashes % 2 === 1;
    this.#backslashes = char === '\\' ? this.#backslashes + 1 : 0;

    const key = this.#pending.at(-1);
    if (key && key.separator < at) {
      throw new Error(`credential scan passed the separator of the key at ${key.keyStart}`);
    }
    if (key?.separator === at) {
      this.#pending.pop();
      return this.#assignment(at, key.keyStart, key.key, true);
    }
    if (char === '\n') {
      this.#lineFirst = NONE;
      this.#floor = at + 1;
      return at + 1;
    }
    if (this.#lineFirst === NONE && !isBlank(char) && char !== '\r') this.#lineFirst = at;
    if (key?.close === at) return at + 1;
    if (!escaped && isQuote(char)) this.#quotedKey(at);
    else if (!escaped && char === '\\' && text[at + 1] === '"') this.#escapedKey(at);
    else if (this.#startsFlag(at)) return this.#flag(at);
    else if (isSeparator(char)) return this.#separator(at);
    return at + 1;
  }

  #quotedKey(start: number): void {
    const close = closingQuoteOnLine(this.#text, start, this.#limitAt(start));
    if (close === NONE) return;
    this.#awaitSeparator(start, close, close + 1, () =>
      decodeQuotedKey(this.#text.slice(start + 1, close), this.#text[start]!),
    );
  }

  #escapedKey(start: number): void {
    if (start < this.#escapedScanned) return;
    const { close, scanned } = escapedStringScan(this.#text, start, this.#limitAt(start));
    this.#escapedScanned = scanned;
    if (close === NONE) return;
    this.#awaitSeparator(start, close, close + 2, () => {
      const once = decodeQuotedKey(this.#text.slice(start + 2, close), '"');
      return once && (decodeQuotedKey(once, '"') ?? once);
    });
  }

  #awaitSeparator(keyStart: number, close: number, after: number, decode: () => string | null): void {
    const separator = this.#skip(after, isJsonSpace);
    if (isSeparator(this.#text[separator])) this.#pending.push({ close, separator, keyStart, key: decode() });
  }

  #startsFlag(at: number): boolean {
    const text = this.#text;
    return text[at] === '-' && text[at + 1] === '-' && (at === 0 || isSeparatorSpace(text[at - 1]!));
  }

  #flag(at: number): number {
    const text = this.#text;
    const limit = this.#limitAt(at);
    const nameEnd = this.#skip(at + 2, isKeyCharacter, limit);
    const name = text.slice(at + 2, nameEnd);
    if (name === '' || !isBlank(text[nameEnd]) || !isCredentialKey(name)) return nameEnd;
    const start = this.#skip(nameEnd, isBlank, limit);
    if (start >= limit || text[start] === '-') return nameEnd;
    const end = this.#valueEnd(start, false, limit);
    if (end === start) return nameEnd;
    this.#redact(start, end);
    return end;
  }

  #separator(at: number): number {
    const text = this.#text;
    let end = at;
    while (end > this.#floor && isBlank(text[end - 1])) end -= 1;
    if (end > this.#floor && isQuote(text[end - 1])) end -= 1;
    let start = end;
    while (start > this.#floor && isKeyCharacter(text[start - 1])) start -= 1;
    if (start < end) return this.#assignment(at, start, text.slice(start, end), false);
    this.#floor = at + 1;
    return at + 1;
  }

  /** Hides what is assigned, and what is assigned after that in turn, as in "token = a = b". */
  #assignment(firstSeparator: number, keyStart: number, key: string | null, quoted: boolean): number {
    this.#floor = firstSeparator + 1;
    if (key !== null && !isCredentialKey(key)) return firstSeparator + 1;
    const text = this.#text;
    const limit = this.#limitAt(firstSeparator);
    // The line of an environment file is one value, spaces and all.
    let wholeLine = text[firstSeparator] === '=' && keyStart === this.#lineFirst;
    let separator = firstSeparator;
    let resume = firstSeparator + 1;
    for (;;) {
      const first = separator === firstSeparator;
      const start = this.#skip(separator + 1, first && !quoted ? isBlank : isJsonSpace);
      if (this.#isRedacted(start, limit)) return resume;
      let end = this.#valueEnd(start, wholeLine, limit);
      if (text.slice(separator + 1, start).includes('\n')) end = Math.max(end, this.#lineEnd(start, limit));
      if (end <= start) return resume;
      this.#redact(start, end);
      resume = end;
      separator = this.#skip(end, isJsonSpace);
      if (separator >= limit || !isSeparator(text[separator])) return resume;
      this.#floor = separator + 1;
      wholeLine = false;
    }
  }

  #isRedacted(start: number, limit: number): boolean {
    const marker = skipSeparatorSpace(this.#text, start);
    if (marker > limit) return false;
    const end = redactionEndAt(this.#text, marker);
    return end !== -1 && (end >= limit || isSeparatorSpace(this.#text[end]!));
  }

  #redact(start: number, end: number): void {
    this.#output += this.#text.slice(this.#copied, start) + REDACTED_TOKEN;
    this.#copied = end;
    this.#floor = end;
    if (this.#text.slice(start, end).includes('\n')) this.#lineFirst = start;
    this.#backslashes = 0;
  }

  #valueEnd(start: number, wholeLine: boolean, limit: number): number {
    const text = this.#text;
    if (start >= limit) return start;
    if (isQuote(text[start])) {
      const close = closingQuoteOnLine(text, start, limit);
      return close === NONE ? limit : close + 1;
    }
    if (text[start] === '\\' && text[start + 1] === '"') {
      const { close } = escapedStringScan(text, start, limit);
      return close === NONE ? limit : close + 2;
    }
    if (wholeLine) return this.#lineEnd(start, limit);
    const wordEnd = this.#skip(start, isWordCharacter, limit);
    if (!AUTH_SCHEMES.has(text.slice(start, wordEnd).toLowerCase())) return wordEnd;
    return this.#skip(this.#skip(wordEnd, isBlank, limit), isWordCharacter, limit);
  }

  #lineEnd(start: number, limit: number): number {
    return this.#skip(start, (char) => char !== '\n' && char !== '\r', limit);
  }

  #skip(start: number, passes: (char: string | undefined) => boolean, limit = this.#text.length): number {
    let at = start;
    while (at < limit && passes(this.#text[at])) at += 1;
    return at;
  }

  /** A value that stands inside a quoted key ends with the key. */
  #limitAt(at: number): number {
    const key = this.#pending.at(-1);
    return key && at < key.close ? key.close : this.#text.length;
  }
}

function isWordCharacter(char: string | undefined): boolean {
  return char !== undefined && !isSeparatorSpace(char);
}
