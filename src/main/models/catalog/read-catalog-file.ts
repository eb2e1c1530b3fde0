import { constants } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import { sameFileIdentity } from '../../files/file-identity.ts';

const PIECE_BYTES = 65_536;
const OPEN_FLAGS =
  constants.O_RDONLY | (process.platform === 'win32' ? 0 : constants.O_NONBLOCK | constants.O_NOFOLLOW);

/** A catalogue may be a file that the user names: no link, no pipe, and no more of it than the cap. */
export async function readModelCatalogFile(path: string, maxBytes: number): Promise<string> {
  const tooLarge = () => new Error(`model catalog file exceeds the ${maxBytes}-byte cap`);
  const named = await lstat(path, { bigint: true });
  if (!named.isFile()) throw new Error('model catalog file is not a regular file');
  await using file = await open(path, OPEN_FLAGS);
  const opened = await file.stat({ bigint: true });
  if (!opened.isFile() || !sameFileIdentity(named, opened)) throw new Error('model catalog file changed while opening');
  if (opened.size > maxBytes) throw tooLarge();

  const pieces: Buffer[] = [];
  for (let total = 0; ;) {
    const wanted = Math.min(PIECE_BYTES, maxBytes + 1 - total);
    const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(wanted), 0, wanted);
    if (bytesRead === 0) return Buffer.concat(pieces).toString('utf8');
    total += bytesRead;
    if (total > maxBytes) throw tooLarge(); // it grew meanwhile
    pieces.push(buffer.subarray(0, bytesRead));
  }
}
