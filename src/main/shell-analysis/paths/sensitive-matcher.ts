// Answers by which pattern a path is a secret, or is refused to agents for another reason. It is asked for every file of
// a listing and every word of a command line, so a pattern is only tried where a name of the path calls for it.
import { globToRegExp } from '../../../shared/glob.ts';
import { hostIgnoresPathCase } from '../../../shared/host-process.ts';
import { isPathWithin } from '../../../shared/path-within.ts';
import { qorHome } from '../../home/qor-home.ts';
import type { PathEffect } from '../contracts.ts';
import { canonicalizePolicyPath } from './canonical.ts';
import { comparisonForm } from './dialect.ts';
import { secretKeyFilePaths } from './secret-key-files.ts';
import {
  isEnvironmentTemplate,
  isSecretHomeLocation,
  SENSITIVE_HOME_LOCATIONS,
  SENSITIVE_PATTERNS,
  type SensitivePattern,
} from './sensitive-table.ts';
import { hostScriptFolders } from './skill-scripts.ts';

/** Takes a whole path; null when nothing speaks against it. */
export type SensitivePathMatcher = (path: string) => string | null;

interface IndexedPattern extends SensitivePattern {
  readonly at: number;
  readonly expression: RegExp;
}

/** Patterns by the longest of their names that has no wildcard; those without one are tried on every path. */
interface PatternIndex {
  readonly byName: ReadonlyMap<string, readonly IndexedPattern[]>;
  readonly others: readonly IndexedPattern[];
}

const indexes = new Map<string, PatternIndex>();

function patternIndex(effect: PathEffect, secretsOnly: boolean, ignoresCase: boolean): PatternIndex {
  const key = `${effect} ${secretsOnly} ${ignoresCase}`;
  const known = indexes.get(key);
  if (known) return known;
  const byName = new Map<string, IndexedPattern[]>();
  const others: IndexedPattern[] = [];
  for (const [at, entry] of SENSITIVE_PATTERNS.entries()) {
    if (entry.writes && (effect === 'read' || secretsOnly)) continue;
    const expression = globToRegExp(entry.pattern, ignoresCase || entry.insensitive);
    const names = entry.pattern.split('/').filter((name) => name !== '' && !/[*?]/.test(name));
    const name = names.toSorted((a, b) => b.length - a.length)[0]?.toLowerCase();
    const list = name === undefined ? others : (byName.get(name) ?? []);
    if (name !== undefined) byName.set(name, list);
    list.push({ ...entry, at, expression });
  }
  const index = { byName, others };
  indexes.set(key, index);
  return index;
}

function matchPatterns(path: string, { byName, others }: PatternIndex): string | null {
  const names = path.toLowerCase().split('/');
  const candidates = [...others, ...names.flatMap((name) => byName.get(name) ?? [])];
  let first: IndexedPattern | undefined;
  for (const entry of candidates) {
    if (first && first.at <= entry.at) continue;
    // a pattern for what lies in a folder stands for the folder too
    if (entry.expression.test(path) || (entry.pattern.endsWith('/**') && entry.expression.test(`${path}/`))) {
      if (entry.pattern !== '**/.env.*' || !isEnvironmentTemplate(names.at(-1)!)) first = entry;
    }
  }
  return first?.pattern ?? null;
}

/** What agents may read in the application's folder: the user's first project, and what was made for them. */
const OPEN_IN_HOME = new Set(['workspace', 'skills', 'agents', 'runtime']);
/** Where a shortened conversation keeps what was cut; it names these files to its agent. */
const OWN_SESSION_FILES = /^(?:side-chat\/|sub-agents\/)?sessions\/[^/]+\/truncated(?:\/|$)/;

const inFolder = (folder: string, path: string): string | undefined => {
  const fold = (text: string) => (hostIgnoresPathCase() ? text.toLowerCase() : text);
  return isPathWithin(fold(folder), fold(path)) ? path.slice(folder.length + 1) : undefined;
};

export const applicationHome = (): string => canonicalizePolicyPath(qorHome());

/** The agent may read it although it lies among conversations. */
export function isSessionReadPath(canonical: string, home: string = applicationHome()): boolean {
  return OWN_SESSION_FILES.test(inFolder(home, canonical) ?? '');
}

const homeRows = SENSITIVE_HOME_LOCATIONS.filter(({ anchor }) => anchor === 'qor-home').map((row) => ({
  ...row,
  place: row.segments.join('/'),
  isSecret: isSecretHomeLocation(row),
}));

function matchHome(path: string, home: string, effect: PathEffect, secretsOnly: boolean): string | null {
  const place = inFolder(home, path);
  if (!place) return null;
  const row = homeRows.find(
    (each) => isPathWithin(each.place, place) || (each.rotations && place.startsWith(`${each.place}.`)),
  );
  if (row?.isSecret) return `qor-home:${row.place}`;
  const [first = ''] = place.split('/');
  if (secretsOnly || (!row && OPEN_IN_HOME.has(first))) return null;
  if (effect === 'read' && row?.access === 'read-only' && isSessionReadPath(path, home)) return null;
  return `qor-home:${row?.place ?? first}`;
}

export function createSensitivePathMatcher(
  effect: PathEffect,
  secretsOnly: boolean,
  canonicalize: (path: string) => string = canonicalizePolicyPath,
): SensitivePathMatcher {
  const index = patternIndex(effect, secretsOnly, hostIgnoresPathCase());
  const home = canonicalize(qorHome());
  const keyFiles = secretKeyFilePaths().map((path) => comparisonForm(path));
  const scripts = effect === 'write' ? hostScriptFolders() : [];
  return (given) => {
    if (given === '') return null;
    const path = comparisonForm(given);
    if (scripts.some((folder) => inFolder(folder, path) !== undefined)) return 'host-script-resources';
    if (keyFiles.includes(path)) return 'runtime-secret-key';
    return matchHome(path, home, effect, secretsOnly) ?? matchPatterns(path, index);
  };
}
