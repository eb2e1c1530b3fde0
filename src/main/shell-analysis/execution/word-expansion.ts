// Expands the words of a command as the shell would, as far as the text settles it.
import type { ShellStatement, ShellWord, WordPart } from '../syntax/command-model.ts';
import { ShellAnalysisError } from '../shell-analysis-error.ts';
import { wordStaticValue } from '../syntax/shell-words.ts';
import { expandPathnames, type PatternPiece } from './pathname-expansion.ts';
import type { ShellState } from './shell-state.ts';

/** Stands for the pipe that `<( ... )` is to the command. */
export const PROCESS_STREAM = '/dev/fd/process';

export interface ExpansionHost {
  /** Walks the body of a substitution; its effects stay inside. */
  substitution(body: ShellStatement, state: ShellState, backquotes: boolean): void;
  /** A construct that may hide commands. Returns when the walk goes on. */
  unresolved(error: ShellAnalysisError): void;
  unicodeEscapes: boolean | undefined;
}

type Value =
  /** `splits`: the text falls into several arguments at its blanks. */
  | { known: true; pieces: PatternPiece[]; fields?: readonly (string | undefined)[]; splits?: boolean }
  | { known: false; isNumber: boolean };

const literal = (text: string): Value => ({ known: true, pieces: [{ text, isPattern: false }] });
/** What a variable holds: without quotes it is split, and its signs are patterns. */
const expanded = (text: string, quoted: boolean): Value => ({
  known: true,
  pieces: [{ text, isPattern: !quoted }],
  splits: !quoted,
});
const open = (isNumber = false): Value => ({ known: false, isNumber });

