// Reads the words of the syntax tree: what is text, what stands for something else, and what is not followed at all.
import { literalText, nodesOf, type ParserNode as Node } from '../../../../resources/shell-parser/syntax-tree.ts';
import type { ShellSequence, ShellWord, SourceSpan, WordPart } from './command-model.ts';
import type { ShellConversionContext } from './conversion-context.ts';
import { splitLiteralText, splitTildeText, type WordMode } from './literal-text.ts';
import { literalWord, wordStaticValue } from './shell-words.ts';

/**
 * Marks one part of a word as not followed. The word then has no static value, but its other parts
 * are still read.
 */
const unknown = (reason: string): WordPart => ({ kind: 'unknown', reason });

/**
 * Flags on a parameter node that transform what it yields, as in `${#x}`, `${!x}` or `${x/a/b}`.
 * One of them is enough to make the expansion unknown.
 */
const EXPANSION_MARKS = ['Excl', 'Length', 'Width', 'Slice', 'Repl', 'Names'] as const;
/**
 * `=` and `?` are left out because they do more than choose a value: `${x:=v}` assigns x, and
 * `${x:?m}` can end the shell.
 */
const CHOICES = new Set(['-', ':-', '+', ':+']);
/**
 * `++` and `--` are missing because they write to the variable.
 */
const UNARY = new Set(['+', '-', '!', '~']);
/**
 * Assignments such as `=` and `+=` are missing for the same reason. Adding an operator here
 * declares that it has no side effect.
 */
const BINARY = new Set('+ - * / % ** << >> < > <= >= == != & ^ | && || ? : ,'.split(' '));

/** The variables that an arithmetic expression reads, or nothing when it may do more than read. */
export function arithmeticVariables(expression: Node | undefined): string[] | undefined {
  if (!expression) return undefined;
  const both = (): string[] | undefined => {
    // An empty list is truthy, so `1 + x` goes on to the right side and gives [x]. An undefined
    // side makes the whole expression undefined. Duplicates stay: `x + x` gives x twice.
    const left = arithmeticVariables(expression.X as Node);
    const right = left && arithmeticVariables(expression.Y as Node);
    return right && [...left, ...right];
  };
  switch (expression.Type) {
    case 'Word': {
      const parts = nodesOf(expression.Parts);
      // A nested expansion such as `$x` may bring in arbitrary expression text, so it is not
      // followed.
      if (!parts.every((part) => part.Type === 'Lit')) return undefined;
      const text = parts.map(literalText).join('');
      // Plain digits read no variable. Forms like `0x1f` match neither this pattern nor the next
      // one and end as undefined.
      if (/^\d+$/.test(text)) return [];
      return /^[A-Za-z_]\w*$/.test(text) ? [text] : undefined;
    }
    case 'UnaryArithm':
      return UNARY.has(String(expression.Op)) && !expression.Post
        ? arithmeticVariables(expression.X as Node)
        : undefined;
    case 'BinaryArithm':
      return BINARY.has(String(expression.Op)) ? both() : undefined;
    case 'ParenArithm':
      return arithmeticVariables(expression.X as Node);
    default:
      return undefined;
  }
}

/** Joins neighbouring texts and drops the empty ones. */
function normalise(parts: WordPart[]): WordPart[] {
  const joined: WordPart[] = [];
  for (const part of parts) {
    const last = joined.at(-1);
    if (part.kind !== 'literal') joined.push(part);
    else if (last?.kind === 'literal') joined[joined.length - 1] = { kind: 'literal', value: last.value + part.value };
    else if (part.value) joined.push(part);
  }
  // A word keeps at least one part, so an empty one is a single empty literal and not an empty
  // list.
  return joined.length > 0 ? joined : [{ kind: 'literal', value: '' }];
}

/**
 * The mode given to `read` travels down into nested expansions. It decides how text is split and
 * whether an expansion counts as quoted.
 */
export class WordReader {
  readonly #context: ShellConversionContext;
  readonly #readList: (statements: unknown, source: SourceSpan) => ShellSequence;

  constructor(context: ShellConversionContext, readList: (statements: unknown, source: SourceSpan) => ShellSequence) {
    this.#context = context;
    this.#readList = readList;
  }

  read(word: Node, mode: WordMode = 'unquoted'): ShellWord {
    const source = this.#context.span(word);
    // `{a,b}` stands for several words, which one `ShellWord` cannot express, so the whole word
    // becomes unknown.
    if (mode === 'unquoted' && this.#context.isBraceWord(word)) {
      return { source, parts: [unknown('Unsupported brace expansion')], preservesEmpty: true };
    }
    const pieces = nodesOf(word.Parts);
    // Bash reads a word like an assignment if it has the form of one: `dd of=~/x` writes in the home
    const named = mode === 'unquoted' && this.#context.dialect === 'bash' && pieces[0]?.Type === 'Lit';
    const assigned = named ? /^[A-Za-z_]\w*\+?=/.exec(literalText(pieces[0]))?.[0] : undefined;
    const parts = pieces.flatMap((piece, index) => {
      const isLast = index === pieces.length - 1;
      if (piece.Type !== 'Lit') return this.#part(piece, mode);
      return this.#text(literalText(piece), mode, { isFirst: index === 0, isLast, assigned });
    });
    // An unquoted `$x` that is empty disappears from the arguments, but `""` and `"$x"` remain as
    // an empty one. One quoted piece is enough to keep the word.
    const isQuoted = pieces.some((piece) => piece.Type === 'SglQuoted' || piece.Type === 'DblQuoted');
    return { source, parts: normalise(parts), preservesEmpty: mode !== 'unquoted' || isQuoted };
  }

