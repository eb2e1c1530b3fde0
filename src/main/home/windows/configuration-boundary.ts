/*
 * Decides whether the home or its configuration folder is in use, and refuses either if links,
 * access lists or the marker are not as required. A lookup first tries remembered evidence through
 * open handles, then pins the paths, and reads access lists only when the folder and marker are
 * not already verified. A fresh judgement is followed by a second pinning, so that a swap in
 * between is noticed. Once a home counts as committed, a missing folder or marker is an error.
 * Verification at a start can also hand an invalid marker to a recovery program.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/is-record.ts';
import { committedHomes, verifiedIdentities } from '../configuration/configuration-directory.ts';
import {
  DIRECTORY_IS_A_LINK,
  MARKER_IS_INVALID,
  MARKER_IS_NO_FILE,
} from '../configuration/configuration-verification.ts';
import {
  QOR_HOME_CONFIGURATION_DIRECTORY,
  QOR_HOME_CONFIGURATION_MARKER,
  QOR_HOME_CONFIGURATION_MARKER_CONTENT,
} from '../qor-home.ts';
import type { ConfigurationCheck, PinnedEntry, WindowsPathFacts } from '../windows-backend.ts';
import { hasUsableChangeTime } from '../configuration/windows-configuration-boundary.ts';
import { isFreeOfLinks, isProtectedOwnerOnly, isWindowsHomeRootSafe, windowsObjectKey } from './access-rules.ts';
import type { WindowsTools } from './directory-dacls.ts';
import { openPinnedWindowsHandles } from './pinned-handles.ts';
import { commitRecoveryRequest } from './requests.ts';

// Which folder holds the configuration, and whether it is the user's alone. What was judged once is only judged again
// when an open handle shows that something changed. Never run on Windows yet.
interface Evidence {
  readonly isCommitted: boolean;
  /**
   * When committed, the marker must come last: isUnchanged reads its content from the last
   * descriptor.
   */
  readonly entries: readonly PinnedEntry[];
}

const evidence = new Map<string, Evidence>();

/**
 * Sets wrong marker content apart from other failures, as it alone may lead to recovery. A folder
 * in the marker's place has the same message but stays a plain Error.
 */
class InvalidMarkerError extends Error {}

/** Whether the marker is there and valid. */
export function verifyWindowsConfigurationBoundary(tools: WindowsTools, home: string, boundaryOnly: boolean): boolean {
  const directory = join(home, QOR_HOME_CONFIGURATION_DIRECTORY);
  const [root, folder] = tools.readDacls([home, directory]);
  if (!root || !isFreeOfLinks(root) || !isWindowsHomeRootSafe(root)) {
    throw new Error('Configuration home protection is unverified');
  }
  // Only a definite false means absent. An unknown state, null, goes on and is refused by
  // isFreeOfLinks.
  if (folder?.exists === false) return false;
  if (!folder || !isFreeOfLinks(folder) || !folder.directory || !isProtectedOwnerOnly(folder)) {
    throw new Error('Configuration boundary protection is unverified');
  }
  // The boundary has passed, but false is still the answer, as the marker was not looked at.
  if (boundaryOnly) return false;
  const [marker] = tools.readDacls([join(directory, QOR_HOME_CONFIGURATION_MARKER)], { content: true });
  if (!marker || !isFreeOfLinks(marker)) throw new Error(MARKER_IS_NO_FILE);
  if (!marker.exists) return false;
  if (marker.directory) throw new Error(MARKER_IS_INVALID);
  // Content that was not delivered stays undefined and so counts as invalid.
  const text = marker.contentHex === undefined ? undefined : Buffer.from(marker.contentHex, 'hex').toString('utf8');
  if (text !== QOR_HOME_CONFIGURATION_MARKER_CONTENT) throw new InvalidMarkerError(MARKER_IS_INVALID);
  return true;
}

export function verifyWindowsConfiguration(tools: WindowsTools, home: string, check: ConfigurationCheck): boolean {
  try {
    return verifyWindowsConfigurationBoundary(tools, home, check === 'boundary');
  } catch (error) {
    // A check of false or 'boundary' never starts recovery, and neither does a link or a failed
    // protection check.
    if (check !== true || !(error instanceof InvalidMarkerError)) throw error;
  }
  const answer: unknown = JSON.parse(tools.runPowerShell(commitRecoveryRequest(home)));
  if (isRecord(answer) && typeof answer.reason === 'string') throw new Error(answer.reason);
  if (!isRecord(answer) || typeof answer.committed !== 'boolean') {
    throw new Error('Invalid boundary verification result');
  }
  return answer.committed;
}

