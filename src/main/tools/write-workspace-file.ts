import { randomUUID } from 'node:crypto';
import { type FileHandle, open, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FileIdentity } from '../files/file-identity.ts';
import { retryTransient } from '../files/retry-transient.ts';

const NO_SIBLING = new Set(['EACCES', 'EPERM', 'EROFS', 'ENOSPC']);

/**
 * Replaces one of the user's files as a whole, or leaves it as it was. It keeps its mode; a new file gets the given one, or
 * what the system gives new files. Takes the real path, so that a link stays a link.
 */
export async function writeWorkspaceFile(
  realPath: string,
  content: string | Uint8Array,
  newFileMode?: number,
): Promise<FileIdentity> {
  const old = await stat(realPath, { bigint: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
  // Another name, or another owner, would lose the file if a new one took its place.
  const mustStay = old !== undefined && (old.nlink > 1n || (process.getuid && Number(old.uid) !== process.getuid()));
  return mustStay ? writeInPlace(realPath, content) : replace(realPath, content, old && Number(old.mode), newFileMode);
}

async function replace(
  path: string,
  content: string | Uint8Array,
  oldMode: number | undefined,
  newFileMode: number | undefined,
): Promise<FileIdentity> {
  const temporary = join(dirname(path), `.qor-write-${randomUUID()}`);
  let file: FileHandle;
  try {
    file = await open(temporary, 'wx');
  } catch (error) {
    if (oldMode !== undefined && NO_SIBLING.has((error as NodeJS.ErrnoException).code ?? ''))
      return writeInPlace(path, content);
    throw error;
  }
  try {
    const mode = oldMode ?? newFileMode;
    if (mode !== undefined) await file.chmod(mode & 0o7777);
    const identity = await fill(file, content);
    await file.close();
    await retryTransient(() => rename(temporary, path));
    return identity;
  } catch (error) {
    await file.close().catch(() => {});
    await rm(temporary, { force: true });
    throw error;
  }
}

async function writeInPlace(path: string, content: string | Uint8Array): Promise<FileIdentity> {
  await using file = await open(path, 'r+');
  await file.truncate(0);
  return await fill(file, content); // the file is closed behind this line
}

async function fill(file: FileHandle, content: string | Uint8Array): Promise<FileIdentity> {
  await file.writeFile(content);
  await file.sync();
  return identityOf(await file.stat({ bigint: true }));
}

const identityOf = ({ dev, ino }: FileIdentity): FileIdentity => ({ dev, ino });
