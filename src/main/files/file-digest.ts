/*
 * Streams a file once and takes its hash, size and line count from the same bytes, so the three
 * describe one reading.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';

export interface FileDigest {
  sha256: string;
  lineCount: number;
  size: number;
}

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/** Says whether a file is still the one that was read, without ever holding it whole. */
export async function fileDigest(path: string): Promise<FileDigest> {
  const hash = createHash('sha256');
  let size = 0;
  let breaks = 0;
  let last: number | undefined;
  for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>) {
    hash.update(chunk);
    size += chunk.length;
    for (const byte of chunk) {
      // In CR LF the CR counts and the LF is skipped. `last` outlives the chunk, so a pair split
      // between two chunks still counts once.
      if (byte === CARRIAGE_RETURN || (byte === LINE_FEED && last !== CARRIAGE_RETURN)) breaks += 1;
      last = byte;
    }
  }
  const endsOpen = last !== undefined && last !== LINE_FEED && last !== CARRIAGE_RETURN;
  return { sha256: hash.digest('hex'), lineCount: breaks + (endsOpen ? 1 : 0), size };
}
