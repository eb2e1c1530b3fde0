/*
 * Reads and writes the files in the checkpoint folder: JSON text through one guarded reader and
 * one atomic writer, with images on top as base64 strings. Storing an image gives back its random
 * name and the hash of its bytes, and loading compares the content with that hash again. A file
 * that is present but not acceptable raises `CheckpointStorageError`, which callers can tell from
 * a missing file. `verified` lives as long as the process and spares a second full read of an
 * unchanged image.
 */
import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { lstat, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isCommittedWriteError, OWNER_ONLY_FILE, writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { retryTransient } from '../files/retry-transient.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';
import { checkpointContentHash, isLoneRegularFile, readUpTo, SAFE_READ } from './checkpoint-file.ts';
import { type CodeCheckpointChange, estimateImageBytes } from './ledger-format.ts';
import { CHECKPOINT_LIMITS } from './limits.ts';

// The files behind the ledger hold copies of the user's code. They are written for the user alone, and only such files
// are believed when they are read back.
const log = createLogger('code-checkpoints');

export const checkpointFolder = (): string => join(qorHome(), 'code-checkpoints');
export const LEDGER_NAME = 'ledger.json';

/** The file is there and is not one that this host wrote. */
export class CheckpointStorageError extends Error {}

function isOwnStorageFile(status: BigIntStats): boolean {
  if (!isLoneRegularFile(status)) return false;
  if (process.platform === 'win32') return true;
  // The mask drops the file type bits, so that only the permissions are compared. Windows has no
  // such owner and mode to ask for and was answered above.
  return Number(status.uid) === process.getuid?.() && (Number(status.mode) & 0o777) === OWNER_ONLY_FILE;
}

export async function readCheckpointStorageText(path: string, maxBytes: number): Promise<string> {
  const refuse = (reason: string) => new CheckpointStorageError(`Code checkpoint storage ${reason}`);
  await using file = await open(path, SAFE_READ).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ELOOP' ? refuse('is a link') : error;
  });
  // Taken from the open handle, so that the checks and the read speak of the same file even if the
  // path is replaced.
  const status = await file.stat({ bigint: true });
  if (!isOwnStorageFile(status)) throw refuse('is not private');
  if (status.size > maxBytes) throw refuse('is too large');
  // One byte more than expected shows growth. For a size of 100 it asks for 101: getting 101 or 99
  // bytes both fail the comparison below.
  const bytes = await readUpTo(file, Number(status.size) + 1);
  if (BigInt(bytes.length) !== status.size) throw refuse('changed while it was read');
  return bytes.toString('utf8');
}

export async function readCheckpointStorageJson(path: string, maxBytes: number): Promise<unknown> {
  // Only the read is tried again. Text that does not parse fails at once.
  return JSON.parse(await retryTransient(() => readCheckpointStorageText(path, maxBytes)));
}

export async function writeCheckpointStorage(path: string, value: unknown): Promise<void> {
  try {
    await writeUtf8FileAtomic(path, JSON.stringify(value));
  } catch (error) {
    // An error that is marked as committed came after the new content was in place, so the write
    // counts as done.
    if (!isCommittedWriteError(error)) throw error;
  }
}

export type StoredImage = Pick<CodeCheckpointChange, 'before' | 'beforeHash' | 'storageBytes'>;

export async function storeCheckpointImage(dir: string, bytes: Buffer | null): Promise<StoredImage> {
  if (bytes === null) return { before: null, beforeHash: null, storageBytes: 0 };
  const before = `image-${randomUUID()}.json`;
  const text = bytes.toString('base64');
  try {
    await writeCheckpointStorage(join(dir, before), text);
  } catch (error) {
    // The caller never learns this name, so nobody else could clean up what a failed write left.
    await removeCheckpointImage(dir, before);
    throw error;
  }
  return { before, beforeHash: checkpointContentHash(bytes), storageBytes: text.length + 3 };
}

export async function removeCheckpointImage(dir: string, name: string): Promise<void> {
  // Never rejects: it runs where another error is about to be thrown, and that one must reach the
  // caller.
  await rm(join(dir, name), { force: true }).catch((error: unknown) =>
    log.warn('checkpoint image cleanup failed: %s', errorMessageOf(error)),
  );
}

type Imaged = Pick<CodeCheckpointChange, 'before' | 'beforeHash'>;

/** What the file held before the change. A damaged image is an error, never other content. */
export async function loadCheckpointImage(dir: string, { before, beforeHash }: Imaged): Promise<Buffer | null> {
  if (before === null) return null;
  const text = await readCheckpointStorageJson(join(dir, before), estimateImageBytes(CHECKPOINT_LIMITS.maxFileBytes));
  // Decoding base64 skips characters that do not belong and does not throw, so damage inside the
  // string is caught by the hash alone.
  const bytes = typeof text === 'string' ? Buffer.from(text, 'base64') : null;
  if (bytes === null || checkpointContentHash(bytes) !== beforeHash) {
    throw new CheckpointStorageError('Code checkpoint image is damaged');
  }
  return bytes;
}

const verified = new Map<string, string>();
/**
 * At this size the whole map is emptied. That costs only another read of each image.
 */
const MAX_VERIFIED = 10_000;

/** Reads an image once. After that its size and times tell whether it is still the one that was read. */
export async function verifyCheckpointImage(dir: string, change: Imaged): Promise<void> {
  if (change.before === null) return;
  const path = join(dir, change.before);
  const stamp = async () => {
    const { size, mtimeNs, ctimeNs, ino } = await lstat(path, { bigint: true });
    // A file put in place by a rename normally has another inode, and one written in place has
    // other times.
    return `${ino}:${size}:${mtimeNs}:${ctimeNs}`;
  };
  const before = await stamp();
  if (verified.get(path) === before) return;
  await loadCheckpointImage(dir, change);
  // The stamp from before the read is kept only if it still holds after it; otherwise it could
  // vouch for content that was never checked.
  if ((await stamp()) !== before) throw new CheckpointStorageError('Code checkpoint image changed while it was read');
  if (verified.size >= MAX_VERIFIED) verified.clear();
  verified.set(path, before);
}
