// What a command is called in the container, and what it runs in its turn.
import { commandName } from '../programs/program-names.ts';

export const MAX_GUEST_RUNNERS = 4;

const SYSTEM_PROGRAM = /^\/(?:usr\/(?:local\/)?)?s?bin\/([^/]+)$/;
/** Environments of a project hold these under their own paths. */
const OF_PROJECT = /^(?:python[\d.]*|pip3?|node|pytest|gradlew|mvnw)$/;

export const isPythonName = (name: string): boolean => /^python[\d.]*$/.test(name);

/** Nothing for a program that only has the name of a known one. */
export function guestVerbOf(word: string): string | undefined {
  if (word === ':') return word;
  if (word.includes(':')) return undefined;
  if (!word.includes('/')) return word;
  const name = commandName(word);
  return SYSTEM_PROGRAM.test(word) || OF_PROJECT.test(name) ? name : undefined;
}

interface Runner {
  readonly leading: readonly string[];
  readonly options: readonly string[];
}

const quietly = ['--yes', '-y', '--silent'];
const runners: Readonly<Record<string, readonly Runner[]>> = {
  npx: [{ leading: [], options: ['--yes', '-y', '--no-install'] }],
  bunx: [{ leading: [], options: ['--yes', '-y', '--no-install'] }],
  uv: [{ leading: ['run'], options: ['--frozen', '--locked', '--no-sync', '--isolated', '-q', '--quiet'] }],
  uvx: [{ leading: [], options: ['-q', '--quiet'] }],
  bundle: [{ leading: ['exec'], options: [] }],
  bun: ['run', 'x'].map((verb) => ({ leading: [verb], options: ['--bun', '--silent'] })),
  pnpm: ['exec', 'dlx'].map((verb) => ({ leading: [verb], options: quietly })),
  yarn: ['dlx', 'exec'].map((verb) => ({ leading: [verb], options: quietly })),
  npm: [{ leading: ['exec'], options: quietly }],
  poetry: [{ leading: ['run'], options: quietly }],
  pipx: [{ leading: ['run'], options: quietly }],
};

/** The command that another one runs; an empty list when it has an option that nobody knows. */
export function unwrapGuestRunner([program = '', ...words]: readonly string[]): string[] | undefined {
  const name = commandName(program);
  const entry = (Object.hasOwn(runners, name) ? runners[name]! : []).find(({ leading }) =>
    leading.every((word, index) => words[index] === word),
  );
  if (!entry) return undefined;
  for (let at = entry.leading.length; ; at++) {
    const word = words[at];
    if (word === '--') return words.slice(at + 1);
    if (word === undefined || !word.startsWith('-')) return words.slice(at);
    if (!entry.options.includes(word)) return [];
  }
}
