import { fchmodSync, lstatSync, mkdirSync, readlinkSync } from 'node:fs';
import { dirname, join, parse, resolve } from 'node:path';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { isOwnUser } from './configuration/configuration-verification.ts';
import { isNotAFolder, PinnedFolder } from './pinned-folder.ts';
import type { QorHomePrivacyResult } from './privacy-result.ts';
import { QOR_HOME_PROTECTED_DIRECTORIES, qorHome } from './qor-home.ts';
import { shellQuote } from '../../shared/shell-quote.ts';
import { windowsHomeBackend } from './windows-backend.ts';

// Whoever can write to a folder above the home can put another home in its place, so all of them count.
const MOST_LINKS = 40;

export interface ProtectionFailure {
  readonly failedPath: string;
  readonly reason: string;
}

/** The first reason why the home is not the user's alone. */
export function posixHomeProtectionFailure(home: string): ProtectionFailure | undefined {
  if (windowsHomeBackend()) return undefined;
  const failure = (failedPath: string, reason: string): ProtectionFailure => ({ failedPath, reason });
  const own = lstatSync(home);
  if (!own.isDirectory()) return failure(home, 'The Qor folder is a link or not a directory');
  if (!isOwnUser(own.uid)) {
    const fix = `sudo chown "$(id -u)" ${shellQuote(home)}`;
    return failure(home, `The Qor folder is owned by another account. Fix it with: ${fix}`);
  }
  if (own.mode & 0o022) {
    const fix = `chmod go-w ${shellQuote(home)}`;
    return failure(home, `Group or others can write to the Qor folder. Fix it with: ${fix}`);
  }
  for (const folder of resolvePosixAncestorChain(dirname(resolve(home)))) {
    const { uid, mode } = lstatSync(folder);
    if (uid !== 0 && !isOwnUser(uid)) {
      return failure(folder, 'A folder above the Qor folder is owned by another account');
    }
    const isSharedSafely = uid === 0 && (mode & 0o1000) !== 0; // like /tmp: only owners can replace their entries
    if (mode & 0o022 && !isSharedSafely) {
      const fix = `chmod go-w ${shellQuote(folder)}`;
      return failure(folder, `Group or others can write to a folder above the Qor folder. Fix it with: ${fix}`);
    }
  }
  return undefined;
}

/** Every folder that the system passes on the way to a path, nearest first; links are followed as it follows them. */
export function resolvePosixAncestorChain(path: string): readonly string[] {
  const { root } = parse(path);
  const passed = new Set([root]);
  const queue = partsOf(path);
  let current = root;
  let links = 0;
  while (queue.length > 0) {
    const part = queue.shift()!;
    const next = join(current, part); // ".." leads to the parent of where the links have led
    const target = part === '..' ? undefined : linkTarget(next);
    if (target === undefined) {
      current = next;
      passed.add(current);
      continue;
    }
    links += 1;
    if (links > MOST_LINKS) throw new Error(`Too many links while resolving ${path}`);
    if (target.startsWith('/')) current = root;
    queue.unshift(...partsOf(target));
  }
  return [...passed].toReversed();
}

const partsOf = (path: string): string[] => path.split('/').filter((part) => part !== '' && part !== '.');

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EINVAL') return undefined; // no link
    throw error;
  }
}

/** Makes the home and its protected folders the user's alone, or says why that is not possible. */
export function ensureQorHomePrivate(home: string = qorHome()): QorHomePrivacyResult {
  const windows = windowsHomeBackend();
  if (windows) return windows.ensurePrivate(home);
  mkdirSync(home, { recursive: true, mode: OWNER_ONLY_FOLDER });
  const failure = posixHomeProtectionFailure(home);
  if (failure) return { enforcement: 'none', home, category: 'posix-root-unsafe', ...failure };
  closeToOthers(home);
  for (const name of QOR_HOME_PROTECTED_DIRECTORIES) createClosedToOthers(home, join(home, name));
  return { enforcement: 'posix-mode', home };
}

// Through the open folder: a link that is put at the path meanwhile leads the change nowhere else.
function closeToOthers(path: string): void {
  using folder = new PinnedFolder(path);
  fchmodSync(folder.descriptor, OWNER_ONLY_FOLDER);
}

function createClosedToOthers(home: string, path: string): void {
  try {
    mkdirSync(path, { recursive: true, mode: OWNER_ONLY_FOLDER });
    closeToOthers(path);
  } catch (error) {
    // A link that leads nowhere is reported as missing.
    const stands = lstatSync(path, { throwIfNoEntry: false });
    if (!isNotAFolder(error) && !(stands && !stands.isDirectory())) throw error;
    throw new Error(
      `Qor cannot protect ${path}: it is a link or not a directory. Move it out of ${home} and restart Qor.`,
      { cause: error },
    );
  }
}

/** For callers that need the home before its privacy is settled. */
export function createQorHomeIfAbsent(home: string = qorHome()): void {
  const windows = windowsHomeBackend();
  if (windows) windows.createHome(home);
  else mkdirSync(home, { recursive: true, mode: OWNER_ONLY_FOLDER });
}
