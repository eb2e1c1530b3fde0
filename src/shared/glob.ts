// Paths are matched on the main thread against patterns that users, plugins and policies write. A matcher therefore
// walks pattern and path once, side by side; a regular expression could be made to try for minutes.
import { escapeRegExp } from './escape-regexp.ts';
import { hostIgnoresPathCase } from './host-process.ts';

type Token =
  | { kind: 'text'; character: string }
  | { kind: 'one' } // any character but a slash
  | { kind: 'some' } // any characters but a slash
  | { kind: 'any' } // any characters
  | { kind: 'folders' } // whole folders, or none
  | { kind: 'inFolders' }; // the inside of those folders, which only a slash ends

export interface GlobOptions {
  caseInsensitive?: boolean;
}

const TOKENS: Record<string, Token[]> = {
  '**/': [{ kind: 'folders' }, { kind: 'inFolders' }],
  '**': [{ kind: 'any' }],
  '*': [{ kind: 'some' }],
  '?': [{ kind: 'one' }],
};

const EXPRESSIONS: Record<string, string> = { '**/': '(?:.*/)?', '**': '.*', '*': '[^/]*', '?': '[^/]' };

/** For short patterns of our own. Patterns from outside go through `compileGlobMatcher`. */
export function globToRegExp(glob: string, caseInsensitive = false): RegExp {
  const source = splitGlob(glob).map((part) => EXPRESSIONS[part] ?? escapeRegExp(part));
  return new RegExp(`^${source.join('')}$`, caseInsensitive ? 'sui' : 'su');
}

export function compileGlobMatcher(glob: string, caseInsensitive = hostIgnoresPathCase()): (path: string) => boolean {
  const fold = (text: string) => (caseInsensitive ? text.toLowerCase() : text);
  const tokens = splitGlob(fold(glob)).flatMap(
    (part) => TOKENS[part] ?? [{ kind: 'text', character: part } satisfies Token],
  );
  return (path) => matches(tokens, fold(withSlashes(path)));
}

export function globMatch(path: string, glob: string, { caseInsensitive }: GlobOptions = {}): boolean {
  return compileGlobMatcher(glob, caseInsensitive)(path);
}

function splitGlob(glob: string): string[] {
  return withSlashes(glob).match(/\*\*\/|\*\*|[^]/gu) ?? [];
}

function withSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}

/** Keeps the set of places in the pattern that the path so far can have reached. */
function matches(tokens: readonly Token[], path: string): boolean {
  let places = new Uint8Array(tokens.length + 1);
  places[0] = 1;
  passEmpty(tokens, places);
  for (const character of path) {
    const next = new Uint8Array(tokens.length + 1);
    let alive = false;
    for (const [at, token] of tokens.entries()) {
      if (!places[at]) continue;
      for (const reached of step(token, at, character)) {
        next[reached] = 1;
        alive = true;
      }
    }
    if (!alive) return false;
    passEmpty(tokens, next);
    places = next;
  }
  return places[tokens.length] === 1;
}

function step(token: Token, at: number, character: string): readonly number[] {
  switch (token.kind) {
    case 'text':
      return character === token.character ? [at + 1] : [];
    case 'one':
      return character === '/' ? [] : [at + 1];
    case 'some':
      return character === '/' ? [] : [at];
    case 'any':
      return [at];
    case 'folders':
      return [];
    case 'inFolders':
      return character === '/' ? [at, at + 1] : [at];
  }
}

/** Marks what can be reached without a character. */
function passEmpty(tokens: readonly Token[], places: Uint8Array): void {
  for (const [at, token] of tokens.entries()) {
    if (!places[at]) continue;
    if (token.kind === 'some' || token.kind === 'any') places[at + 1] = 1;
    if (token.kind === 'folders') places[at + 1] = places[at + 2] = 1;
  }
}
