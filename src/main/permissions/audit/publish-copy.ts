/*
 * Copies the first `length` bytes of an open file to a temporary name, syncs them, and only then
 * links the finished copy to its target name. The temporary name is removed whether or not that
 * worked.
 */
import { randomUUID } from 'node:crypto';
import { closeSync, constants, fsyncSync, linkSync, openSync, readSync, rmSync, writeSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { OWNER_ONLY_FILE, syncParentDirectory } from '../../files/atomic-write.ts';

const BLOCK_BYTES = 64 * 1024;

/** Before anything is cut from an audit file, a whole copy of it stands beside it under its own name, never half of one. */
export function publishCopy(source: number, length: number, target: string): void {
  // The temporary file sits in the target's own folder because a hard link can't cross file
  // systems.
  const folder = dirname(target);
  const temporary = join(folder, `.${basename(target)}.${randomUUID()}.tmp`);
  try {
    const copy = openSync(temporary, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, OWNER_ONLY_FILE);
    try {
      copyBytes(source, copy, length);
      fsyncSync(copy);
    } finally {
      closeSync(copy);
    }
    try {
      // A link fails when the target exists, where a rename would silently replace an earlier
      // archive.
      linkSync(temporary, target);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      throw new Error('permission audit archive already exists', { cause: error });
    }
  } finally {
    rmSync(temporary, { force: true });
  }
  syncParentDirectory(folder);
}

function copyBytes(source: number, target: number, length: number): void {
  const block = Buffer.alloc(Math.min(BLOCK_BYTES, length));
  for (let offset = 0; offset < length;) {
    const count = readSync(source, block, 0, Math.min(block.length, length - offset), offset);
    if (count === 0) throw new Error('permission audit archive source ended unexpectedly');
    // A write may take fewer bytes than it was given, so the rest of the block is offered again.
    for (let written = 0; written < count;) written += writeSync(target, block, written, count - written);
    offset += count;
  }
}
