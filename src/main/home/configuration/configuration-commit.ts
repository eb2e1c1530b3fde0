/*
 * Fills the configuration folder of a POSIX home in such a way that an interrupted run can be
 * repeated. The files already there are compared with the wanted texts first, and a single
 * conflict ends the call before any change. Then leftovers are removed and each file is written
 * under a temporary name, synced and renamed into place. The folder stays pinned throughout, so
 * the checks and the writes concern the same one.
 */
import { randomUUID } from 'node:crypto';
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { OWNER_ONLY_FILE } from '../../files/atomic-write.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { openPrivateConfiguration } from './configuration-verification.ts';
import { asBoundaryError } from '../home-errors.ts';
import type { LegacyConfigurationName } from './legacy-configuration.ts';
import { isNotAFolder, openWithoutFollowing, PinnedFolder } from '../pinned-folder.ts';
import {
  QOR_HOME_CONFIGURATION_DIRECTORY,
  QOR_HOME_CONFIGURATION_MARKER,
  QOR_HOME_CONFIGURATION_MARKER_CONTENT,
  QOR_HOME_CONFIGURATION_SOURCES,
  QOR_HOME_TRUST_MANIFEST,
} from '../qor-home.ts';

/** Begins every diagnostic that asks the user to repair the configuration folder by hand. */
export const RECOVERY_PREFIX = 'Configuration requires recovery';

/**
 * Must match the names replaceIn makes, such as `.settings.json.migration-` and a UUID. The
 * leading dot keeps finished files like `settings.json` out of the removal.
 */
const TEMPORARY = /^\..+\.migration-/;

const { O_CREAT, O_EXCL, O_NOFOLLOW, O_WRONLY } = constants;

/** Sets the configuration folder up. Where a file in it says something else already, nothing is written. */
export function commitPosixConfigurationDirectory(
  home: string,
  contents: ReadonlyMap<LegacyConfigurationName, string>,
  manifest: string,
): readonly string[] {
  const directory = join(home, QOR_HOME_CONFIGURATION_DIRECTORY);
  using root = new PinnedFolder(home);
  using folder = openConfiguration(root, directory);
  const missing: [string, string][] = [];
  const conflicts: string[] = [];
  // A file that is already the same goes into neither list and is not written again. All conflicts
  // are collected, so the user sees them together.
  for (const [name, text] of contents) {
    const state = compare(folder.pathOf(name), text);
    if (state === 'missing') missing.push([name, text]);
    if (state === 'different') conflicts.push(`${RECOVERY_PREFIX}: ${join(directory, name)}`);
  }
  if (conflicts.length > 0) return conflicts;
  const leftovers = readdirSync(folder.pathOf('.')).filter((name) => TEMPORARY.test(name));
  for (const name of leftovers) unlinkSync(folder.pathOf(name)); // of a start that was killed
  // The empty source record holds no digest for any name, so the later cleanup keeps a copy of
  // each non-empty root file instead of just removing it.
  const files = [
    ...missing,
    [QOR_HOME_CONFIGURATION_SOURCES, '{}'],
    [QOR_HOME_TRUST_MANIFEST, manifest],
    // Last: until it is there the next start finishes what this one began.
    [QOR_HOME_CONFIGURATION_MARKER, QOR_HOME_CONFIGURATION_MARKER_CONTENT],
  ] as const;
  for (const [name, text] of files) replaceIn(folder, name, text);
  return [];
}

function openConfiguration(root: PinnedFolder, directory: string): PinnedFolder {
  try {
    return openPrivateConfiguration(root);
  } catch (error) {
    throw asBoundaryError(directory, error);
  }
}

/**
 * Compares bytes, not meaning: `{}` without the final newline differs from `{}` with it. A link or
 * a folder under the name is 'different' too, and so becomes a conflict.
 */
function compare(path: string, text: string): 'missing' | 'same' | 'different' {
  const found = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!found) return 'missing';
  if (!found.isFile()) return 'different';
  let descriptor: number;
  try {
    descriptor = openWithoutFollowing(path);
  } catch (error) {
    if (isNotAFolder(error)) return 'different'; // it was a file a moment ago
    throw error;
  }
  try {
    // The path could be given to another file between lstat and open; the identity check makes
    // that 'different' as well.
    const isSame =
      sameFileIdentity(fstatSync(descriptor, { bigint: true }), found) &&
      readFileSync(descriptor).equals(Buffer.from(text));
    return isSame ? 'same' : 'different';
  } finally {
    closeSync(descriptor);
  }
}

// The atomic writer goes by path; here everything stays inside the folder that was judged.
function replaceIn(folder: PinnedFolder, name: string, text: string): void {
  // The temporary file lies in the same folder, so the rename stays within one file system and
  // swaps the name in one step.
  const temporary = folder.pathOf(`.${name}.migration-${randomUUID()}`);
  const descriptor = openSync(temporary, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, OWNER_ONLY_FILE);
  try {
    try {
      // The mode given to openSync is reduced by the umask; this sets it exactly.
      fchmodSync(descriptor, OWNER_ONLY_FILE);
      writeFileSync(descriptor, text);
      // The contents must reach the disk before the rename, or a crash could leave the final name
      // on an incomplete file.
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    renameSync(temporary, folder.pathOf(name));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  // Done after each file, not once at the end, so that the earlier names are settled before the
  // marker is written.
  folder.sync();
}
