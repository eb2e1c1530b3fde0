/*
 * Turns the words of a curl or wget command into operand slots: which words are no paths, and
 * which files the options name. One pass from left to right gives words with a dash to `#option`,
 * which settles the option's name; `#apply` then finds the value, glued on or in the next word,
 * and `#value` reads it by the role in the table. The findings gather in one slots object, so an
 * instance serves a single command. Whatever is refused on the way throws and leaves no partial
 * answer.
 */
import type { OperandSlots, PathEffect } from '../contracts.ts';
import { operandPathCandidates } from './operand-paths.ts';
import { noFindings } from './slots.ts';
import { curlOptions, type TransferOptionTable, type TransferRole, wgetOptions } from './transfer-options.ts';
import { readableFile, refuse, transferStructuredValuePaths } from './transfer-values.ts';

const WGET_BOOLEANS = new Set(['on', 'off', 'yes', 'no', '0', '1']);
/** Options that run a program or make text of other text. */
const REFUSED = /^--(?:expand-|use-askpass)/;

class TransferArguments {
  readonly #argv: readonly string[];
  readonly #program: 'curl' | 'wget';
  readonly #table: TransferOptionTable;
  readonly #slots: OperandSlots = { ...noFindings(), programIndices: new Set() };

  constructor(argv: readonly string[], program: 'curl' | 'wget', table: TransferOptionTable) {
    this.#argv = argv;
    this.#program = program;
    this.#table = table;
  }

