// What the judgements of command lines ask about paths, in one place: where a path leads, and whether it is a secret.
import { lstatSync, readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { isPathWithin } from '../../shared/path-within.ts';
import { qorHome } from '../home/qor-home.ts';
import type { PathEffect } from './contracts.ts';
import { createFileMatchers } from './paths/file-admission.ts';

const MAX_HOPS = 40;
/** These lead elsewhere in the process that opens them than in the one that asks. */
const OWN_PROCESS = /^\/(?:proc\/(?:self|thread-self|\d+)\/(?:cwd|root|exe|fd|fdinfo|task|map_files)|dev\/fd)(?:\/|$)/;

/** Follows a path name by name, as the system does: ".." behind a link leaves the folder that the link leads to. */
export function resolveShellOperandPath(target: string, base: string): string {
  if (target.includes('\0')) throw new CodedError('EINVAL', 'a path holds a NUL');
  const pending = `${target.startsWith('/') ? '' : `${base}/`}${target}`.split('/');
  let current = '/';
  let hops = 0;
  while (pending.length > 0) {
    const name = pending.shift()!;
    if (name === '' || name === '.') continue;
    if (name === '..') {
      current = path.dirname(current);
      continue;
    }
    const next = path.join(current, name);
    if (OWN_PROCESS.test(next)) throw new CodedError('EUNRESOLVEDSHELLPATH', `${target} depends on who opens it`);
    const entry = lstatSync(next, { throwIfNoEntry: false });
    if (!entry?.isSymbolicLink()) {
      current = next;
      continue;
    }
    if (++hops > MAX_HOPS) throw new CodedError('ELOOP', `${target} leads through too many links`);
    const link = readlinkSync(next);
    if (link.startsWith('/')) current = '/';
    pending.unshift(...link.split('/'));
  }
  return current;
}

/** The same for a path that must have an answer: what cannot be followed stays as it is written. */
export function canonicalizePolicyPath(target: string): string {
  try {
    return resolveShellOperandPath(target, '/');
  } catch {
    return path.resolve(target);
  }
}

export function createCachedCanonicalizer(): (target: string) => string {
  const known = new Map<string, string>();
  return (target) => {
    const found = known.get(target) ?? canonicalizePolicyPath(target);
    known.set(target, found);
    return found;
  };
}

/** Answers the pattern that refuses a path to agents. */
export const createAdmissionMatcher = (effect: PathEffect): ((target: string) => string | null) =>
  createFileMatchers(effect).admissionDenied;

export interface ClassifiedPath {
  /** Joined with the working directory, before links are followed. */
  lexical: string;
  canonical: string;
  effect: PathEffect;
  secret: string | null;
  admissionDenial: string | null;
  /** The application's own files that a write would change. */
  protectedControl?: string;
  /** It reads as a path of the project and leads out of it. */
  projectEscape: boolean;
  deleteIntent?: true;
}

export function classifyPathEffect(
  root: string,
): (path: Pick<ClassifiedPath, 'lexical' | 'canonical' | 'effect'>) => ClassifiedPath {
  const matchers = { read: createFileMatchers('read'), write: createFileMatchers('write') };
  const home = applicationHome();
  const isOurs = (target: string) => isPathWithin(home, target) && !isPathWithin(`${home}/workspace`, target);
  return (found) => {
    const { lexical, canonical, effect } = found;
    const { sensitive, admissionDenied } = matchers[effect];
    const isInside = (target: string) => isPathWithin(root, path.resolve(target));
    const readsAsInside = isInside(lexical) || lexical.split('/').includes('..');
    const isControl = effect === 'write' && (isOurs(path.resolve(lexical)) || isOurs(canonical));
    return {
      ...found,
      secret: sensitive(lexical) ?? sensitive(canonical),
      admissionDenial: admissionDenied(lexical) ?? admissionDenied(canonical),
      ...(isControl && { protectedControl: 'application-home' }),
      projectEscape: readsAsInside && !isInside(canonical),
    };
  };
}

/** Every folder that a shell may take "~" for. */
export function expandShellTildePaths(target: string): string[] {
  if (target !== '~' && !target.startsWith('~/')) return [target];
  const homes = new Set([homedir(), process.env.HOME].filter((home) => home && path.isAbsolute(home)));
  return [...homes].map((home) => home + target.slice(1));
}

export interface SensitiveLocation {
  readonly anchor: 'qor-home' | 'home' | 'root';
  readonly segments: readonly string[];
  readonly kind: 'dir' | 'file';
  readonly access?: 'read-only';
}

const location = (anchor: SensitiveLocation['anchor'], place: string, kind: SensitiveLocation['kind'] = 'dir') => ({
  anchor,
  segments: place.split('/'),
  kind,
});

/** Places of secrets that a pattern in a command line could stand for. */
export const sensitiveLocations: readonly SensitiveLocation[] = [
  ...['secrets', 'keys', 'subscription-runtimes', 'host-runtime'].map((place) => location('qor-home', place)),
  ...['qor-secrets.json', 'auth-partitions.json', 'plugins/auth-partitions.json'].map((place) =>
    location('qor-home', place, 'file'),
  ),
  ...['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.password-store', '.mozilla', '.thunderbird'].map((place) =>
    location('home', place),
  ),
  ...['.local/share/keyrings', '.local/share/kwalletd', '.config/gcloud', '.config/gh'].map((place) =>
    location('home', place),
  ),
  ...['.netrc', '.npmrc', '.pypirc', '.git-credentials', '.docker/config.json', '.bash_history'].map((place) =>
    location('home', place, 'file'),
  ),
  ...['etc/shadow', 'etc/gshadow'].map((place) => location('root', place, 'file')),
];

/** A path that the conversation may read although it lies in the application's own folder. */
export const isSessionReadPath = (_canonical: string): boolean => false;

export const applicationHome = (): string => canonicalizePolicyPath(qorHome());

/** A search that begins here passes places of secrets. */
export function holdsSensitiveLocation(folder: string): boolean {
  const bases = { 'qor-home': [applicationHome()], home: expandShellTildePaths('~'), root: ['/'] };
  return sensitiveLocations.some(({ anchor, segments }) =>
    bases[anchor].some((base) => isPathWithin(folder, path.join(base, ...segments))),
  );
}