  /** `assigned`: the name and "=" with which the word begins, if it has the form of an assignment. */
  #text(
    text: string,
    mode: WordMode,
    place: { isFirst: boolean; isLast: boolean; assigned: string | undefined },
  ): WordPart[] {
    if (mode === 'literal') return [{ kind: 'literal', value: text }];
    // Inside double quotes and here-documents a tilde is ordinary text, so the tilde step is
    // skipped.
    if (mode !== 'unquoted' && mode !== 'assignment') return splitLiteralText(text, mode);
    // In an assigned value a tilde also counts behind a colon, as in `PATH=~/a:~/b`.
    const afterColon = mode === 'assignment' || place.assigned !== undefined;
    const continued = !place.isLast;
    if (place.assigned === undefined || !place.isFirst) {
      return splitTildeText(text, mode, { first: place.isFirst, afterColon, continued });
    }
    // `of=~/x` is cut into the literal `of=` and the value `~/x`, which is then treated like the
    // beginning of a word. In `A=$x` nothing is left of this piece, so no value part is added
    // here.
    const value = text.slice(place.assigned.length);
    return [
      { kind: 'literal', value: place.assigned },
      ...(value ? splitTildeText(value, mode, { first: true, afterColon, continued }) : []),
    ];
  }

  #part(piece: Node, mode: WordMode): WordPart[] {
    // An assigned value counts as quoted here too, because the shell does not split it into
    // fields.
    const quoted = mode !== 'unquoted';
    const isPosix = this.#context.dialect !== 'bash';
    switch (piece.Type) {
      case 'SglQuoted':
        return [piece.Dollar ? this.#escapedString(piece) : { kind: 'literal', value: literalText(piece) }];
      case 'DblQuoted':
        if (piece.Dollar) return [unknown('Unsupported localized-string expansion')];
        // The inner pieces are read in the mode `double` whatever the outer mode was, so that
        // expansions between the quotes are marked as quoted.
        return nodesOf(piece.Parts).flatMap((inner) =>
          inner.Type === 'Lit' ? splitLiteralText(literalText(inner), 'double') : this.#part(inner, 'double'),
        );
      case 'ParamExp':
        return [this.#parameter(piece, mode)];
      case 'ArithmExp': {
        const variables = arithmeticVariables(piece.X as Node);
        return [variables ? { kind: 'arithmetic-data', variables } : unknown('Unsupported arithmetic effects')];
      }
      case 'CmdSubst':
      case 'ProcSubst': {
        const process = piece.Type === 'ProcSubst';
        if (process && isPosix) return [unknown('Unsupported non-POSIX process substitution')];
        // Leads back into the statement converter. A `ShellRefusal` thrown for a nested command
        // therefore rejects the whole command line, not this word alone.
        const body = this.#readList(piece.Stmts, this.#context.span(piece));
        return [{ kind: 'substitution', body, process, backquotes: Boolean(piece.Backquotes), quoted }];
      }
      default:
        return [unknown(`Unsupported shell word: ${piece.Type}`)];
    }
  }

  #escapedString(piece: Node): WordPart {
    if (this.#context.dialect !== 'bash') {
      return unknown('Escaped-string semantics are not established for the nested shell');
    }
    const value = this.#context.escapedString(piece);
    if (value === undefined) return unknown('Unsupported escaped-string bytes');
    const escapes: string[] = literalText(piece).match(/\\[^]/g) ?? [];
    if (escapes.includes('\\c')) return unknown('Unsupported control-character escape');
    const isUnicode = escapes.includes('\\u') || escapes.includes('\\U');
    // Unicode escapes depend on the locale of the shell. Their own kind keeps `wordStaticValue`
    // from presenting the text as certain.
    return isUnicode ? { kind: 'unicode-escaped', value } : { kind: 'literal', value };
  }

  #parameter(piece: Node, mode: WordMode): WordPart {
    const quoted = mode !== 'unquoted';
    const name = literalText(piece.Param);
    const marked = EXPANSION_MARKS.some((mark) => piece[mark]);
    const expansion = piece.Exp as Node | undefined;
    if (piece.Index) {
      if (this.#context.dialect !== 'bash') return unknown('Unsupported non-POSIX array expansion');
      const index = this.#index(piece.Index as Node);
      // Index 0 is valid and falsy, so the comparison must be with undefined.
      if (index === undefined) return unknown('Unsupported array index expansion');
      // An index combined with a choice or a flag, such as `${a[0]:-x}`, falls through to the
      // unknown part at the end.
      if (!marked && !expansion) return { kind: 'parameter', name, quoted, index };
    } else if (!marked && !expansion) {
      return { kind: 'parameter', name, quoted };
    } else if (!marked && expansion && CHOICES.has(String(expansion.Op))) {
      const operator = expansion.Op as '-' | ':-' | '+' | ':+';
      // The operand takes the mode of the surrounding word, so it is quoted exactly when the
      // expansion is. `${x:-}` has no operand node and gets an empty literal.
      const operand = expansion.Word
        ? this.read(expansion.Word as Node, mode)
        : literalWord('', this.#context.span(piece));
      return { kind: 'parameter-choice', name, operator, quoted, operand };
    }
    return unknown('Unsupported parameter expansion');
  }

  #index(expression: Node): number | '@' | undefined {
    if (expression.Type !== 'Word') return undefined;
    const value = wordStaticValue(this.read(expression, 'assignment'));
    if (value === '@') return value;
    // Accepts decimal indices without leading zeros, because bash reads `010` as octal. `*`,
    // negative and computed indices give undefined.
    const number = /^(?:0|[1-9]\d*)$/.test(value ?? '') ? Number(value) : undefined;
    return Number.isSafeInteger(number) ? number : undefined;
  }
}
