/*
 * Clears old configuration files from the root of a home and keeps a copy of those not recorded as
 * taken over. For each name the bytes are hashed and compared with the source record in the
 * configuration folder, copied if the digest does not match, and unlinked only once the file is
 * seen unchanged. The Windows backend does all of this itself where it exists. Elsewhere failures
 * turn into diagnostics, so a problem with one file neither stops the others nor the start.
 */
import { createHash } from 'node:crypto';
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  unlinkSync,
  writeFileSync,
  type BigIntStats,
} from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { OWNER_ONLY_FILE } from '../../files/atomic-write.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { isOwnUser } from './configuration-verification.ts';
import { LEGACY_CONFIGURATION_NAMES } from './legacy-configuration.ts';
import { isMissing, isNotAFolder, openWithoutFollowing, PinnedFolder } from '../pinned-folder.ts';
import { QOR_HOME_CONFIGURATION_DIRECTORY, QOR_HOME_CONFIGURATION_SOURCES } from '../qor-home.ts';
import { windowsHomeBackend } from '../windows-backend.ts';

// The old files leave the root, or a later version of the application could take them for settings. What was not taken
// over is kept under another name: it may hold hours of the user's work.
export const PRESERVED_PREFIX = 'Legacy configuration preserved at ';

const FAILED_PREFIX = 'Legacy configuration cleanup failed at ';
const CHANGED_BEFORE = 'Legacy configuration changed before cleanup';

const { O_CREAT, O_EXCL, O_NOFOLLOW, O_WRONLY } = constants;

export function cleanupLegacyConfiguration(home: string): readonly string[] {
  const windows = windowsHomeBackend();
  if (windows) return windows.cleanupConfiguration(home, LEGACY_CONFIGURATION_NAMES);
  const diagnostics: string[] = [];
  // The outer try is for opening the home as a whole; the inner one keeps a failure to its own
  // file.
  try {
    using folder = new PinnedFolder(home);
    const carried = readSources(folder, diagnostics);
    for (const name of LEGACY_CONFIGURATION_NAMES) {
      try {
        const copy = removeOrPreserve(folder, name, carried);
        if (copy !== undefined) diagnostics.push(`${PRESERVED_PREFIX}${join(home, copy)}`);
      } catch (error) {
        const path = join(home, name);
        const isSpecial = error instanceof SpecialFileError;
        diagnostics.push(isSpecial ? `${error.message}: ${path}` : `${FAILED_PREFIX}${path}: ${errorMessageOf(error)}`);
      }
    }
  } catch (error) {
    diagnostics.push(`${FAILED_PREFIX}${home}: ${errorMessageOf(error)}`);
  }
  return diagnostics;
}

/**
 * Marks a refusal that is already fully described, so its message is shown without the prefix for
 * failed cleanups.
 */
class SpecialFileError extends Error {}

/**
 * Answers digests by file name. Any failure gives an empty record, which is the cautious side: no
 * digest matches, and the files are preserved rather than dropped. A missing record is normal
 * enough to go unreported.
 */
function readSources(folder: PinnedFolder, diagnostics: string[]): Readonly<Record<string, unknown>> {
  const path = join(folder.pathOf(QOR_HOME_CONFIGURATION_DIRECTORY), QOR_HOME_CONFIGURATION_SOURCES);
  try {
    const descriptor = openWithoutFollowing(path);
    try {
      if (!fstatSync(descriptor).isFile()) throw new Error('Configuration source record is not a regular file');
      const record = parseJson(readFileSync(descriptor, 'utf8'));
      if (!isRecord(record)) throw new Error('Configuration source record is invalid');
      return record;
    } finally {
      closeSync(descriptor);
    }
  } catch (error) {
    const text = isNotAFolder(error) ? 'Configuration source record is not a regular file' : errorMessageOf(error);
    if (!isMissing(error)) diagnostics.push(`Configuration source record is unavailable: ${text}`);
    return {};
  }
}

