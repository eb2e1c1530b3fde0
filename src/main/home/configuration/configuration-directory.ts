import { lstatSync, readFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { fileIdentityKey } from '../../files/file-identity.ts';
import {
  DIRECTORY_IS_A_LINK,
  isMarkerSize,
  isMarkerText,
  MARKER_IS_INVALID,
  MARKER_IS_NO_FILE,
  verifyQorHomeConfiguration,
} from './configuration-verification.ts';
import { asBoundaryError } from '../home-errors.ts';
import { isQorHomeConfigurationRefused } from '../home-refusal.ts';
import { QOR_HOME_CONFIGURATION_DIRECTORY, QOR_HOME_CONFIGURATION_MARKER, qorHome } from '../qor-home.ts';
import { windowsHomeBackend } from '../windows-backend.ts';

// Configuration lies in a folder of its own, or at the root of a home that never got one. Once this process has seen
// the folder finished it never looks at the root again: whoever removes the folder must not bring old settings back.

/** Homes whose configuration was seen finished. */
export const committedHomes = new Set<string>();
/** What was judged last for each home: the same object need not be judged again. */
export const verifiedIdentities = new Map<string, string>();

const verifiedHomes = new Set<string>();
const locationsOfRefusedHomes = new Map<string, string>();

export function qorHomeConfigurationDirectory(home: string = qorHome()): string {
  const root = resolve(home);
  const directory = join(root, QOR_HOME_CONFIGURATION_DIRECTORY);
  verifiedHomes.add(root);
  try {
    if (isQorHomeConfigurationRefused(root)) return locateRefused(root, directory);
    return windowsHomeBackend()?.configurationDirectory(root, directory) ?? locate(root, directory);
  } catch (error) {
    verifiedIdentities.delete(root);
    throw asBoundaryError(directory, error);
  }
}

/** The home under which a file lies: this process's own, or another one whose configuration was located. */
export function configurationHomeForFile(file: string): string | undefined {
  return [...verifiedHomes, qorHome()]
    .filter((home) => isPathWithin(home, resolve(file)))
    .toSorted((a, b) => b.length - a.length)[0];
}

/** Where a file that was named directly in the home lies now. */
export function configurationFilePath(file: string): string {
  const path = resolve(file);
  const home = configurationHomeForFile(path);
  return home === dirname(path) ? join(qorHomeConfigurationDirectory(home), basename(path)) : path;
}

function locate(home: string, directory: string): string {
  const found = lstatSync(directory, { bigint: true, throwIfNoEntry: false });
  if (!found) {
    if (committedHomes.has(home)) throw new Error('Committed configuration directory is missing');
    verifiedIdentities.delete(home);
    return home;
  }
  if (!found.isDirectory()) throw new Error(DIRECTORY_IS_A_LINK);
  const marker = markerOf(directory);
  const identity = fileIdentityKey(found);
  if (verifiedIdentities.get(home) !== identity) {
    verifyQorHomeConfiguration(home, false);
    if (fileIdentityKey(lstatSync(directory, { bigint: true })) !== identity) {
      throw new Error('Configuration directory changed during verification');
    }
    verifiedIdentities.set(home, identity);
  }
  if (!marker) {
    if (committedHomes.has(home)) throw new Error('Configuration commit marker is missing');
    return home;
  }
  assertValidMarker(marker);
  committedHomes.add(home);
  return directory;
}

interface Marker {
  readonly path: string;
  readonly size: number;
}

function markerOf(directory: string): Marker | undefined {
  const path = join(directory, QOR_HOME_CONFIGURATION_MARKER);
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (found && !found.isFile()) throw new Error(MARKER_IS_NO_FILE);
  return found && { path, size: found.size };
}

function assertValidMarker({ path, size }: Marker): void {
  if (!isMarkerSize(size) || !isMarkerText(readFileSync(path, 'utf8'))) throw new Error(MARKER_IS_INVALID);
}

// Its protection has failed already. Settings are still read from where they are, so that the user can repair it.
function locateRefused(home: string, directory: string): string {
  const known = locationsOfRefusedHomes.get(home);
  if (known !== undefined) return known;
  const location = isUnprotectedlyCommitted(directory) ? directory : home;
  locationsOfRefusedHomes.set(home, location);
  return location;
}

function isUnprotectedlyCommitted(directory: string): boolean {
  const windows = windowsHomeBackend();
  if (windows) {
    const [folder, marker] = windows.readFacts([directory, join(directory, QOR_HOME_CONFIGURATION_MARKER)]);
    if (folder?.exists !== false && !(folder && windows.isFreeOfLinks(folder) && folder.directory)) {
      throw new Error(DIRECTORY_IS_A_LINK);
    }
    if (marker?.exists !== false && !(marker && windows.isFreeOfLinks(marker) && !marker.directory)) {
      throw new Error(MARKER_IS_NO_FILE);
    }
  }
  const found = lstatSync(directory, { throwIfNoEntry: false });
  if (!found) return false;
  if (!found.isDirectory()) throw new Error(DIRECTORY_IS_A_LINK);
  const marker = markerOf(directory);
  if (marker) assertValidMarker(marker);
  return marker !== undefined;
}
