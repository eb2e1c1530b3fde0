/*
 * Reads a configuration file into memory, with one route for POSIX and one for Windows. Each
 * attempt resolves where the file stands now and takes the route of the platform; both end in
 * readStill, which works on an open descriptor. The Windows route can reuse an earlier judgement
 * of the file and its folders, so changes of our own have to run inside withOwnerMutation. Errors
 * leave the read as boundary errors, while undefined means that the file is absent and may be.
 */
import { closeSync, existsSync, fstatSync, lstatSync, openSync, type BigIntStats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { sameFileIdentity } from '../files/file-identity.ts';
import { readExactly } from '../secrets/stable-read.ts';
import { configurationFilePath, qorHomeConfigurationDirectory } from './configuration/configuration-directory.ts';
import { asBoundaryError } from './home-errors.ts';
import { isMissing, openWithoutFollowing } from './pinned-folder.ts';
import { QOR_HOME_CONFIGURATION_DIRECTORY, QOR_HOME_CONFIGURATION_SOURCES } from './qor-home.ts';
import { windowsHomeBackend, type PinnedHandles, type WindowsHomeBackend } from './windows-backend.ts';
import {
  dropBoundary,
  guardWindowsFolder,
  isBoundaryKnown,
  isSameChangeTime,
  isSameConfigurationBoundary,
  readFolders,
  resolveConfigurationBoundary,
  type ConfigurationBoundaryRecord,
  type ReadState,
} from './configuration/windows-configuration-boundary.ts';

// Secrets and their kin are read only when the file is the one that was looked at, and held still meanwhile: a link, a
// swap or another writer is reported instead of read.
const MOST_BYTES = 4 * 1024 * 1024;
const NO_REGULAR_FILE = 'Configuration is not a regular file';
const CHANGED_DURING_READ = 'Configuration boundary changed during read';

/**
 * Nothing when there is no such file. Name the home for a file that a new configuration folder always gets: then a
 * missing one is an error too.
 */
export function readProtectedConfigurationFile(file: string, home?: string): Buffer | undefined {
  try {
    // Shared by both attempts and also set by the Windows reader: once the file was seen, not
    // getting it counts as a disappearance.
    const state: ReadState = { present: false };
    // The path is resolved anew each time, as the file may have moved between the look-up and the
    // read. Only a read without a result comes round again; an exception ends the loop.
    for (let attempt = 0; attempt < 2; attempt += 1) {
      const path = configurationFilePath(file);
      const isKnown = windowsHomeBackend() !== undefined && isBoundaryKnown(path);
      const exists = lstatSync(path, { throwIfNoEntry: false }) !== undefined;
      if (exists) state.present = true;
      const bytes = exists || isKnown ? readConfigurationFileOnce(path, state) : undefined;
      // An empty buffer is truthy, so an empty file counts as read.
      if (bytes) return bytes;
    }
    assertAbsent(file, home, state);
    return undefined;
  } catch (error) {
    throw asBoundaryError(file, error);
  }
}

function assertAbsent(file: string, home: string | undefined, { present }: ReadState): void {
  if (present || (home !== undefined && qorHomeConfigurationDirectory(home) !== home)) {
    throw new Error('Configuration file disappeared or is missing after migration');
  }
  if (home === undefined) return;
  const directory = join(home, QOR_HOME_CONFIGURATION_DIRECTORY);
  if (existsSync(join(directory, QOR_HOME_CONFIGURATION_SOURCES))) {
    throw new Error('Configuration migration state exists without the requested file');
  }
  // The home itself is still the configuration directory here, so a file found in the subfolder
  // does not count as configuration yet. Reporting it as absent would hide it.
  if ([home, directory].some((folder) => existsSync(join(folder, basename(file))))) {
    throw new Error('Uncommitted configuration file is present');
  }
}

/** Runs a change of our own beside a protected file, so that the next read does not take it for somebody else's. */
export async function withOwnerMutation<T>(file: string, action: () => T | Promise<T>): Promise<T> {
  // The guard has to come before the change and its check after it. If the action fails, its error
  // passes through and the check is not made.
  const check = guardConfigurationOwnerMutation(dirname(file));
  const result = await action();
  check();
  return result;
}

/**
 * Call it before the change and the returned function after it. POSIX reads rely on no earlier
 * judgement, so there is nothing to guard for them.
 */
export function guardConfigurationOwnerMutation(folder: string): () => void {
  const windows = windowsHomeBackend();
  return windows ? guardWindowsFolder(windows, folder) : () => {};
}

function readConfigurationFileOnce(path: string, state: ReadState): Buffer | undefined {
  const windows = windowsHomeBackend();
  return windows ? readOnWindows(windows, path, state) : readOnPosix(path);
}

function readOnPosix(path: string): Buffer | undefined {
  // Taken by name before the open, as the identity that the descriptor must have. Bigint keeps
  // inode numbers and nanoseconds exact.
  const named = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!named) return undefined;
  if (!named.isFile()) throw new Error(NO_REGULAR_FILE);
  const isNamed = (status: BigIntStats | undefined) => status !== undefined && sameFileIdentity(status, named);
  let descriptor: number;
  try {
    // A link put here since the look at the name makes the open fail. A file that vanished gives
    // undefined, which lets the caller try once more.
    descriptor = openWithoutFollowing(path);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
  try {
    // The name is looked up again after the reading: a rename over the file leaves the descriptor
    // usable, but the path then leads to another file.
    return readStill(descriptor, isNamed, () => isNamed(lstatSync(path, { bigint: true, throwIfNoEntry: false })));
  } finally {
    closeSync(descriptor);
  }
}

function readOnWindows(windows: WindowsHomeBackend, path: string, state: ReadState): Buffer | undefined {
  const { boundary, handles } = resolveConfigurationBoundary(windows, path, state);
  try {
    return readInBoundary(windows, boundary, handles, state);
  } catch (error) {
    // Any failure discards the remembered judgement. With pinned handles the read starts over
    // below; without them the failure is final, except that a missing file gives undefined.
    dropBoundary(path);
    if (!handles && isMissing(error)) return undefined;
    if (!handles) throw error;
  } finally {
    // Runs before the repeated read, so the old handles are closed by the time the folders are
    // judged again.
    handles?.close();
  }
  return readOnWindows(windows, path, state); // the old judgement no longer holds: this time there is none to use
}

function readInBoundary(
  windows: WindowsHomeBackend,
  boundary: ConfigurationBoundaryRecord,
  handles: PinnedHandles | undefined,
  state: ReadState,
): Buffer | undefined {
  const { file, path } = boundary;
  if (!windows.isFreeOfLinks(file)) throw new Error(NO_REGULAR_FILE);
  // Returned before the file is marked as present, so the caller can still accept its absence.
  if (file.exists === false) return undefined;
  if (file.directory) throw new Error(NO_REGULAR_FILE);
  state.present = true;
  // Ties the open file to the facts that were judged: the same volume, file index and change time.
  const isJudged = (status: BigIntStats) =>
    status.dev === BigInt(file.volumeSerialNumber ?? 0) &&
    status.ino === BigInt(file.fileIndex ?? 0) &&
    isSameChangeTime(file, status);
  // A pinned descriptor belongs to the handles, which readOnWindows closes. Only one that is
  // opened here is closed here.
  const descriptor = handles?.descriptors.at(-1) ?? openSync(path, 'r');
  try {
    const bytes = readStill(descriptor, isJudged, () => true);
    // Takes the place of the name check that readStill was given as always true, and covers the
    // folders too when nothing is pinned.
    if (!(handles ? handles.matches() : isStillTheSame(windows, boundary))) throw new Error(CHANGED_DURING_READ);
    return bytes;
  } finally {
    if (!handles) closeSync(descriptor);
  }
}

/**
 * For reads without pinned handles: the facts are fetched again by path after the bytes. The
 * folders come last and are read only when the file itself still matches.
 */
function isStillTheSame(windows: WindowsHomeBackend, boundary: ConfigurationBoundaryRecord): boolean {
  const [now] = windows.readFacts([boundary.path]);
  return (
    now !== undefined &&
    windows.isFreeOfLinks(now) &&
    now.exists === true &&
    !now.directory &&
    windows.objectKey(now) === windows.objectKey(boundary.file) &&
    now.changeTime === boundary.file.changeTime &&
    isSameConfigurationBoundary(windows, boundary, readFolders(windows, boundary))
  );
}

// Two equal readings between two equal statuses: a writer in the middle of its work is seen in one of them.
function readStill(
  descriptor: number,
  isExpected: (status: BigIntStats) => boolean,
  isStillNamed: () => boolean,
): Buffer {
  const before = fstatSync(descriptor, { bigint: true });
  if (!before.isFile() || !isExpected(before)) throw new Error('Configuration identity changed before open');
  // Refused before reading, so the size converts to a number exactly and no buffer above 4194304
  // bytes is asked for.
  if (before.size > MOST_BYTES) throw new Error('Configuration file exceeds the size limit');
  const first = readExactly(descriptor, Number(before.size));
  const second = readExactly(descriptor, Number(before.size));
  const after = fstatSync(descriptor, { bigint: true });
  // The change time also reveals a writer who set the modification time back.
  const isStill =
    sameFileIdentity(before, after) &&
    before.size === after.size &&
    before.mtimeNs === after.mtimeNs &&
    before.ctimeNs === after.ctimeNs &&
    isStillNamed();
  if (!isStill || !first || !second?.equals(first)) throw new Error('Configuration identity changed during read');
  return first;
}