/**
 * Text that is not JSON gives undefined, so it ends in the same 'record is invalid' message as
 * JSON of the wrong shape.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Answers the name of the copy that was kept. */
function removeOrPreserve(
  folder: PinnedFolder,
  name: string,
  carried: Readonly<Record<string, unknown>>,
): string | undefined {
  const path = folder.pathOf(name);
  const named = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!named) return undefined;
  if (!named.isFile()) throw new SpecialFileError('Legacy configuration is a link or non-regular file');
  const descriptor = openWithoutFollowing(path);
  try {
    const opened = fstatSync(descriptor, { bigint: true });
    // The file was looked up by name and then opened by name; this ensures that both steps met the
    // same one.
    if (!sameFileIdentity(opened, named)) throw new Error(CHANGED_BEFORE);
    // An empty file holds nothing to keep and stays where it is. The legacy reader treats it as
    // absent too.
    if (opened.size === 0n) return undefined;
    const bytes = readFileSync(descriptor);
    if (!sameFileIdentity(lstatSync(path, { bigint: true }), opened)) throw new Error(CHANGED_BEFORE);
    // The record holds the SHA-256 of the bytes in base64. For a record of `{}` the left side is
    // undefined, which equals no digest, so the file is preserved.
    const wasCarried = carried[name] === createHash('sha256').update(bytes).digest('base64');
    const copy = wasCarried ? undefined : (findCopy(folder, name, bytes, opened) ?? writeCopy(folder, name, bytes));
    // The new name of the copy has to be settled in the folder before the original goes, or a
    // crash could lose both.
    if (!wasCarried) folder.sync();
    // A write after the bytes were read would be missing from the copy. The file then stays, and
    // the error is reported for it.
    if (!isUntouched(lstatSync(path, { bigint: true }), opened)) {
      throw new Error('Legacy configuration changed during preservation');
    }
    unlinkSync(path);
    folder.sync();
    return copy;
  } finally {
    closeSync(descriptor);
  }
}

/**
 * A file rewritten in place keeps its identity, so size and times are compared as well. The ctime
 * matters because a program can set mtime back, but not ctime in the same way.
 */
const isUntouched = (now: BigIntStats, before: BigIntStats): boolean =>
  sameFileIdentity(now, before) &&
  now.size === before.size &&
  now.mtimeNs === before.mtimeNs &&
  now.ctimeNs === before.ctimeNs;

const copyPrefix = (name: string): string => `${name}.post-migration-`;

// A start that failed after the copy and before the removal must not leave one more copy each time.
function findCopy(folder: PinnedFolder, name: string, bytes: Buffer, source: BigIntStats): string | undefined {
  const candidates = readdirSync(folder.pathOf('.')).filter((entry) => entry.startsWith(copyPrefix(name)));
  return candidates.find((candidate) => {
    const path = folder.pathOf(candidate);
    const status = lstatSync(path, { bigint: true });
    // A copy is reused only if it stands on its own: not the source under another name, without
    // further hard links, owned by the user and with exactly the owner-only mode. The contents
    // come last, so other files are not read.
    return (
      status.isFile() &&
      !sameFileIdentity(status, source) &&
      status.nlink === 1n &&
      isOwnUser(status.uid) &&
      (status.mode & 0o7777n) === BigInt(OWNER_ONLY_FILE) &&
      readFileSync(path).equals(bytes)
    );
  });
}

function writeCopy(folder: PinnedFolder, name: string, bytes: Buffer): string {
  // Punctuation is taken out of the time, so `T10:20:30.123Z` ends up as `T102030123Z`. Should the
  // name exist already, O_EXCL makes the open fail, and the original remains.
  const copy = copyPrefix(name) + new Date().toISOString().replace(/[-:.]/g, '');
  const descriptor = openSync(folder.pathOf(copy), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, OWNER_ONLY_FILE);
  try {
    writeFileSync(descriptor, bytes);
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
  return copy;
}