/** Answers the configuration folder, or the home itself as long as it has none. */
export function verifyWindowsConfigurationDirectory(tools: WindowsTools, home: string, directory: string): string {
  const known = evidence.get(home);
  if (known && isUnchanged(known)) return known.isCommitted ? directory : home;
  if (known) {
    // Both memories go, because the identity covers only folder and marker: a change to the home
    // would not show in it, and the access lists would not be read again.
    evidence.delete(home);
    verifiedIdentities.delete(home);
  }
  const isCommitted = committedHomes.has(home);
  // pin takes the facts apart in this order: folder, marker, home.
  const paths = [directory, join(directory, QOR_HOME_CONFIGURATION_MARKER), home] as const;
  const found = pin(tools, paths);
  const { folder, marker, root } = found;
  if (!isFreeOfLinks(folder)) throw new Error(DIRECTORY_IS_A_LINK);
  if (!folder.exists) {
    if (isCommitted) throw new Error('Committed configuration directory is missing');
    verifiedIdentities.delete(home);
    // Creating the folder later changes the home's change time, which ends this evidence.
    if (hasUsableChangeTime(root)) remember(home, false, [entryOf(home, root)]);
    return home;
  }
  if (!folder.directory) throw new Error(DIRECTORY_IS_A_LINK);
  if (!isFreeOfLinks(marker) || (marker.exists && marker.directory)) throw new Error(MARKER_IS_NO_FILE);

  // The folder counts by its object alone, the marker also by its change time. Other files may
  // thus come and go in the folder without a new judgement.
  const identity = `${windowsObjectKey(folder)}|${marker.exists ? stateOf(marker) : 'missing'}`;
  const isStable = marker.exists === true && hasUsableChangeTime(marker);
  if (!isStable || verifiedIdentities.get(home) !== identity) {
    const isValid = verifyWindowsConfigurationBoundary(tools, home, false);
    // The marker must be valid exactly when the first pinning saw it, and folder and marker must
    // still be the same objects after the access lists were read.
    if (isValid !== marker.exists || !isSameConfiguration(found, pin(tools, paths))) {
      throw new Error('Configuration directory changed during verification');
    }
    if (isStable) verifiedIdentities.set(home, identity);
    else verifiedIdentities.delete(home);
  }
  if (!marker.exists) {
    if (isCommitted) throw new Error('Configuration commit marker is missing');
    // A marker written later changes the folder's change time, so the uncommitted answer does not
    // outlive it.
    if (hasUsableChangeTime(folder)) remember(home, false, [entryOf(home, root), entryOf(directory, folder)]);
    return home;
  }
  committedHomes.add(home);
  // The folder's change time is not required, since writing other configuration files moves it.
  if (isStable) remember(home, true, [entryOf(directory, folder, false), entryOf(paths[1], marker)]);
  return directory;
}

function isUnchanged({ isCommitted, entries }: Evidence): boolean {
  const { handles } = openPinnedWindowsHandles(entries);
  if (!handles) return false;
  try {
    const marker = handles.descriptors.at(-1)!;
    const isValid = !isCommitted || readFileSync(marker, 'utf8') === QOR_HOME_CONFIGURATION_MARKER_CONTENT;
    // Compared after the read, so a change made during the read is caught too.
    return isValid && handles.matches();
  } finally {
    handles.close();
  }
}

interface Pinned {
  readonly folder: WindowsPathFacts;
  readonly marker: WindowsPathFacts;
  readonly root: WindowsPathFacts;
}

function pin(tools: WindowsTools, paths: readonly string[]): Pinned {
  const [folder, marker, root] = tools.pinPaths(paths);
  if (!folder || !marker || !root) throw new Error('Configuration directory identity is unverified');
  return { folder, marker, root };
}

const stateOf = (facts: WindowsPathFacts): string => `${windowsObjectKey(facts)}:${facts.changeTime}`;

function isSameConfiguration(before: Pinned, now: Pinned): boolean {
  if (![now.folder, now.marker].every(isFreeOfLinks) || !now.folder.exists) return false;
  if (windowsObjectKey(now.folder) !== windowsObjectKey(before.folder)) return false;
  // If the marker is missing on one side, it must be missing on both; there is no state to compare
  // then.
  if (!before.marker.exists || !now.marker.exists) return before.marker.exists === now.marker.exists;
  return stateOf(now.marker) === stateOf(before.marker);
}

const entryOf = (path: string, facts: WindowsPathFacts, changeTimeRequired = true): PinnedEntry => ({
  path,
  facts,
  changeTimeRequired,
});

const remember = (home: string, isCommitted: boolean, entries: readonly PinnedEntry[]): void =>
  void evidence.set(home, { isCommitted, entries });
