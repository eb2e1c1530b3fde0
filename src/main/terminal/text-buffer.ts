// What a terminal wrote, as plain text in bounded memory: how it began, how it ended, and how much lies between.
export const MAX_LINE_CHARS = 8192;

/**
 * Committed text goes to the head until that is full and then to the tail. The unfinished line
 * stays apart, because a carriage return or a backspace can still change it.
 */
export class PlainTextBuffer {
  readonly #headChars: number;
  readonly #tailChars: number;
  #head = '';
  #tail = '';
  #line = '';
  #crPending = false;
  #total = 0;

  constructor({ headChars, tailChars }: { headChars: number; tailChars: number }) {
    this.#headChars = headChars;
    this.#tailChars = tailChars;
  }

  append(text: string): void {
    for (const char of text) {
      if (char === '\n') {
        this.#crPending = false;
        this.commit(`${this.#line}\n`);
        this.#line = '';
      } else if (char === '\r') {
        // Only noted here: a newline after it keeps the line, any printed character replaces it.
        // The flag outlives the call, so \r and \n may arrive in separate chunks.
        this.#crPending = true;
      } else if (char === '\b') {
        this.#line = this.#line.slice(0, -1);
      } else if (char === '\t' || (char >= ' ' && char !== '\x7f')) {
        this.#write(char);
      }
    }
  }

  #write(char: string): void {
    if (this.#crPending) {
      this.#crPending = false;
      this.#line = ''; // a progress bar draws itself anew
    }
    this.#line += char;
    if (this.#line.length <= MAX_LINE_CHARS) return;
    const kept = MAX_LINE_CHARS / 2;
    // At 8193 characters the first 4097 are committed and 4096 stay editable.
    this.commit(this.#line.slice(0, -kept));
    this.#line = this.#line.slice(-kept);
  }

  commit(text: string): void {
    this.#total += text.length;
    // Once the tail holds text the head is closed, or later text would land before earlier text.
    const room = this.#tail === '' ? this.#headChars - this.#head.length : 0;
    this.#head += text.slice(0, room);
    // With a size of 0, slice(-0) would return the whole string instead of nothing.
    if (this.#tailChars === 0) return;
    this.#tail += text.slice(room);
    // The tail may grow to twice its size before it is cut, which saves a copy on each commit;
    // #keptTail trims it exactly.
    if (this.#tail.length > 2 * this.#tailChars) this.#tail = this.#tail.slice(-this.#tailChars);
  }

  get carriageReturnPending(): boolean {
    return this.#crPending;
  }

  get currentLine(): string {
    return this.#line;
  }

  get lastNonEmptyLine(): string {
    if (this.#line.trim()) return this.#line;
    const lines = (this.#head + this.#tail).split('\n');
    return lines.findLast((line) => line.trim()) ?? '';
  }

  get chars(): number {
    return this.#total + this.#line.length;
  }

  get truncated(): boolean {
    return this.#omitted > 0;
  }

  get text(): string {
    const tail = this.#keptTail;
    const gap = this.truncated ? `\n[\u2026 ${this.#omitted} characters omitted \u2026]\n` : '';
    return this.#head + gap + tail + (this.#line.trim() ? this.#line : '');
  }

  get #keptTail(): string {
    return this.#tailChars === 0 ? '' : this.#tail.slice(-this.#tailChars);
  }

  get #omitted(): number {
    // The unfinished line is not counted, since it is never cut out of the text.
    return this.#total - this.#head.length - this.#keptTail.length;
  }
}
