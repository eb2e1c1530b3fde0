/*
 * Stands in for the Windows backend by building path facts from lstat and a test's set of opened
 * paths, then registering itself as the process-wide backend. Facts are taken first. Pinning later
 * opens the same paths and compares the open descriptors with those facts. The returned record is
 * shared with the backend, so a test can open a path to others between two calls.
 */
import { closeSync, fstatSync, lstatSync, openSync } from 'node:fs';
import { dirname } from 'node:path';
import {
  setWindowsHomeBackend,
  type PinnedEntry,
  type WindowsHomeBackend,
  type WindowsPathFacts,
} from './windows-backend.ts';

// Plays Windows with this system's files: their identities and change times are real, access lists are what a test says.
export interface PlayedWindows {
  /** Each folder whose access list was read, in order. */
  readonly accessReads: string[];
  readonly openToOthers: Set<string>;
}

const hex = (value: bigint): string => `0x${value.toString(16).padStart(16, '0')}`;

/**
 * A missing path gets no ancestors and no access list, so the closed checks answer false for it.
 * Only the direct parent is listed as an ancestor.
 */
function factsOf(path: string, isOpen: boolean): WindowsPathFacts {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!status) return { exists: false, changeTime: null, dacl: null };
  return {
    exists: true,
    directory: status.isDirectory(),
    reparseTag: status.isSymbolicLink() ? 1 : 0,
    changeTime: hex(status.ctimeNs / 100n + 116_444_736_000_000_000n),
    volumeSerialNumber: hex(status.dev),
    fileIndex: hex(status.ino),
    ancestors: dirname(path) === path ? [] : [{ ...factsOf(dirname(path), false), ancestors: [] }],
    dacl: { owner: 'S-1-1', protected: !isOpen, nullDacl: false, aces: [] },
  };
}

export function playWindows(rest: Partial<WindowsHomeBackend>): PlayedWindows {
  const played: PlayedWindows = { accessReads: [], openToOthers: new Set() };
  // The set is looked up at each read, so changes to it count from the next read on.
  const readFacts = (paths: readonly string[]) => paths.map((path) => factsOf(path, played.openToOthers.has(path)));
  const isClosed = ({ dacl }: WindowsPathFacts) => dacl?.protected === true;
  const backend: Partial<WindowsHomeBackend> = {
    readFacts,
    readAccessFacts(paths) {
      played.accessReads.push(...paths);
      return readFacts(paths);
    },
    isFreeOfLinks: ({ reparseTag = 0 }) => reparseTag === 0,
    isSafeRoot: isClosed,
    isProtectedOwnerOnly: isClosed,
    objectKey: ({ volumeSerialNumber, fileIndex }) => `${volumeSerialNumber}:${fileIndex}`,
    openPinned(entries) {
      // Opening follows a link while lstat does not, so a link's own index will not match its
      // opened target.
      const descriptors = entries.map(({ path }) => openSync(path, 'r'));
      const close = () => descriptors.forEach((descriptor) => closeSync(descriptor));
      const matches = () => entries.every((entry, index) => isPinned(entry, descriptors[index]!));
      if (matches()) return { handles: { descriptors, matches, close }, fileOpened: true };
      // Nobody receives the descriptors after a mismatch, so they are closed here.
      close();
      return { fileOpened: true };
    },
    ...rest,
  };
  setWindowsHomeBackend(backend as WindowsHomeBackend);
  return played;
}

function isPinned({ facts, changeTimeRequired }: PinnedEntry, descriptor: number): boolean {
  const status = fstatSync(descriptor, { bigint: true });
  // Must stay the same formula as in factsOf, since the two texts are compared as they are.
  const changeTime = hex(status.ctimeNs / 100n + 116_444_736_000_000_000n);
  return hex(status.ino) === facts.fileIndex && (!changeTimeRequired || changeTime === facts.changeTime);
}
