import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, linkSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { OWNER_ONLY_FILE } from '../files/atomic-write.ts';

/** Makes a new file that is never seen half written. One that is already there stays, and is reported as `EEXIST`. */
export function createWholeFileSync(path: string, bytes: Uint8Array): void {
  const temporary = join(dirname(path), `.${basename(path)}.${randomUUID()}.tmp`);
  const descriptor = openSync(temporary, 'wx', OWNER_ONLY_FILE);
  try {
    try {
      writeFileSync(descriptor, bytes);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    linkSync(temporary, path); // unlike a rename it replaces nothing
  } finally {
    rmSync(temporary, { force: true });
  }
}
