import type { OperandSlots } from '../contracts.ts';

/** Nothing is known of the words: the general rules hold for them. */
export const noFindings = (): OperandSlots => ({
  nonPathIndices: new Set(),
  extraCandidates: [],
  nestedCommands: [],
  dynamicExecution: null,
});

/** Every word from `start` on is data. */
export const dataSlots = (argv: readonly string[], start = 1): OperandSlots => ({
  ...noFindings(),
  nonPathIndices: new Set([...argv.keys()].slice(start)),
});

export interface SplitOption {
  /** The names in the word: one long option, or one for each letter. */
  names: string[];
  attached: string | undefined;
}

/** "--name=value" and "-abc" as the option names that they hold. */
export function splitOptionWord(word: string): SplitOption {
  if (!word.startsWith('--'))
    return {
      names: word
        .slice(1)
        .split('')
        .map((letter) => `-${letter}`),
      attached: undefined,
    };
  const equals = word.indexOf('=');
  return equals < 0
    ? { names: [word], attached: undefined }
    : { names: [word.slice(0, equals)], attached: word.slice(equals + 1) };
}

/** The long option that a program takes for this word: its full name, or the only one that begins so. */
export function fullLongOption(word: string, names: Iterable<string>): string {
  const equals = word.indexOf('=');
  const name = equals < 0 ? word : word.slice(0, equals);
  if (!/^--\w/.test(name)) return word;
  const fitting = [...names].filter((known) => known.startsWith(name));
  const full = fitting.includes(name) || fitting.length !== 1 ? name : fitting[0]!;
  return equals < 0 ? full : full + word.slice(equals);
}
