import { chmodSync, closeSync, existsSync, mkdirSync, openSync } from 'node:fs';
import { dirname } from 'node:path';
import { lockSync } from 'proper-lockfile';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER, syncParentDirectory } from '../../../files/atomic-write.ts';

// Two hosts may write one day's file. The work in between never yields, so neither does the wait for it: its pauses grow,
// to cost little beside a busy neighbour and still outlast the lock that a killed one left behind.
const STALE_MS = 3000;
const PAUSE_MS = 80;

export const MAX_LOCK_RETRIES = 10;

export const isLockBusy = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'ELOCKED';

export function withAuditDayLock<T>(path: string, retries: number, work: () => T): T {
  const target = `${path}.lock-target`;
  mkdirSync(dirname(target), { recursive: true, mode: OWNER_ONLY_FOLDER });
  if (!existsSync(target)) {
    closeSync(openSync(target, 'a', OWNER_ONLY_FILE));
    syncParentDirectory(dirname(target));
  }
  const release = acquire(target, retries);
  let result: T;
  try {
    if (process.platform !== 'win32') chmodSync(`${target}.lock`, OWNER_ONLY_FOLDER);
    result = work();
  } catch (error) {
    try {
      release();
    } catch (releaseError) {
      throw new AggregateError([error, releaseError], 'rationale audit operation and lock release both failed');
    }
    throw error;
  }
  release();
  return result;
}

function acquire(target: string, retries: number): () => void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return lockSync(target, { realpath: false, stale: STALE_MS, update: STALE_MS / 3 });
    } catch (error) {
      if (!isLockBusy(error) || attempt > retries) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS * attempt);
  }
}
