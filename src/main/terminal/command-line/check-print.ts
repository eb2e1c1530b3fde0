/*
 * Judges the arguments of "print" and "printf" before they run. Words and values are parallel
 * lists without the command's name, and a value is undefined when it is not known in advance. For
 * "print" the options are read letter by letter up to the first text. For "printf" the format is
 * found first, then its conversions tell what the arguments must look like.
 */
import type { ShellWord } from '../../shell-analysis/syntax/command-model.ts';
import { isSingleFieldWord } from '../../shell-analysis/syntax/shell-words.ts';
import { isProtectedAssignmentName } from './names.ts';
import type { CommandLineRefusal } from './refusals.ts';

type Values = readonly (string | undefined)[];

/** The options of zsh's own "print"; words and values are those behind its name. */
export function checkPrintOptions(words: readonly ShellWord[], values: Values): CommandLineRefusal | null {
  let isPlain = false;
  for (let index = 0; index < values.length; index += 1) {
    const option = values[index];
    // A word that begins with plain text ends the options, whatever its expansions yield.
    if (option === undefined) return isOption(words[index]!) ? 'shell-state' : null;
    if (option === '--' || option === '-' || !option.startsWith('-')) return null;
    // Behind "-R" just "-e" and "-n" are still options, so "print -R -P x" prints "-P x" as text.
    if (isPlain && !/^-[en]+$/.test(option)) return null;
    for (let at = 1; at < option.length; at += 1) {
      const letter = option[at]!;
      if (letter === 'f') return 'unchecked-construct';
      if ('PzsS'.includes(letter)) return 'shell-introspection';
      if (letter === 'R') isPlain = true;
      if ('uCvxX'.includes(letter)) {
        const attached = option.slice(at + 1);
        if (attached === '') index += 1;
        const word = words[index];
        // A separate value must stay one word, or its remainder could be read as further options.
        if (!word || (attached === '' && !isSingleFieldWord(word))) return 'shell-state';
        const name = attached || values[index];
        if (letter === 'v' && (name === undefined || isProtectedAssignmentName(name))) return 'shell-state';
        break;
      }
      if (!'abcDeilmnNoOprR'.includes(letter)) return 'unchecked-construct';
    }
  }
  return null;
}

/** What an expansion at the beginning of a word yields may be an option. */
const isOption = ({ parts: [first] }: ShellWord): boolean =>
  first?.kind !== 'literal' || first.value === '' || first.value.startsWith('-');

/**
 * The groups are width, precision and letter; "%%" leaves all three unset.
 */
const CONVERSION = /%(?:%|[-+ #0']*(\*|\d+)?(?:\.(\*|\d+)?)?[hlL]?([diouxXeEfFgGaAbcsqn]))/g;
/**
 * A leading quote is allowed because printf then takes the code of the next character.
 */
const INTEGER = /^(?:[+-]?(?:\d+|0[xX][\da-fA-F]+)|["'].*)$/s;
const NUMBER = /^(?:[+-]?(?:(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?|0[xX][\da-fA-F]+)|["'].*)$/s;

/** Where printf wants a number it calculates, and a calculation can set variables. */
export function isSafePrintf(words: readonly ShellWord[], values: Values): boolean {
  let index = 0;
  for (; index < values.length; index += 1) {
    const value = values[index];
    if (value === undefined) return false;
    if (value === '--') {
      index += 1;
      break;
    }
    if (value === '-v') index += 1;
    else if (!value.startsWith('-v')) break;
  }
  if (index >= values.length) return true;
  const format = values[index];
  // A "%" that is left over belongs to a conversion unknown here, such as "%q".
  if (format === undefined || format.replace(CONVERSION, '').includes('%')) return false;
  const kinds: ('integer' | 'number' | 'text')[] = [];
  for (const [, width, precision, letter] of format.matchAll(CONVERSION)) {
    if (!letter) continue;
    if (letter === 'n') return false;
    // A "*" takes an argument of its own before the value: "%*d" yields "integer", then "number".
    if (width === '*') kinds.push('integer');
    if (precision === '*') kinds.push('integer');
    kinds.push('diouxXeEfFgGaA'.includes(letter) ? 'number' : 'text');
  }
  // Also returns for a format without conversions, so the remainder below never divides by zero.
  if (kinds.every((kind) => kind === 'text')) return true;
  // printf repeats its format while arguments remain. With "%s %d" the third argument is at
  // position 2, and 2 % 2 makes it text again. A word that could split would shift all that
  // follow.
  return words.slice(index + 1).every((word, position) => {
    const kind = kinds[position % kinds.length]!;
    const value = values[index + 1 + position];
    if (!isSingleFieldWord(word)) return false;
    return kind === 'text' || (value !== undefined && (kind === 'integer' ? INTEGER : NUMBER).test(value));
  });
}