/** Expansions that take a piece of a value and nothing else. */
const PLAIN_EXPANSION =
  /\$\{#?\w+(?:\[[@*]\])?(?:(?:##?|%%?|\^\^?|,,?|\/[/#%]?)(?:[^{}$`]|\$\w+)*|:\s*-?\d+(?::\s*-?\d+)?)?\}/g;
const hidesCode = (word: ShellWord): boolean =>
  /[`]|\$[({[]|[<>]\(|[@!+*?]\(/.test(word.source.raw.replace(PLAIN_EXPANSION, 'x'));

export class WordExpansion {
  readonly #host: ExpansionHost;
  readonly #state: ShellState;

  constructor(host: ExpansionHost, state: ShellState) {
    this.#host = host;
    this.#state = state;
  }

  /** The arguments that a word becomes. One that is not known stays one word with its open parts. */
  fields(word: ShellWord): ShellWord[] {
    const values = word.parts.map((part) => this.#part(part, word));
    if (values.some((value) => !value.known)) return [this.#openWord(word, values)];
    const made: PatternPiece[][] = [[]];
    let isThere = word.preservesEmpty;
    for (const value of values) {
      if (!value.known) continue;
      if (value.fields) {
        if (value.fields.includes(undefined)) return [this.#openWord(word, values)];
        isThere = value.fields.length > 0 || word.parts.length > 1;
        const [first, ...rest] = value.fields as readonly string[];
        if (first !== undefined) made.at(-1)!.push({ text: first, isPattern: false });
        for (const field of rest) made.push([{ text: field, isPattern: false }]);
      } else if (value.splits) splitFields(value.pieces, made);
      else made.at(-1)!.push(...value.pieces);
    }
    return made
      .filter((pieces) => isThere || pieces.some(({ text }) => text !== ''))
      .flatMap((pieces) => this.#pathnames(pieces, word));
  }

  /** The one text that a word becomes where nothing is split: in assignments, here-documents and tests. */
  text(word: ShellWord): { value: string | undefined; isNumber: boolean } {
    const values = word.parts.map((part) => this.#part(part, word));
    const unknown = values.find((value) => !value.known);
    if (unknown) return { value: undefined, isNumber: values.length === 1 && !unknown.known && unknown.isNumber };
    const text = values
      .map((value) =>
        value.known ? (value.fields ? value.fields.join(' ') : value.pieces.map((piece) => piece.text).join('')) : '',
      )
      .join('');
    return { value: text, isNumber: false };
  }

  #pathnames(pieces: PatternPiece[], word: ShellWord): ShellWord[] {
    const made = (text: string): ShellWord => ({
      source: word.source,
      parts: [{ kind: 'literal', value: text }],
      preservesEmpty: true,
    });
    const plain = made(pieces.map(({ text }) => text).join(''));
    if (!pieces.some(({ text, isPattern }) => isPattern && /[*?[]/.test(text))) return [plain];
    const names = expandPathnames(pieces, this.#state.cwd);
    if (!names) return [word];
    return names.length > 0 ? names.map(made) : [plain];
  }

  /** Known parts are filled in: the beginning of a word can tell what it is for. */
  #openWord(word: ShellWord, values: readonly Value[]): ShellWord {
    const parts = word.parts.map((part, index): WordPart => {
      const value = values[index]!;
      if (!value.known) return value.isNumber ? { kind: 'arithmetic-data', variables: [] } : part;
      if (value.fields) return part;
      return { kind: 'literal', value: value.pieces.map(({ text }) => text).join('') };
    });
    return { ...word, parts };
  }

  #part(part: WordPart, word: ShellWord): Value {
    switch (part.kind) {
      case 'literal':
        return literal(part.value);
      case 'pattern':
      case 'unquoted-bracket':
        return { known: true, pieces: [{ text: part.value, isPattern: true }] };
      case 'unicode-escaped':
        return this.#host.unicodeEscapes ? literal(part.value) : open();
      case 'parameter':
        return this.#parameter(part);
      case 'parameter-choice':
        return this.#choice(part);
      case 'arithmetic-data':
        return this.#arithmetic(part.variables);
      case 'substitution':
        return this.#substitution(part);
      case 'unknown':
        if (hidesCode(word)) this.#host.unresolved(new ShellAnalysisError(part.reason, word.source.raw));
        return open(/^\$\{#\w+\}$/.test(word.source.raw));
    }
  }

  #parameter(part: Extract<WordPart, { kind: 'parameter' }>): Value {
    const { name, index } = part;
    const asPieces = (text: string) => expanded(text, part.quoted);
    if (name === '@' || name === '*') {
      const fields = this.#state.positional;
      return fields ? { known: true, pieces: [], fields } : open();
    }
    if (/^\d+$/.test(name) && name !== '0') {
      const { positional } = this.#state;
      const value = positional?.[Number(name) - 1];
      return positional && (value !== undefined || positional.length < Number(name)) ? asPieces(value ?? '') : open();
    }
    if (index !== undefined) {
      const values = this.#state.arrays.get(name);
      if (!values) return open();
      if (index === '@') return { known: true, pieces: [], fields: values };
      return index < values.length && values[index] === undefined ? open() : asPieces(values[index] ?? '');
    }
    if (this.#state.unsetVariables.has(name)) return asPieces('');
    const value = this.#state.variables.get(name);
    return value === undefined ? open(this.#state.isNumber(name)) : asPieces(value);
  }

  #choice(part: Extract<WordPart, { kind: 'parameter-choice' }>): Value {
    const { name, operator, operand, quoted } = part;
    // the operand may run commands, whether it is taken or not
    const alternative = this.text(operand);
    const value = this.#state.variables.get(name);
    const isUnset = this.#state.unsetVariables.has(name);
    if (value === undefined && !isUnset) return open();
    const isThere = !isUnset && !(operator.startsWith(':') && value === '');
    const taken = () => (alternative.value === undefined ? open() : expanded(alternative.value, quoted));
    if (operator.endsWith('+')) return isThere ? taken() : literal('');
    return isThere ? this.#parameter({ kind: 'parameter', name, quoted }) : taken();
  }

  #arithmetic(variables: readonly string[]): Value {
    const text = variables.find((name) => !this.#state.isNumber(name));
    // the value is an expression of its own, and a subscript in it can run commands
    if (text) this.#host.unresolved(new ShellAnalysisError(`arithmetic evaluation of $${text}`));
    return open(true);
  }

  #substitution(part: Extract<WordPart, { kind: 'substitution' }>): Value {
    this.#host.substitution(part.body, this.#state, part.backquotes);
    if (part.process) return literal(PROCESS_STREAM);
    const only =
      part.body.kind === 'sequence' && part.body.statements.length === 1 ? part.body.statements[0] : undefined;
    const isPwd = only?.kind === 'command' && only.words.length === 1 && wordStaticValue(only.words[0]!) === 'pwd';
    return isPwd && this.#state.cwd !== null && part.quoted ? literal(this.#state.cwd) : open();
  }
}

/** An unquoted value falls into fields at its blanks. */
function splitFields(pieces: readonly PatternPiece[], made: PatternPiece[][]): void {
  for (const { text } of pieces) {
    const fields = text.split(/[ \t\n]+/);
    for (const [index, field] of fields.entries()) {
      if (index > 0 && made.at(-1)!.some((piece) => piece.text !== '')) made.push([]);
      if (field) made.at(-1)!.push({ text: field, isPattern: true });
    }
  }
}
