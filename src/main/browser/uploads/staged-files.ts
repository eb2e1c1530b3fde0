// Copies that only the program touches. Each is known by what the disk says of it, so that a file which somebody put in its
// place is neither handed out nor deleted.
import { constants, type BigIntStats } from 'node:fs';
import { type FileHandle, lstat, open, unlink } from 'node:fs/promises';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { BrowserActionError } from '../contracts.ts';

export interface StagedFile {
  readonly path: string;
  readonly dev: bigint;
  readonly ino: bigint;
  readonly size: bigint;
  readonly mtimeNs: bigint;
  readonly ctimeNs: bigint;
}
type FileFacts = Omit<StagedFile, 'path'>;

const READ_BYTES = 65_536;

/** Neither through a link nor waiting for the other end of a pipe. */
export const OPEN_SAFELY = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export const sameFile = (a: FileFacts, b: FileFacts): boolean =>
  sameFileIdentity(a, b) && a.size === b.size && a.mtimeNs === b.mtimeNs && a.ctimeNs === b.ctimeNs;

/** The whole file and nothing more: one that shrinks or grows meanwhile is refused. */
export async function readBoundedFile(
  file: FileHandle,
  size: number,
  check: () => void,
  refused: () => Error,
): Promise<Buffer> {
  const content = Buffer.alloc(size);
  for (let at = 0; at < size;) {
    const { bytesRead } = await file.read(content, at, Math.min(READ_BYTES, size - at), at);
    check();
    if (bytesRead === 0) throw refused();
    at += bytesRead;
  }
  const { bytesRead } = await file.read(Buffer.alloc(1), 0, 1, size);
  if (bytesRead > 0) throw refused();
  return content;
}

/** `note` hears of the file as soon as it is there, so that a failure leaves nothing behind. */
export async function writeStagedFile(
  path: string,
  content: Buffer,
  refused: () => Error,
  note: (file: StagedFile) => void,
): Promise<StagedFile> {
  await using file = await open(path, 'wx', 0o600);
  const created = { ...factsOf(await file.stat({ bigint: true })), path };
  const record: { -readonly [K in keyof StagedFile]: StagedFile[K] } = created;
  note(record);
  await file.writeFile(content);
  await file.chmod(0o400);
  const written = await file.stat({ bigint: true });
  if (!sameFileIdentity(written, created) || written.size !== BigInt(content.length) || written.nlink !== 1n)
    throw refused();
  return Object.assign(record, factsOf(written));
}

const factsOf = ({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): FileFacts => ({
  dev,
  ino,
  size,
  mtimeNs,
  ctimeNs,
});

const cleanupFailed = (message = 'upload staging cleanup could not be completed') =>
  new BrowserActionError('upload-cleanup-failed', message);

export async function removeOwnedFile(record: StagedFile): Promise<void> {
  const isOwned = (found: BigIntStats) => found.isFile() && found.nlink === 1n && sameFileIdentity(found, record);
  try {
    const found = await lstat(record.path, { bigint: true }).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return undefined;
      throw error;
    });
    if (!found) return;
    if (!isOwned(found)) throw cleanupFailed('upload staging was replaced; its replacement was preserved');
    {
      await using file = await open(record.path, OPEN_SAFELY);
      if (!isOwned(await file.stat({ bigint: true }))) throw cleanupFailed();
      await file.chmod(0o600);
    }
    if (!isOwned(await lstat(record.path, { bigint: true }))) throw cleanupFailed();
    await unlink(record.path);
  } catch (error) {
    throw error instanceof BrowserActionError ? error : cleanupFailed();
  }
}
