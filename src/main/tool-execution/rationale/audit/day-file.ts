import { chmodSync, closeSync, ftruncateSync, fsyncSync, lstatSync, openSync } from 'node:fs';
import { OWNER_ONLY_FILE } from '../../../files/atomic-write.ts';
import { readExactly } from '../../../secrets/stable-read.ts';

/** By it a file is known to be the one that was verified, and untouched since. */
export interface RationaleAuditFileFingerprint {
  readonly dev: string;
  readonly ino: string;
  readonly size: number;
  readonly mtimeNs: string;
  readonly ctimeNs: string;
}

/** Null when there is no such file. */
export function fingerprintOf(path: string): RationaleAuditFileFingerprint | null {
  let status = statusOf(path);
  // Only when it differs: setting a mode changes the file's times, and the fingerprint with them.
  if (status && process.platform !== 'win32' && (Number(status.mode) & 0o777) !== OWNER_ONLY_FILE) {
    chmodSync(path, OWNER_ONLY_FILE);
    status = statusOf(path);
  }
  if (!status) return null;
  const { dev, ino, size, mtimeNs, ctimeNs } = status;
  return { dev: `${dev}`, ino: `${ino}`, size: Number(size), mtimeNs: `${mtimeNs}`, ctimeNs: `${ctimeNs}` };
}

function statusOf(path: string) {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (status && !status.isFile()) throw new Error('rationale audit path is not a regular file');
  return status;
}

export function readBetween(path: string, start: number, end: number): Buffer {
  const file = openSync(path, 'r');
  try {
    const bytes = readExactly(file, end - start, start);
    if (!bytes) throw new Error('rationale audit file became shorter while it was read');
    return bytes;
  } finally {
    closeSync(file);
  }
}

export function truncateDurably(path: string, length: number): void {
  const file = openSync(path, 'r+');
  try {
    ftruncateSync(file, length);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
