// A read, a change and a write of one file belong together. The lock is a separate entry beside the file, so the file
// itself may be replaced by a rename while it is held.
import { mkdir, open } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { KeyedQueue } from '../../shared/keyed-queue.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from './atomic-write.ts';

export interface FileLockOptions {
  /** A holder that was silent for this long may lose the lock to the next one. */
  stale?: number;
  /** The default outlasts `stale`: a host that was killed leaves its lock behind, and the next one must get it. */
  retries?: number;
}

/** The work was done, but somebody else may have held the lock in the meantime. */
export class FileLockReleaseError<T = unknown> extends Error {
  readonly result: T;
  readonly releaseError: unknown;

  constructor(result: T, releaseError: unknown) {
    super('file lock release failed after its callback succeeded', { cause: releaseError });
    this.name = 'FileLockReleaseError';
    this.result = result;
    this.releaseError = releaseError;
  }
}

// Waiters that retry in step starve one another: tasks of this process take turns here and one of them tries the lock.
const turns = new KeyedQueue();

/** Not re-entrant: a callback that asks for the lock of the same path waits for itself. */
export function withFileLock<T>(
  path: string,
  callback: () => T | Promise<T>,
  options: FileLockOptions = {},
): Promise<T> {
  const target = resolve(path);
  return turns.run(target, () => runLocked(target, callback, options));
}

async function runLocked<T>(
  target: string,
  callback: () => T | Promise<T>,
  { stale = 10_000, retries = 30 }: FileLockOptions,
): Promise<T> {
  await mkdir(dirname(target), { recursive: true, mode: OWNER_ONLY_FOLDER });
  const release = await acquire(target, stale, retries);
  let result: T;
  try {
    await (await open(target, 'a', OWNER_ONLY_FILE)).close();
    result = await callback();
  } catch (error) {
    await release().catch((releaseError: unknown) => {
      throw new AggregateError([error, releaseError], 'file lock callback and release both failed');
    });
    throw error;
  }
  try {
    await release();
  } catch (releaseError) {
    throw new FileLockReleaseError(result, releaseError);
  }
  return result;
}

async function acquire(target: string, stale: number, retries: number): Promise<() => Promise<void>> {
  const { lock } = await import('proper-lockfile');
  let compromise: Error | undefined;
  const options = {
    stale,
    realpath: false,
    onCompromised: (error: Error) => {
      compromise ??= error;
    },
  };
  let unlock: (() => Promise<void>) | undefined;
  for (let attempt = 0; !unlock; attempt++) {
    try {
      unlock = await lock(target, options);
    } catch (error) {
      // The library's own retries would also wait for a folder that nobody may write in.
      if ((error as NodeJS.ErrnoException).code !== 'ELOCKED' || attempt >= retries) throw error;
      await setTimeout(Math.min(50 * 2 ** attempt, 500));
    }
  }
  const held = unlock;
  return async () => {
    if (compromise) throw compromise; // the lock is no longer ours to remove
    await held();
  };
}

/** Rotation and pruning of the audit folder exclude each other and whoever needs to see the folder at rest. */
export function withAuditSnapshotLock<T>(folder: string, callback: () => T | Promise<T>): Promise<T> {
  return withFileLock(join(folder, '.audit-snapshot'), callback, { stale: 5 * 60_000, retries: 20 });
}
