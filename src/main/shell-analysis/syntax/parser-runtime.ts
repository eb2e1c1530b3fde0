// The door to the parser. What comes back decides over what may run, so every answer is checked before it is used, and
// a parser that broke once is not asked again: nothing is ever allowed because the parser failed.
import { runtime, type ParserOptions } from '../../../../resources/shell-parser/index.ts';
import type { ParserNode } from '../../../../resources/shell-parser/syntax-tree.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { PARSER_LIMITS, SOURCE_LIMIT_REASON } from '../limits.ts';

export type { ParserOptions };

/** The text is not modelled. Its reason goes to the caller; the parser is well. */
export class ShellRefusal extends Error {}

/**
 * An answer that passed `AnswerCheck`. Offsets are UTF-8 bytes unless said otherwise. The nodes
 * inside `tree` are not checked there, only that its root is a `File`.
 */
export interface ParsedTree {
  tree: ParserNode;
  braceWords: [number, number][];
  escapedStrings: Record<string, string>;
  /** First and last byte, then first and last index in the text. */
  literalHeredocs: [number, number, number, number][];
  totalTokens: number;
}

interface ParserRuntime {
  exited: boolean;
  parse(text: string, options?: ParserOptions): string;
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/**
 * Checks one answer against the source it was made for. Any mismatch throws, and `invoke` then
 * treats the parser as broken; an `error` in proper form is returned as a normal result.
 */
class AnswerCheck {
  readonly #bytes: Buffer;
  readonly #textLength: number;

  constructor(source: string, bytes: Buffer) {
    this.#bytes = bytes;
    this.#textLength = source.length;
  }

  read(answer: unknown): ParsedTree | { error: string; totalTokens: number } {
    // The size is checked before `JSON.parse`, so an oversized answer is not turned into objects
    // first.
    if (typeof answer !== 'string' || Buffer.byteLength(answer) > PARSER_LIMITS.outputBytes) {
      throw new Error('Invalid shell parser output');
    }
    const result: unknown = JSON.parse(answer);
    if (!isRecord(result)) throw new Error('Invalid shell parser result');
    const { totalTokens } = result;
    // Checked before the two forms part, so `{"error":"x"}` without a count is a broken parser and
    // not an ordinary syntax error.
    if (!isCount(totalTokens)) throw new Error('Invalid shell parser token count');
    if ('error' in result) {
      const { error } = result;
      if (Object.keys(result).length !== 2 || typeof error !== 'string' || !error) {
        throw new Error('Invalid shell parser failure');
      }
      return { error, totalTokens };
    }
    const { tree, braceWords, escapedStrings, literalHeredocs } = result;
    // Exactly five keys: an added one fails here even if the rest is right. `literalHeredocs` has
    // its own type check in `#checkHeredocs`.
    const isWhole =
      Object.keys(result).length === 5 &&
      isRecord(tree) &&
      tree.Type === 'File' &&
      Array.isArray(braceWords) &&
      isRecord(escapedStrings);
    if (!isWhole) throw new Error('Missing shell syntax tree');
    this.#checkBraceWords(braceWords);
    this.#checkHeredocs(literalHeredocs);
    this.#checkStrings(escapedStrings);
    return { tree, braceWords, escapedStrings, literalHeredocs, totalTokens } as ParsedTree;
  }

  #checkBraceWords(words: unknown[]): void {
    if (words.length > PARSER_LIMITS.nodes || !words.every((word) => this.#isRange(word))) {
      throw new Error('Invalid shell brace annotations');
    }
  }

  #checkHeredocs(entries: unknown): void {
    if (!Array.isArray(entries)) throw new Error('Invalid shell literal data annotations');
    // Carried from entry to entry, so the check relies on `every` going through them in order.
    let previousEnd = 0;
    const isEntry = (entry: unknown): boolean => {
      if (!Array.isArray(entry) || entry.length !== 4 || !this.#isRange(entry.slice(0, 2))) return false;
      const [from, to, textFrom, textTo] = entry as [number, number, unknown, unknown];
      // An entry may begin where the last one ended but not before it, which rules out overlaps
      // and a wrong order.
      if (from < previousEnd || !isCount(textFrom) || !isCount(textTo)) return false;
      previousEnd = to;
      return textFrom <= textTo && textTo <= this.#textLength;
    };
    if (entries.length > PARSER_LIMITS.nodes || !entries.every(isEntry)) {
      throw new Error('Invalid shell literal data range');
    }
  }

  #checkStrings(strings: Record<string, unknown>): void {
    const entries = Object.entries(strings);
    // The pattern comes first because the key is then parsed as JSON: `[0,2]` becomes the pair
    // that `#isRange` takes.
    const isEntry = ([key, value]: [string, unknown]) =>
      /^\[\d+,\d+\]$/.test(key) && this.#isRange(JSON.parse(key)) && typeof value === 'string' && !value.includes('\0');
    if (entries.length > PARSER_LIMITS.nodes || !entries.every(isEntry)) {
      throw new Error('Invalid shell string annotations');
    }
  }

  /**
   * Both ends must lie between characters, and an empty range is allowed. For `é`, the bytes C3
   * A9, offsets 0 and 2 pass; offset 1 finds A9, a continuation byte, and fails.
   */
  #isRange(value: unknown): boolean {
    if (!Array.isArray(value) || value.length !== 2) return false;
    const isBoundary = (offset: unknown) =>
      isCount(offset) &&
      offset <= this.#bytes.length &&
      (offset === this.#bytes.length || (this.#bytes[offset]! & 0xc0) !== 0x80);
    return isBoundary(value[0]) && isBoundary(value[1]) && value[0] <= value[1];
  }
}

/**
 * Holds one parser and the first failure it had. Once `#failure` is set, every later `invoke`
 * throws that same error without calling the parser.
 */
export class ShellParserRuntime {
  readonly #runtime: ParserRuntime;
  #failure: Error | undefined;

  constructor(parser: ParserRuntime) {
    this.#runtime = parser;
  }

  invoke(source: string, options?: ParserOptions): ParsedTree | { error: string; totalTokens: number } {
    // `??=` keeps an earlier failure, which says more than the exit that followed it.
    if (this.#runtime.exited) this.#failure ??= new Error('Shell parser runtime exited');
    if (this.#failure) throw this.#failure;
    // `Buffer.from` would replace a lone surrogate, and the byte offsets would then belong to a
    // different text. This refusal and the next are thrown outside the `try`, so they do not mark
    // the parser as failed.
    if (!source.isWellFormed()) throw new ShellRefusal('Shell command contains an unpaired surrogate');
    const bytes = Buffer.from(source);
    // The limit counts bytes: a text of `é` reaches it at half the characters of one of `x`.
    if (bytes.length > PARSER_LIMITS.sourceBytes) throw new ShellRefusal(SOURCE_LIMIT_REASON);
    try {
      const answer = options ? this.#runtime.parse(source, options) : this.#runtime.parse(source);
      return new AnswerCheck(source, bytes).read(answer);
    } catch (error) {
      // Covers a parser that throws and an answer that fails its check alike. A thrown value that
      // is no `Error` is replaced, since `#failure` must be truthy to block later calls.
      this.#failure = error instanceof Error ? error : new Error('Shell parser runtime failed');
      throw this.#failure;
    }
  }
}

/**
 * One instance for all callers of `invokeShellParserRuntime`, so a failure met by one of them
 * stops the others too.
 */
const shared = new ShellParserRuntime(runtime);

export const invokeShellParserRuntime = (source: string, options?: ParserOptions) => shared.invoke(source, options);
