import type { StaticArgv } from '../contracts.ts';

/** The words behind a program, read as options and operands. A word that is not literal may be any option. */
export class ArgumentReading {
  readonly words: StaticArgv;
  readonly #options: readonly (string | undefined)[];
  /** All that are no options; absent where the word is not literal. */
  readonly operands: readonly (string | undefined)[];

  constructor(words: StaticArgv, isOperand: (word: string) => boolean = () => false) {
    this.words = words;
    const end = words.indexOf('--');
    const before = end < 0 ? words : words.slice(0, end);
    const isOption = (word: string | undefined) =>
      word === undefined || (word.startsWith('-') && word !== '-' && !isOperand(word));
    this.#options = before.filter(isOption);
    const behind = end < 0 ? [] : words.slice(end + 1);
    this.operands = [...before.filter((word) => word === undefined || !isOption(word)), ...behind];
  }

  get hasUnknownOption(): boolean {
    return this.#options.includes(undefined);
  }

  /** One of the letters stands in a cluster of short options. */
  short(letters: string): boolean {
    return this.#options.some(
      (word) => /^-[A-Za-z\d]+$/.test(word ?? '') && letters.split('').some((letter) => word!.includes(letter)),
    );
  }

  /** One of the long options is there, in full or as its beginning: programs take both. */
  long(...names: string[]): boolean {
    return this.#options.some((word) => {
      const given = word?.startsWith('--') ? word.slice(2).split('=', 1)[0]! : '';
      return given !== '' && names.some((name) => name.startsWith(given));
    });
  }

  /** The same for an option that makes a command harmless: only its full name counts. */
  longExactly(name: string): boolean {
    return this.#options.some((word) => word?.split('=', 1)[0] === `--${name}`);
  }

  /** The operands without the values of options that take one. */
  positionals(valueOptions: ReadonlySet<string>): (string | undefined)[] {
    const found: (string | undefined)[] = [];
    for (let i = 0; i < this.words.length; i++) {
      const word = this.words[i];
      if (word === '--') return [...found, ...this.words.slice(i + 1)];
      if (word === undefined || !word.startsWith('-') || word === '-') found.push(word);
      else if (valueOptions.has(word)) i++;
    }
    return found;
  }
}
