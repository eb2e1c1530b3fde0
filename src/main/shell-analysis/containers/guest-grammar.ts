// Which words a command may have so that its effects stay in a container that is thrown away afterwards.

export interface GuestGrammar {
  /** Accepted exactly as written. */
  readonly flags?: readonly string[];
  /** Take a value, behind "=" or as the next word. */
  readonly values?: readonly string[];
  /** Letters that may stand in a cluster of short options. */
  readonly short?: string;
  /** Letters whose value is the rest of the cluster, or the next word. */
  readonly shortValues?: string;
  /** Options whose value is free text. */
  readonly textValues?: readonly string[];
  /** Without it no operand is accepted. */
  readonly positional?: (word: string) => boolean;
  /** The first operand is one of these. */
  readonly subcommands?: readonly string[];
  readonly restAfterDoubleDash?: true;
  /** Behind this many operands everything belongs to the program that is run. */
  readonly restAfterPositionals?: number;
  readonly valueChecks?: Readonly<Record<string, (value: string) => boolean>>;
}

export type GuestGrammars = Readonly<Record<string, GuestGrammar>>;

/** A file, package or target by its local name: no place outside the working folder, no other computer. */
export const isPlainOperand = (word: string): boolean =>
  /^[^-/~\\:\p{Cc}][^\\:\p{Cc}]*$/u.test(word) && !word.split('/').includes('..');

const isValue = (value: string, isText: boolean) => (isText ? !value.includes('\0') : isPlainOperand(value));

export const rowOf = <T>(table: Readonly<Record<string, T>>, name: string | undefined): T | undefined =>
  name !== undefined && Object.hasOwn(table, name) ? table[name] : undefined;

export function matchesGuestGrammar(words: readonly string[], grammar: GuestGrammar): boolean {
  const { flags = [], values = [], short = '', shortValues = '', textValues = [], subcommands } = grammar;
  const { positional = () => false, restAfterPositionals = Infinity } = grammar;
  const isAccepted = (name: string, value: string | undefined) =>
    value !== undefined &&
    isValue(value, textValues.includes(name)) &&
    (rowOf(grammar.valueChecks ?? {}, name)?.(value) ?? true);
  let operands = 0;
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    if (operands >= restAfterPositionals) return true;
    if (word === '--') {
      if (subcommands && operands === 0) return false;
      return grammar.restAfterDoubleDash ?? words.slice(index + 1).every(positional);
    }
    if (!word.startsWith('-') || word === '-') {
      const isKnown = subcommands && operands === 0 ? subcommands.includes(word) : positional(word);
      if (!isKnown) return false;
      operands++;
      continue;
    }
    if (flags.includes(word)) continue;
    const equals = word.indexOf('=', 1);
    const name = equals < 0 ? word : word.slice(0, equals);
    if (values.includes(name)) {
      if (!isAccepted(name, equals < 0 ? words[++index] : word.slice(equals + 1))) return false;
      continue;
    }
    if (word.startsWith('--')) return false;
    for (let at = 1; at < word.length; at++) {
      const letter = word[at]!;
      if (short.includes(letter)) continue;
      if (!shortValues.includes(letter)) return false;
      if (!isAccepted(`-${letter}`, word.slice(at + 1) || words[++index])) return false;
      break;
    }
  }
  return true;
}

export function isGuestSubcommandArgv(table: GuestGrammars, words: readonly string[]): boolean {
  const grammar = rowOf(table, words[0]);
  return grammar !== undefined && matchesGuestGrammar(words.slice(1), grammar);
}

/** Which options a program that fetches addresses may have. Their values are not looked at. */
export interface TransferOptions {
  readonly flags: readonly string[];
  readonly values: readonly string[];
  readonly short: string;
  readonly shortValues: string;
}

const isFetchedAddress = (word: string): boolean => {
  if (/[[\]{}\s]/.test(word)) return false; // they may stand for several
  const url = URL.parse(/^[a-z][a-z\d+.-]*:/i.test(word) ? word : `https://${word}`);
  return url !== null && /^https?:$/.test(url.protocol) && url.username === '' && url.password === '';
};

export function matchesTransferArgv(words: readonly string[], options: TransferOptions): boolean {
  const { flags, values, short, shortValues } = options;
  let operands = 0;
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    if (word.startsWith('--') || flags.includes(word)) {
      const equals = word.indexOf('=', 1);
      const name = equals < 0 ? word : word.slice(0, equals);
      if (equals < 0 && flags.includes(name)) continue;
      if (!values.includes(name)) return false;
      if (equals < 0) index++;
    } else if (word.startsWith('-')) {
      for (let at = 1; at < word.length; at++) {
        const letter = word[at]!;
        if (short.includes(letter)) continue;
        if (!shortValues.includes(letter)) return false;
        if (at === word.length - 1) index++;
        break;
      }
    } else if (isFetchedAddress(word)) operands++;
    else return false;
  }
  return operands > 0;
}
