/*
 * Judges whether a home's configuration folder belongs to its user alone and carries a valid
 * marker. The Windows backend answers where there is one; elsewhere the home, the folder and the
 * marker are opened in turn, the latter two by way of the pinned folder above them. A violation is
 * thrown as a boundary error that names the folder, while an absent folder or marker gives false.
 * The small predicates on owner, mode and marker also serve the modules that look up, read and
 * clean up configuration.
 */
import { closeSync, fstatSync, lstatSync, readFileSync, unlinkSync, type BigIntStats } from 'node:fs';
import { join, resolve } from 'node:path';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { asBoundaryError } from '../home-errors.ts';
import { isMissing, isNotAFolder, openWithoutFollowing, PinnedFolder } from '../pinned-folder.ts';
import {
  QOR_HOME_CONFIGURATION_DIRECTORY,
  QOR_HOME_CONFIGURATION_MARKER,
  QOR_HOME_CONFIGURATION_MARKER_CONTENT,
} from '../qor-home.ts';
import { shellQuote } from '../../../shared/shell-quote.ts';
import { windowsHomeBackend, type ConfigurationCheck } from '../windows-backend.ts';

// Settings decide what the application may do, so the folder that holds them must be the user's alone, and finished.
const HOME_UNVERIFIED = 'Configuration home protection is unverified:';
const DIRECTORY_UNVERIFIED = 'Configuration directory protection is unverified';
export const DIRECTORY_IS_A_LINK = 'Configuration directory is a link or is not a directory';
export const MARKER_IS_NO_FILE = 'Configuration marker is not a regular file';
export const MARKER_IS_INVALID = 'Configuration marker content is invalid';

/** Whether the configuration folder is finished. With `true`, an invalid marker is removed instead of refused. */
export function verifyQorHomeConfiguration(home: string, check: ConfigurationCheck): boolean {
  const root = resolve(home);
  try {
    // Only an absent backend leads to the POSIX check; a false from the backend is kept, because
    // `??` passes over null and undefined alone.
    return windowsHomeBackend()?.verifyConfiguration(root, check) ?? verifyPosix(root, check);
  } catch (error) {
    throw asBoundaryError(join(root, QOR_HOME_CONFIGURATION_DIRECTORY), error);
  }
}

function verifyPosix(home: string, check: ConfigurationCheck): boolean {
  const found = lstatSync(join(home, QOR_HOME_CONFIGURATION_DIRECTORY), { throwIfNoEntry: false });
  // Without a folder the answer comes before the home's own owner and mode are looked at.
  if (!found) return false;
  if (!found.isDirectory()) throw new Error(DIRECTORY_IS_A_LINK);
  using root = openPrivateHome(home);
  using directory = openPrivateConfiguration(root);
  // 'boundary' asks about protection only. Its answer is false even for a finished folder, so
  // callers must not read it as unfinished.
  return check !== 'boundary' && hasValidMarker(directory, check);
}

function openPrivateHome(home: string): PinnedFolder {
  const folder = openFolder(home, `${HOME_UNVERIFIED} the home is not a directory`);
  // Others may read the home but not write to it: 0o755 & 0o022 is 0 and passes, 0o775 & 0o022 is
  // 0o020 and fails. The owner is tested first, since only the owner or root can follow the chmod
  // advice.
  const { uid, mode } = folder.status();
  const failure = !isOwnUser(uid)
    ? `the folder is owned by another account. Fix it with: sudo chown "$(id -u)" ${shellQuote(home)}`
    : (mode & 0o022n) !== 0n
      ? `group or others can write to the folder. Fix it with: chmod go-w ${shellQuote(home)}`
      : undefined;
  if (failure === undefined) return folder;
  // On success the open folder goes to the caller, so `using` cannot be used here and the failing
  // path has to close it itself.
  folder[Symbol.dispose]();
  throw new Error(`${HOME_UNVERIFIED} ${failure}`);
}

/** The caller closes it. */
export function openPrivateConfiguration(home: PinnedFolder): PinnedFolder {
  // Stricter than for the home, as no bit for group or others may be set: 0o700 passes, 0o750
  // leaves 0o050 and fails.
  const folder = openFolder(home.pathOf(QOR_HOME_CONFIGURATION_DIRECTORY), DIRECTORY_UNVERIFIED);
  if (isOwnerOnly(folder.status())) return folder;
  folder[Symbol.dispose]();
  throw new Error(DIRECTORY_UNVERIFIED);
}

function openFolder(path: string, failure: string): PinnedFolder {
  try {
    return new PinnedFolder(path);
  } catch (error) {
    // Only this kind of error gets the new wording; others, such as a denied access, pass through
    // unchanged.
    if (isNotAFolder(error)) throw new Error(failure, { cause: error });
    throw error;
  }
}

/**
 * Where the platform has no geteuid the right side is undefined, and no uid counts as the user's
 * own.
 */
export const isOwnUser = (uid: number | bigint): boolean => Number(uid) === process.geteuid?.();

export const isOwnerOnly = ({ uid, mode }: BigIntStats): boolean => isOwnUser(uid) && (mode & 0o077n) === 0n;

function hasValidMarker(directory: PinnedFolder, recover: boolean): boolean {
  const path = directory.pathOf(QOR_HOME_CONFIGURATION_MARKER);
  let descriptor: number;
  try {
    descriptor = openWithoutFollowing(path);
  } catch (error) {
    if (isMissing(error)) return false;
    throw isNotAFolder(error) ? new Error(MARKER_IS_NO_FILE, { cause: error }) : error;
  }
  try {
    const opened = fstatSync(descriptor, { bigint: true });
    if (!opened.isFile()) throw new Error(MARKER_IS_NO_FILE);
    // The size is tested first, so a file of the wrong length is never read.
    if (isMarkerSize(opened.size) && isMarkerText(readFileSync(descriptor, 'utf8'))) return true;
    if (!recover) throw new Error(MARKER_IS_INVALID);
    // Unlinking goes by name, but the judgement was made on the open descriptor. The name must
    // still lead to that same file, or another one would be removed.
    const current = lstatSync(path, { bigint: true });
    if (!sameFileIdentity(current, opened)) throw new Error('Configuration marker changed before recovery');
    unlinkSync(path);
    return false;
  } finally {
    closeSync(descriptor);
  }
}

/**
 * A file's size counts bytes, so the expected length is taken in bytes and not in characters.
 */
export const isMarkerSize = (size: number | bigint): boolean =>
  Number(size) === Buffer.byteLength(QOR_HOME_CONFIGURATION_MARKER_CONTENT);

export const isMarkerText = (text: string): boolean => text === QOR_HOME_CONFIGURATION_MARKER_CONTENT;
