// Where a path leads. It is followed name by name, as the system does: ".." behind a link leaves the folder that the
// link leads to, a link to nothing names the file that a write would create, and no server is asked for anything.
import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { isAbsolute, posix, resolve, win32 } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { comparisonForm, isNetworkShare, resolvePathDialect } from './dialect.ts';

const MAX_PATH_HOPS = 40;
/** These lead elsewhere in the process that opens them than in the one that asks. */
const OWN_PROCESS = /^\/(?:proc\/(?:self|thread-self|\d+)\/(?:cwd|root|exe|fd|fdinfo|task|map_files)|dev\/fd)(?:\/|$)/;

export interface PathHost {
  readonly platform: NodeJS.Platform;
  /** The text of a link, "entry" for anything else, nothing where nothing is. */
  look(path: string): { link: string } | 'entry' | undefined;
  /** In the system's own spelling. */
  realPath(path: string): string;
}

const pathHost: PathHost = {
  platform: process.platform,
  look(path) {
    const entry = lstatSync(path, { throwIfNoEntry: false });
    if (!entry) return undefined;
    return entry.isSymbolicLink() ? { link: readlinkSync(path) } : 'entry';
  },
  realPath: (path) => realpathSync.native(path),
};

const assertLocal = (path: string, { platform }: PathHost) => {
  if (isNetworkShare(path, platform)) throw new CodedError('ENETWORKSHAREPATH', `${path} leads to a server`);
};

/** `path` is absolute; the names at its end may not exist yet. */
export function followPath(path: string, host: PathHost = pathHost): string {
  const isWindows = host.platform === 'win32';
  const rules = isWindows ? win32 : posix;
  const names = (text: string) => text.split(isWindows ? /[/\\]/ : '/');
  if (path.includes('\0')) throw new CodedError('EINVAL', 'a path holds a NUL');
  assertLocal(path, host);
  const start = isWindows ? path.replace(/^[/\\]{2}\?[/\\]/, '') : path;
  let current = rules.parse(start).root.replaceAll('/', rules.sep);
  const pending = names(start.slice(current.length));
  let missing: string[] = [];
  let hops = 0;
  while (pending.length > 0) {
    const name = pending.shift()!;
    if (name === '' || name === '.') continue;
    if (name === '..') {
      if (missing.pop() === undefined) current = rules.dirname(current);
      continue;
    }
    if (missing.length > 0) {
      missing.push(name);
      continue;
    }
    const next = rules.join(current, name);
    if (!isWindows && OWN_PROCESS.test(next)) {
      throw new CodedError('EUNRESOLVEDSHELLPATH', `${path} depends on who opens it`);
    }
    const found = host.look(next);
    if (found === undefined) missing = [name];
    else if (found === 'entry') current = next;
    else {
      if (++hops > MAX_PATH_HOPS) throw new CodedError('ELOOP', `${path} leads through too many links`);
      const { link } = found;
      assertLocal(link, host);
      const { root } = rules.parse(link);
      if (root) current = rules.resolve(current, root);
      pending.unshift(...names(link.slice(root.length)));
    }
  }
  // short names and other letter cases; Linux has neither
  if (host.platform !== 'linux') current = host.realPath(current);
  return rules.join(current, ...missing);
}

/** A path as it stands in a command line of Bash. */
export function resolveShellOperandPath(target: string, base: string, host: PathHost = pathHost): string {
  if (host.platform !== 'win32') return followPath(target.startsWith('/') ? target : `${base}/${target}`, host);
  const { nativePath } = resolvePathDialect(target, { dialect: 'bash', location: base });
  if (nativePath === undefined) throw new CodedError('EUNRESOLVEDSHELLPATH', `${target} names no place on Windows`);
  return followPath(nativePath, host);
}

/** The same for a path that must have an answer: what cannot be followed stays as it is written. */
export function canonicalizePolicyPath(path: string): string {
  try {
    return comparisonForm(followPath(isAbsolute(path) ? path : `${process.cwd()}/${path}`));
  } catch {
    return comparisonForm(resolve(path));
  }
}

/** For one analysis: what it found is never looked at again. */
export function createCachedCanonicalizer(): (path: string) => string {
  const known = new Map<string, string>();
  return (path) => {
    const found = known.get(path) ?? canonicalizePolicyPath(path);
    known.set(path, found);
    return found;
  };
}
