import { closeSync, fstatSync, lstatSync, openSync, type BigIntStats } from 'node:fs';
import { sameFileIdentity } from '../../files/file-identity.ts';
import type { PinnedEntry, PinnedHandles } from '../windows-backend.ts';
import { hasUsableChangeTime, isSameChangeTime } from '../configuration/windows-configuration-boundary.ts';

// Asking the native tool about a path starts a program. A few open files prove as well that nothing has changed since.
// Never run on Windows yet.

export function matchesPinnedWindowsFacts(status: BigIntStats, { facts, changeTimeRequired }: PinnedEntry): boolean {
  const { volumeSerialNumber, fileIndex } = facts;
  return (
    facts.fileSystemName === 'NTFS' && // elsewhere numbers may be used again
    isNumber(volumeSerialNumber, status.dev) &&
    isNumber(fileIndex, status.ino) &&
    status.isDirectory() === (facts.directory === true) &&
    (!changeTimeRequired || (hasUsableChangeTime(facts) && isSameChangeTime(facts, status)))
  );
}

const isNumber = (text: string | undefined, value: bigint): boolean =>
  text !== undefined && value !== 0n && BigInt(text) === value;

export function openPinnedWindowsHandles(entries: readonly PinnedEntry[]): {
  readonly handles?: PinnedHandles;
  readonly fileOpened: boolean;
} {
  const descriptors: number[] = [];
  const close = () => {
    for (const descriptor of descriptors.splice(0)) closeSync(descriptor);
  };
  const matches = () => {
    try {
      return entries.every((entry, index) => isStillThere(entry, descriptors[index]!));
    } catch {
      return false;
    }
  };
  let fileOpened = false;
  try {
    for (const { path, facts } of entries) {
      descriptors.push(openSync(path, 'r'));
      if (!facts.directory) fileOpened = true;
    }
    if (matches()) return { handles: { descriptors, matches, close }, fileOpened };
  } catch {
    // One of them is gone, or no longer ours to read: the caller judges anew.
  }
  close();
  return { fileOpened };
}

function isStillThere(entry: PinnedEntry, descriptor: number): boolean {
  const status = fstatSync(descriptor, { bigint: true });
  if (!matchesPinnedWindowsFacts(status, entry)) return false;
  if (!entry.facts.directory) return true;
  const named = lstatSync(entry.path, { bigint: true });
  return named.isDirectory() && sameFileIdentity(named, status);
}