  read(): OperandSlots {
    for (let i = 1; i < this.#argv.length && this.#argv[i] !== '--'; i++) {
      const word = this.#argv[i]!;
      // `#option` answers the last word it used, so a value in the next word is not read again as
      // an option.
      if (word.startsWith('-') && word !== '-') i = this.#option(word, i);
    }
    // curl heeds `-q` only as its first argument, so `curl -s -q` does not count as disabled.
    const isDisabled =
      this.#program === 'curl'
        ? /^(?:-q|--disable)$/.test(this.#argv[1] ?? '')
        : this.#argv.some((word) => /^--no-config(?:=(?:on|yes|1))?$/.test(word));
    return { ...this.#slots, defaultConfigDisabled: isDisabled };
  }

  /** Both programs take the beginning of a long option for the whole. */
  #fullName(name: string): string {
    // A name that stands in the table wins over longer ones that begin with it. A name that fits
    // nothing comes back unchanged; `#apply` then finds no role and leaves the word unmarked.
    if (this.#table.has(name) || !name.startsWith('--')) return name;
    const fitting = [...this.#table.keys()].filter((known) => known.startsWith(name));
    if (fitting.length > 1) refuse(`abbreviation of a ${this.#program} option: ${name}`);
    return fitting[0] ?? name;
  }

  /** Answers the index of the last word that belongs to the option. */
  #option(word: string, index: number): number {
    if (REFUSED.test(word)) refuse(`${this.#program} option: ${word}`);
    const equals = word.indexOf('=');
    // A word with one dash that the table lists whole is taken whole, before the loop below could
    // split it into letters.
    if (word.startsWith('--') || this.#table.has(word)) {
      const isAttached = word.startsWith('--') && equals >= 0;
      const name = this.#fullName(isAttached ? word.slice(0, equals) : word);
      return this.#apply(name, isAttached ? word.slice(equals + 1) : undefined, index) ?? index;
    }
    for (let i = 1; i < word.length; i++) {
      const name = `-${word[i]}`;
      const role = this.#table.get(name);
      if (!role) return index;
      if (role === 'flag') this.#slots.nonPathIndices.add(index);
      else return this.#apply(name, word.slice(i + 1) || undefined, index) ?? index;
    }
    return index;
  }

  #apply(name: string, attached: string | undefined, index: number): number | undefined {
    const role = this.#table.get(name);
    if (!role) return undefined;
    if (role === 'flag') {
      if (attached !== undefined && !(this.#program === 'wget' && WGET_BOOLEANS.has(attached))) {
        refuse(`value of ${this.#program} ${name}`);
      }
      this.#slots.nonPathIndices.add(index);
      return index;
    }
    const next = this.#argv[index + 1];
    if (role === 'optionalData' && attached === undefined && (next === undefined || next.startsWith('-'))) {
      this.#slots.nonPathIndices.add(index);
      return index;
    }
    // Only undefined moves on to the next word. The empty value of `--name=` is kept and left to
    // the checks for its role.
    const value = attached ?? next ?? refuse(`${this.#program} ${name} without a value`);
    const at = attached === undefined ? index + 1 : index;
    // Both words are settled as no plain operands; files inside the value come back as candidates
    // that carry the index `at`.
    this.#slots.nonPathIndices.add(index).add(at);
    this.#value(role, name, value, at);
    return at;
  }

  #value(role: TransferRole, name: string, value: string, index: number): void {
    // This goes before the roles because the value is itself an option with a value, which comes
    // back to this method under its own name.
    if (this.#program === 'wget' && (name === '-e' || name === '--execute')) return this.#startupCommand(value, index);
    if (role === 'config') return this.#config(value, index);
    if (role === 'path' || role === 'writePath') {
      if (/^(?:-T|--upload-file)$/.test(name) && /[[\]{}]/.test(value)) refuse('curl upload of several files');
      this.#files(readableFile(value, this.#program), index, role === 'writePath' ? 'write' : undefined);
      return;
    }
    if (role !== 'structured') return;
    // `isWriteTargetOperand` takes a word marked here for written only if one of its candidates
    // has the effect "write".
    this.#slots.programIndices!.add(index);
    const isFormat = name === '-w' || name === '--write-out';
    if (isFormat && value.startsWith('@')) {
      if (value === '@' || value === '@-' || /[\0\r\n]/.test(value)) refuse('curl write-out format');
      // The format in the file can name output files of its own, so reading the path is not enough
      // to let the command pass.
      this.#slots.extraCandidates.push({ value: value.slice(1), index, effect: 'read', refuseAfterCheck: true });
      return;
    }
    const urlPaths = (url: string) => operandPathCandidates(url, false, this.#program);
    const paths = transferStructuredValuePaths(this.#program, name, value, urlPaths);
    this.#files(paths, index, isFormat ? 'write' : undefined);
  }

  #files(paths: readonly string[], index: number, effect?: PathEffect): void {
    for (const value of paths) this.#slots.extraCandidates.push({ value, index, ...(effect && { effect }) });
  }

  /** A configuration may hold any option: its path is checked, and the command is refused all the same. */
  #config(value: string, index: number): void {
    if (value === '' || value === '-' || /[\0\r\n]/.test(value)) refuse(`${this.#program} configuration`);
    this.#slots.extraCandidates.push({ value, index, effect: 'read', refuseAfterCheck: true });
  }

  /** "name = value", as in a startup file; names are written with or without "_". */
  #startupCommand(command: string, index: number): void {
    const [, name = '', value = ''] = /^\s*([\w-]+)\s*=\s*([^]*?)\s*$/.exec(command) ?? [];
    // `output_document` and `--output-document` both become `outputdocument`, so the two spellings
    // find the same option.
    const plain = (text: string) => text.replace(/^--/, '').replace(/[-_]/g, '').toLowerCase();
    const option = [...this.#table.keys()].find((each) => each.startsWith('--') && plain(each) === plain(name));
    const role = option && this.#table.get(option);
    if (!role || role === 'flag' || option === '--execute') refuse(`wget startup command: ${command}`);
    this.#value(role, option, value, index);
  }
}

export const transferOperandSlots = (
  argv: readonly string[],
  program: 'curl' | 'wget',
  table: TransferOptionTable = program === 'curl' ? curlOptions : wgetOptions,
): OperandSlots => new TransferArguments(argv, program, table).read();
