import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs';
import { OWNER_ONLY_FILE } from './atomic-write.ts';

/** For records that others act on: when this returns, the text is on the disk. */
export function appendDurablySync(path: string, text: string): void {
  const bytes = Buffer.from(text);
  const file = openSync(path, 'a', OWNER_ONLY_FILE);
  try {
    for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
