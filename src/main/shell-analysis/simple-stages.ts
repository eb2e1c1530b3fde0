/*
 * Splits a command line into one list of words per command in a single pass over its characters.
 * Blanks close a word, separators close a stage. Outside quotes, brackets, redirects and
 * backquotes make the whole result null, as does a quote left open; an empty array means there was
 * no command.
 */
import type { ShellDialect } from './syntax/command-model.ts';

const unquoted = (word: string): string =>
  word
    .replace(/[\r\n]+/g, ' ')
    .replace(/'([^']*)'|"([^"]*)"/g, (_, single?: string, double?: string) => single ?? double ?? '');

/** The commands of a line that uses nothing but words, quotes and separators; nothing for every other line. */
export function splitSimpleCommandStages(text: string, dialect: ShellDialect | 'powershell'): string[][] | null {
  const escape = dialect === 'powershell' ? '`' : '\\';
  const stages: string[][] = [];
  let words: string[] = [];
  let word = '';
  let quote = '';
  const endWord = () => {
    // The quotes are still in `word` here, so `""` counts as a word and yields an empty argument.
    if (word) words.push(unquoted(word));
    word = '';
  };
  const endStage = () => {
    endWord();
    if (words.length > 0) stages.push(words);
    words = [];
  };
  for (let i = 0; i < text.length; i++) {
    const character = text[i]!;
    if (quote) {
      if (quote === '"' && character === escape) return null;
      word += character;
      if (character === quote) quote = '';
    } else if (character === '"' || character === "'") {
      quote = character;
      word += character;
    } else if ('(){}<>`'.includes(character) || (character === '\\' && escape === '\\')) return null;
    else if (character === '#' && !word) {
      // Stops before the line break, so separators inside the comment end nothing: `a # b;c` is
      // the one stage `a`.
      while (i + 1 < text.length && !'\r\n'.includes(text[i + 1]!)) i++;
      endStage();
    } else if (';|&\n\r'.includes(character)) endStage();
    else if (' \t\v\f'.includes(character)) endWord();
    else word += character;
  }
  if (quote) return null;
  endStage();
  return stages;
}
