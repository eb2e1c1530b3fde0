/*
 * Turns the byte positions of a parsed tree into spans of the source text. The tree counts UTF-8
 * bytes while a JavaScript string counts UTF-16 units, so the constructor builds a table between
 * the two when they differ, and `bytes` reads it for `span`. The remaining lookups find the
 * parser's annotations for a node by its offsets.
 */
import type { ParserNode as Node } from '../../../../resources/shell-parser/syntax-tree.ts';
import type { ShellDialect, SourceSpan } from './command-model.ts';
import type { ParsedTree } from './parser-runtime.ts';

/** One text with its tree: finds the text of each node. Lives for one conversion. */
export class ShellConversionContext {
  readonly text: string;
  readonly dialect: ShellDialect;
  readonly parsed: ParsedTree;
  readonly #byteLength: number;
  /** Byte offset to text index, -1 inside a character; absent for plain ASCII, where they are equal. */
  readonly #indexes: Int32Array | undefined;
  readonly #braceWords: Set<string>;
  readonly #heredocs: Map<number, ParsedTree['literalHeredocs'][number]>;

  constructor(text: string, dialect: ShellDialect, parsed: ParsedTree) {
    this.text = text;
    this.dialect = dialect;
    this.parsed = parsed;
    this.#byteLength = Buffer.byteLength(text);
    // A character outside ASCII takes more bytes than string units, so equal lengths prove that no
    // table is needed.
    if (this.#byteLength !== text.length) this.#indexes = indexBytes(text, this.#byteLength);
    this.#braceWords = new Set(parsed.braceWords.map(([from, to]) => `${from}:${to}`));
    this.#heredocs = new Map(parsed.literalHeredocs.map((entry) => [entry[0], entry]));
  }

  span(from: Node, to: Node = from): SourceSpan {
    const start = from.Pos?.Offset ?? 0;
    // A missing end gives an empty span at `start`.
    return this.bytes(start, to.End?.Offset ?? start);
  }

  bytes(start: number, end: number): SourceSpan {
    const isRange = Number.isSafeInteger(start) && Number.isSafeInteger(end) && 0 <= start && start <= end;
    if (!isRange || end > this.#byteLength) throw new Error('Invalid shell syntax source span');
    const [from, to] = this.#indexes ? [this.#indexes[start]!, this.#indexes[end]!] : [start, end];
    // An offset inside a character throws instead of cutting the text at a wrong place.
    if (from < 0 || to < 0) throw new Error('Invalid shell syntax text span');
    return { start, end, raw: this.text.slice(from, to) };
  }

  whole(): SourceSpan {
    return { start: 0, end: this.#byteLength, raw: this.text };
  }

  isBraceWord(word: Node): boolean {
    return this.#braceWords.has(`${word.Pos?.Offset}:${word.End?.Offset}`);
  }

  /**
   * The key has the form that `AnswerCheck` demands: `[start,end]` without blanks.
   */
  escapedString(string: Node): string | undefined {
    return this.parsed.escapedStrings[`[${string.Pos?.Offset},${string.End?.Offset}]`];
  }

  literalHeredoc(start: number | undefined) {
    // Checked entries start at 0 or later, so -1 finds nothing.
    return this.#heredocs.get(start ?? -1);
  }
}

/**
 * Holds the text index where each character begins: `éa` has 3 bytes and gives 0, -1, 1, 2. The
 * last entry is the end of the text, which a span may name as its end.
 */
function indexBytes(text: string, byteLength: number): Int32Array {
  const indexes = new Int32Array(byteLength + 1).fill(-1);
  let byte = 0;
  let index = 0;
  for (const character of text) {
    indexes[byte] = index;
    byte += Buffer.byteLength(character);
    index += character.length;
  }
  indexes[byte] = index;
  return indexes;
}
