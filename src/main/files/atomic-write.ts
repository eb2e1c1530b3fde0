// A stored record is replaced whole: a reader, or the next start after a crash, finds the old text or the new one.
import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';

export const OWNER_ONLY_FILE = 0o600;
export const OWNER_ONLY_FOLDER = 0o700;

export interface AtomicWriteOperations {
  platform: string;
  open: typeof openSync;
  fsync: typeof fsyncSync;
  close: typeof closeSync;
  rename: typeof renameSync;
}

export const nodeOperations: AtomicWriteOperations = {
  platform: process.platform,
  open: openSync,
  fsync: fsyncSync,
  close: closeSync,
  rename: renameSync,
};

/** The new content is in place, but its name may not survive a power failure. */
export class UnsyncedCommitError extends CodedError {
  readonly committed = true;

  constructor(cause: unknown) {
    super('atomic-write-unsynced', 'atomic file rename committed but parent directory sync failed', { cause });
    this.name = 'UnsyncedCommitError';
  }
}

/** Callers that read the target back and find their bytes may count such a write as done. */
export function isCommittedWriteError(error: unknown): boolean {
  return error instanceof Error && 'committed' in error && error.committed === true;
}

/** Answers false when `shouldCommit` declined and the target stayed as it was. */
export function writeUtf8FileAtomicSync(
  path: string,
  text: string,
  mode?: number,
  operations?: AtomicWriteOperations,
): boolean;
export function writeUtf8FileAtomicSync(
  path: string,
  text: string,
  shouldCommit: (() => boolean) | undefined,
  mode?: number,
  operations?: AtomicWriteOperations,
): boolean;
export function writeUtf8FileAtomicSync(
  path: string,
  text: string,
  third?: number | (() => boolean),
  fourth?: number | AtomicWriteOperations,
  fifth?: AtomicWriteOperations,
): boolean {
  const shouldCommit = typeof third === 'function' ? third : () => true;
  const mode = [third, fourth].find((value) => typeof value === 'number') ?? OWNER_ONLY_FILE;
  const operations = fifth ?? (typeof fourth === 'object' ? fourth : nodeOperations);
  return replaceFileSync(path, text, shouldCommit, mode, operations);
}

function replaceFileSync(
  path: string,
  text: string,
  shouldCommit: () => boolean,
  mode: number,
  operations: AtomicWriteOperations,
): boolean {
  const folder = dirname(path);
  mkdirSync(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  const temporary = temporarySibling(path);
  const failures: unknown[] = [];
  let descriptor: number | undefined;
  let committed = false;
  try {
    descriptor = operations.open(temporary, 'wx', mode);
    writeFileSync(descriptor, text, 'utf8');
    operations.fsync(descriptor);
    const written = descriptor;
    descriptor = undefined; // a descriptor whose close failed must not be closed again: its number may be in use
    operations.close(written);
    if (shouldCommit()) {
      operations.rename(temporary, path);
      committed = true;
      syncParentDirectory(folder, operations);
    }
  } catch (error) {
    failures.push(error);
  }
  const failedBefore = failures.length > 0;
  if (descriptor !== undefined) attempt(failures, () => operations.close(descriptor));
  if (!committed) attempt(failures, () => rmSync(temporary, { force: true }));
  throwFirstOrAll(failures, failedBefore);
  return committed;
}

/** Windows keeps names without it, and cannot open a folder for it. */
export function syncParentDirectory(folder: string, operations: AtomicWriteOperations = nodeOperations): void {
  if (operations.platform === 'win32') return;
  const failures: unknown[] = [];
  let descriptor: number | undefined;
  attempt(failures, () => {
    descriptor = operations.open(folder, 'r');
    operations.fsync(descriptor);
  });
  if (descriptor !== undefined) attempt(failures, () => operations.close(descriptor!));
  if (failures.length === 0) return;
  throw new UnsyncedCommitError(
    failures.length > 1 ? new AggregateError(failures, 'parent directory sync and close both failed') : failures[0],
  );
}

export async function writeUtf8FileAtomic(path: string, text: string, mode: number = OWNER_ONLY_FILE): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  const temporary = temporarySibling(path);
  try {
    await using file = await open(temporary, 'wx', mode);
    await file.writeFile(text, 'utf8');
    await file.sync();
    await file.close();
    await rename(temporary, path);
  } catch (error) {
    const failures = [error];
    await rm(temporary, { force: true }).catch((removal: unknown) => failures.push(removal));
    throwFirstOrAll(failures, true);
  }
  await syncFolder(folder);
}

async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  try {
    await using handle = await open(folder, 'r');
    await handle.sync();
  } catch (error) {
    throw new UnsyncedCommitError(error);
  }
}

/** Hidden from listings, and never the same for two writers. */
function temporarySibling(path: string): string {
  return join(dirname(path), `.${basename(path)}.${process.pid}.${randomUUID()}.tmp`);
}

function attempt(failures: unknown[], step: () => void): void {
  try {
    step();
  } catch (error) {
    failures.push(error);
  }
}

function throwFirstOrAll(failures: unknown[], failedBeforeCleanup: boolean): void {
  if (failedBeforeCleanup && failures.length > 1) {
    throw new AggregateError(failures, 'atomic UTF-8 file write and cleanup both failed');
  }
  if (failures.length > 0) throw failures[0];
}
