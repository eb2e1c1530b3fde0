import { constants, type BigIntStats } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import { sha256Hex } from '../files/digest.ts';
import { sameFileIdentity } from '../files/file-identity.ts';
import { canonicalPathOf } from '../tool-execution/decision/canonical-path.ts';
import { CHECKPOINT_LIMITS } from './limits.ts';

// A file that is to be put back later has to be read as one whole state: nobody may have changed or swapped it meanwhile,
// and it must be the only name of its content.

/** Without links; the last names may not exist yet. */
export const canonicalCheckpointPath = (path: string): string => canonicalPathOf(path);

export interface CheckpointFile {
  /** Null when there is no file. */
  readonly bytes: Buffer | null;
  readonly mode: number;
}

const MISSING_FILE: CheckpointFile = Object.freeze({ bytes: null, mode: 0o600 });

export const checkpointContentHash = (bytes: Uint8Array | null): string | null =>
  bytes === null ? null : sha256Hex(bytes);

/** Throws for content that is no text. */
export function decodeCheckpointText(bytes: Uint8Array | null): string {
  if (bytes === null) return '';
  const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  if (text.includes('\0')) throw new Error('Code checkpoint content is not text');
  return text;
}

export const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException | undefined)?.code === 'ENOENT';

export const isLoneRegularFile = (status: BigIntStats): boolean => status.isFile() && status.nlink === 1n;

/** Never a link, and never a wait for whoever writes into a pipe. */
export const SAFE_READ = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export async function readCheckpointFile(path: string): Promise<CheckpointFile> {
  if (canonicalCheckpointPath(path) !== path) throw new Error('Code checkpoint path changed');
  let examined: BigIntStats;
  try {
    examined = await lstat(path, { bigint: true });
  } catch (error) {
    if (isMissing(error)) return MISSING_FILE;
    throw error;
  }
  if (!isLoneRegularFile(examined)) throw new Error('Code checkpoint requires an unlinked regular file');
  await using file = await open(path, SAFE_READ);
  const before = await file.stat({ bigint: true });
  if (!sameFileIdentity(before, examined)) throw new Error('Code checkpoint file identity changed');
  if (!isLoneRegularFile(before) || before.size > CHECKPOINT_LIMITS.maxFileBytes) {
    throw new Error('Code checkpoint requires a regular file within the size limit');
  }
  const bytes = await readUpTo(file, Math.min(Number(before.size), CHECKPOINT_LIMITS.maxFileBytes) + 1);
  const after = await file.stat({ bigint: true });
  const now = await lstat(path, { bigint: true });
  const isUnchanged =
    BigInt(bytes.length) === after.size &&
    after.size === before.size &&
    after.mtimeNs === before.mtimeNs &&
    after.ctimeNs === before.ctimeNs;
  if (!isUnchanged) throw new Error('Code checkpoint file changed during capture');
  if (!isLoneRegularFile(now) || !sameFileIdentity(now, before)) {
    throw new Error('Code checkpoint file identity changed');
  }
  return { bytes, mode: Number(after.mode) & 0o777 };
}

export async function readUpTo(file: import('node:fs/promises').FileHandle, maximum: number): Promise<Buffer> {
  const buffer = Buffer.allocUnsafe(maximum);
  let length = 0;
  while (length < maximum) {
    const { bytesRead } = await file.read(buffer, length, maximum - length, length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return buffer.subarray(0, length);
}
