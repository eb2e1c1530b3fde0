// Plain text of a word as the shell reads it in each place: which backslashes escape, which signs are patterns.
import type { WordPart } from './command-model.ts';

/** Where a word stands. "literal": in a quoted here-document, where nothing means anything. */
export type WordMode = 'unquoted' | 'assignment' | 'double' | 'heredoc' | 'literal';

const escapable: Record<'double' | 'heredoc', string> = { double: '$`"\\\n', heredoc: '$`\\\n' };

const escapes = (mode: WordMode, next: string): boolean =>
  mode === 'unquoted' || mode === 'assignment' || (mode !== 'literal' && escapable[mode].includes(next));

export function splitLiteralText(text: string, mode: WordMode): WordPart[] {
  const parts: WordPart[] = [];
  let plain = '';
  const flush = () => {
    if (plain) parts.push({ kind: 'literal', value: plain });
    plain = '';
  };
  for (let i = 0; i < text.length; i++) {
    const character = text[i]!;
    const next = text[i + 1];
    if (character === '\\' && next !== undefined && escapes(mode, next)) {
      if (next !== '\n') plain += next;
      i++;
    } else if (mode === 'unquoted' && (character === '*' || character === '?')) {
      flush();
      parts.push({ kind: 'pattern', value: character });
    } else if (mode === 'unquoted' && (character === '[' || character === ']')) {
      flush();
      parts.push({ kind: 'unquoted-bracket', value: character });
    } else {
      plain += character;
    }
  }
  flush();
  return parts.length > 0 ? parts : [{ kind: 'literal', value: '' }];
}

interface TildePlace {
  /** The text begins the word. */
  first: boolean;
  /** A "~" behind ":" stands for a home too, as in PATH=~/a:~/b. */
  afterColon: boolean;
  /** Something follows this text in the same word. */
  continued: boolean;
}

/** Like `splitLiteralText`, with each "~" that stands for a home as the variable that names it. */
export function splitTildeText(text: string, mode: WordMode, place: TildePlace): WordPart[] {
  const parts: WordPart[] = [];
  let from = 0;
  const nameEnd = place.afterColon ? /[/:]/g : /\//g;
  for (let i = 0; i < text.length; i++) {
    if (text[i] === '\\') {
      i++;
      continue;
    }
    const opens = i === 0 ? place.first : place.afterColon && text[i - 1] === ':';
    if (text[i] !== '~' || !opens) continue;
    nameEnd.lastIndex = i;
    const end = nameEnd.exec(text)?.index ?? text.length;
    if (i > from) parts.push(...splitLiteralText(text.slice(from, i), mode));
    const isHome = end === i + 1 && (end < text.length || !place.continued);
    parts.push(
      isHome
        ? { kind: 'parameter', name: 'HOME', quoted: true }
        : { kind: 'unknown', reason: 'Unsupported named-home expansion' },
    );
    from = end;
    i = end - 1;
  }
  if (from < text.length || parts.length === 0) parts.push(...splitLiteralText(text.slice(from), mode));
  return parts;
}
