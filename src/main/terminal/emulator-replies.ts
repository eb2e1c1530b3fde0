// A program can ask the terminal's view what it is, and the view answers through the same channel as the keyboard. Such
// an answer must not pass for typing: the user would seem to have taken the terminal in hand.
const MAX_OUTSTANDING_REPLIES = 64;
const REPLY_EXPECTATION_TTL_MS = 5000;

const ESC = '\\u001b';
const reply = (pattern: string) => new RegExp(`^${ESC}${pattern}$`);

const REPLIES: readonly (readonly [RegExp, (match: RegExpExecArray) => string])[] = [
  [reply('\\[\\?[\\d;]*c'), () => 'da1'],
  [reply('\\[>[\\d;]*c'), () => 'da2'],
  [reply('\\[[03]n'), () => 'status'],
  [reply('\\[\\d+;\\d+R'), () => 'cursor'],
  [reply('\\[\\?\\d+;\\d+(?:;\\d+)?R'), () => 'cursor-private'],
  [reply('\\[(\\??\\d{1,5});[0-4]\\$y'), ([, mode]) => `mode:${mode}`],
  [
    reply(`\\](1[012]|4;\\d{1,3});rgb:[\\da-fA-F]{1,4}(?:/[\\da-fA-F]{1,4}){2}(?:\\u0007|${ESC}\\\\)`),
    ([, slot]) => `color:${slot}`,
  ],
  [reply('\\[[IO]'), () => 'focus'],
];

const QUERIES: Readonly<Record<string, string>> = {
  c: 'da1',
  '0c': 'da1',
  '>c': 'da2',
  '>0c': 'da2',
  '5n': 'status',
  '6n': 'cursor',
  '?6n': 'cursor-private',
};

export class EmulatorReplyLedger {
  readonly #now: () => number;
  #outstanding: { kind: string; at: number }[] = [];
  #focusReports = false;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** A control sequence of the output: its parameters, and the character that ends it. */
  noteQuery(params: string, final: string): void {
    const kind = QUERIES[params + final];
    if (kind) this.expect(kind);
    const [, mode] = final === 'p' ? (/^(\??\d{1,5})\$$/.exec(params) ?? []) : [];
    if (mode) this.expect(`mode:${mode}`);
    const isFocusMode = params.startsWith('?') && params.slice(1).split(';').includes('1004');
    if (isFocusMode && (final === 'h' || final === 'l')) this.#focusReports = final === 'h';
  }

  noteOscQuery(payload: string): void {
    const [, slot] = /^(1[012]|4;\d{1,3});\?$/.exec(payload) ?? [];
    if (slot) this.expect(`color:${slot}`);
  }

  expect(kind: string): void {
    this.#outstanding = [...this.#outstanding.slice(1 - MAX_OUTSTANDING_REPLIES), { kind, at: this.#now() }];
  }

  isEmulatorReply(input: string): boolean {
    const oldest = this.#now() - REPLY_EXPECTATION_TTL_MS;
    this.#outstanding = this.#outstanding.filter(({ at }) => at >= oldest);
    for (const [pattern, kindOf] of REPLIES) {
      const match = pattern.exec(input);
      if (!match) continue;
      const kind = kindOf(match);
      if (kind === 'focus') return this.#focusReports;
      const index = this.#outstanding.findIndex((expected) => expected.kind === kind);
      if (index >= 0) this.#outstanding.splice(index, 1);
      return index >= 0;
    }
    return false;
  }
}
