// What can be said of a word without running anything: the one text that it always stands for, or nothing.
import type { ShellWord, SourceSpan, WordPart } from './command-model.ts';

export const literalWord = (text: string, source: SourceSpan): ShellWord => ({
  source,
  parts: [{ kind: 'literal', value: text }],
  preservesEmpty: true,
});

/** An unquoted "[" with a "]" behind it is a pattern; alone it is the name of a command. */
function holdsBracketPattern(parts: readonly WordPart[]): boolean {
  const open = parts.findIndex((part) => part.kind === 'unquoted-bracket' && part.value === '[');
  return open >= 0 && parts.some((part, i) => i > open + 1 && part.kind === 'unquoted-bracket' && part.value === ']');
}

/** The text that the word always yields, if it is literal throughout. */
export function wordStaticValue(word: ShellWord): string | undefined {
  let value = '';
  for (const part of word.parts) {
    if (part.kind !== 'literal' && part.kind !== 'unquoted-bracket') return undefined;
    value += part.value;
  }
  return holdsBracketPattern(word.parts) ? undefined : value;
}

function isSingleFieldPart(part: WordPart): boolean {
  switch (part.kind) {
    case 'literal':
    case 'unicode-escaped':
    case 'unquoted-bracket':
    case 'arithmetic-data':
      return true;
    case 'parameter':
      return part.quoted && part.name !== '@' && part.index !== '@';
    case 'parameter-choice':
      return part.quoted && part.name !== '@' && part.operand.parts.every(isSingleFieldPart);
    case 'substitution':
      return part.quoted || part.process;
    case 'pattern':
    case 'unknown':
      return false;
  }
}

/** The word always yields exactly one argument, whatever its expansions hold. */
export function isSingleFieldWord(word: ShellWord): boolean {
  return word.parts.every(isSingleFieldPart) && !holdsBracketPattern(word.parts);
}

export const wordDisplayText = (word: ShellWord): string => wordStaticValue(word) ?? word.source.raw;

/** The literal text that the word begins with. */
export function literalPrefix(word: ShellWord): string {
  let prefix = '';
  for (const part of word.parts) {
    if (part.kind !== 'literal') break;
    prefix += part.value;
  }
  return prefix;
}

export const isStaticWord = (word: ShellWord): boolean => wordStaticValue(word) !== undefined;
