// What a pattern stands for on disk, so that each file can be judged by its name.
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { escapeRegExp } from '../../../shared/escape-regexp.ts';
import { WALK_LIMITS } from '../limits.ts';

export interface PatternPiece {
  text: string;
  /** "*", "?", "[" and "]" mean more than themselves. */
  isPattern: boolean;
}

const MAX_ENTRIES = 20_000;

/** One name of the path: its pattern, or its text when it has none. */
interface NamePattern {
  text: string;
  pattern: RegExp | undefined;
}

function namePattern(characters: readonly PatternPiece[]): NamePattern {
  const text = characters.map((piece) => piece.text).join('');
  if (!characters.some((piece) => piece.isPattern)) return { text, pattern: undefined };
  let source = '';
  for (let i = 0; i < characters.length; i++) {
    const { text: character, isPattern } = characters[i]!;
    if (!isPattern) source += escapeRegExp(character);
    else if (character === '*') source += '.*';
    else if (character === '?') source += '.';
    else {
      // from the second sign on, so that "[]]" holds a bracket
      const from = characters[i + 1] && '!^'.includes(characters[i + 1]!.text) ? i + 3 : i + 2;
      const end =
        character === '['
          ? characters.findIndex((piece, at) => at >= from && piece.isPattern && piece.text === ']')
          : -1;
      if (end < 0) source += escapeRegExp(character);
      else {
        const members = characters
          .slice(i + 1, end)
          .map((piece) => piece.text)
          .join('');
        source += `[${members.replace(/^[!^]/, '^').replace(/[[\]\\]/g, String.raw`\$&`)}]`;
        i = end;
      }
    }
  }
  try {
    return { text, pattern: new RegExp(`^${source}$`, 'su') };
  } catch {
    return { text, pattern: /^/ }; // a class that cannot be read may stand for anything
  }
}

/** The names that exist, in the form in which the shell would give them; nothing when there are too many to judge. */
export function expandPathnames(pieces: readonly PatternPiece[], cwd: string | null): string[] | undefined {
  const characters = pieces.flatMap(({ text, isPattern }) =>
    text.split('').map((each) => ({ text: each, isPattern: isPattern && '*?[]'.includes(each) })),
  );
  const names: PatternPiece[][] = [[]];
  for (const character of characters) {
    if (character.text === '/') names.push([]);
    else names.at(-1)!.push(character);
  }
  const isAbsolute = characters[0]?.text === '/';
  if (!isAbsolute && cwd === null) return undefined;
  let found = [''];
  let entries = 0;
  for (const [index, name] of names.map(namePattern).entries()) {
    const prefix = (base: string) => (index === 0 ? '' : `${base}/`);
    if (!name.pattern) {
      found = found.map((base) => prefix(base) + name.text);
      continue;
    }
    const next: string[] = [];
    for (const base of found) {
      const folder = isAbsolute ? `${base}/` : path.join(cwd!, base);
      let listed: string[] = [];
      try {
        listed = readdirSync(folder);
      } catch {
        // no folder, no names
      }
      entries += listed.length;
      if (entries > MAX_ENTRIES) return undefined;
      const isHiddenAsked = name.text.startsWith('.');
      next.push(
        ...listed
          .filter((entry) => (isHiddenAsked || !entry.startsWith('.')) && name.pattern!.test(entry))
          .map((entry) => prefix(base) + entry),
      );
    }
    if (next.length > WALK_LIMITS.globMatches) return undefined;
    found = next;
  }
  return found.sort();
}
