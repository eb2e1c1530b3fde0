/*
 * Reads the old configuration files at the root of a home and boils them down to the two
 * restrictions that a new folder may start with. The reader gathers bytes and problems without
 * throwing for a bad file; the reduction then gives a complete text for both names, whatever could
 * be read. Apart from that, the home's subfolders are searched for one that carries a valid
 * marker. The start sequence uses both answers as facts for the manifest.
 */
import { closeSync, fstatSync, lstatSync, openSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { isMarkerText, isOwnerOnly } from './configuration-verification.ts';
import { openWithoutFollowing } from '../pinned-folder.ts';
import { QOR_HOME_CONFIGURATION_DIRECTORY, QOR_HOME_CONFIGURATION_MARKER } from '../qor-home.ts';
import { windowsHomeBackend } from '../windows-backend.ts';

// Before the home had a configuration folder these files lay at its root, where anything could have written them. Only
// what makes the application stricter is taken over from there.
export const LEGACY_CONFIGURATION_NAMES = ['settings.json', 'policy.json'] as const;
export type LegacyConfigurationName = (typeof LEGACY_CONFIGURATION_NAMES)[number];

/**
 * 4,194,304 bytes; a file of exactly this size is still read.
 */
const MOST_BYTES = 4 * 1024 * 1024;

export interface LegacyConfiguration {
  /**
   * Holds only files that were read in full. A name is missing here if its file is absent, empty,
   * of another kind or unreadable.
   */
  readonly contents: ReadonlyMap<LegacyConfigurationName, Buffer>;
  /** Something is there, even if it cannot be read. */
  readonly isPresent: boolean;
  readonly diagnostics: readonly string[];
}

export function readLegacyConfiguration(home: string): LegacyConfiguration {
  const contents = new Map<LegacyConfigurationName, Buffer>();
  const diagnostics: string[] = [];
  let isPresent = false;
  for (const name of LEGACY_CONFIGURATION_NAMES) {
    const path = join(home, name);
    try {
      const found = lstatSync(path, { bigint: true, throwIfNoEntry: false });
      // An empty regular file counts as absent, but a link or a folder does not, whatever its
      // size.
      if (!found || (found.isFile() && found.size === 0n)) continue;
      // Set before the read, so that a file whose reading fails still counts as present.
      isPresent = true;
      if (found.isFile()) contents.set(name, readUnchanged(path, found));
      else diagnostics.push(`Legacy configuration is a link or non-regular file: ${path}`);
    } catch (error) {
      isPresent = true;
      diagnostics.push(`Legacy configuration could not be read safely at ${path}: ${errorMessageOf(error)}`);
    }
  }
  return { contents, isPresent, diagnostics };
}

function readUnchanged(path: string, found: { dev: bigint; ino: bigint }): Buffer {
  const descriptor = windowsHomeBackend() ? openSync(path, 'r') : openWithoutFollowing(path);
  try {
    const status = fstatSync(descriptor, { bigint: true });
    // Kind, identity and size are taken from the open descriptor, so they describe the very file
    // that is read next.
    if (!status.isFile() || !sameFileIdentity(status, found) || status.size > MOST_BYTES) {
      throw new Error('Source changed or is too large');
    }
    return readFileSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** What the new configuration folder starts with, for each of the names. */
export function safeLegacyConfigurationContents(
  contents: LegacyConfiguration['contents'],
): ReadonlyMap<LegacyConfigurationName, string> {
  const settings = parsed(contents.get('settings.json'));
  const policy = parsed(contents.get('policy.json'));
  // Only the boolean true counts, not "true" or 1. A file with this flag and ten other settings
  // yields the flag alone.
  const isConfined =
    isRecord(settings?.permissions) && settings.permissions.blockReadsOutsideWorkingDirectories === true;
  const isManaged = policy?.managed === true;
  // Both names always get an entry, `{}` at the least, so the commit compares and writes both. A
  // managed policy also gets explicit approval, whatever the old file said about it.
  return new Map([
    ['settings.json', line(isConfined ? { permissions: { blockReadsOutsideWorkingDirectories: true } } : {})],
    ['policy.json', line(isManaged ? { version: 1, requireExplicitApproval: true, managed: true } : {})],
  ]);
}

/**
 * The commit compares these texts byte for byte. If the format changes, files left by an
 * unfinished earlier commit count as conflicts and ask for recovery.
 */
const line = (value: object): string => `${JSON.stringify(value)}\n`;

function parsed(bytes: Buffer | undefined): Record<string, unknown> | undefined {
  if (!bytes) return undefined;
  try {
    // Invalid UTF-8 throws instead of being replaced. With ignoreBOM a byte order mark stays in
    // the text, JSON.parse rejects it, and the file counts as unparsable.
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** A finished configuration folder was moved aside: this home is not as new as it looks. */
export function hasCommittedConfigurationSibling(home: string): boolean {
  const folders = committedFolders(home);
  if (folders.length === 0) return false;
  const windows = windowsHomeBackend();
  // A valid marker is not enough: the folder must also be closed to group and others, as a
  // committed one has to be.
  if (!windows) return folders.some((folder) => isOwnerOnly(lstatSync(folder, { bigint: true })));
  try {
    return windows.readAccessFacts(folders).some((facts) => facts.exists && windows.isProtectedOwnerOnly(facts));
  } catch {
    return true; // the cautious answer: what is in the home then waits for a review
  }
}

function committedFolders(home: string): string[] {
  try {
    // Entries are judged without following links, so a link to a folder is left out. A home that
    // cannot be listed gives an empty list, and the answer is then no.
    return readdirSync(home, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && entry.name !== QOR_HOME_CONFIGURATION_DIRECTORY)
      .map(({ name }) => join(home, name))
      .filter(hasMarker);
  } catch {
    return [];
  }
}

/**
 * Any error, such as a missing marker or a folder that cannot be entered, counts as no marker, so
 * one odd folder does not end the search.
 */
function hasMarker(folder: string): boolean {
  try {
    const marker = join(folder, QOR_HOME_CONFIGURATION_MARKER);
    return lstatSync(marker).isFile() && isMarkerText(readFileSync(marker, 'utf8'));
  } catch {
    return false;
  }
}
