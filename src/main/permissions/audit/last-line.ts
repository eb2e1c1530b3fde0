import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { parseJsonlLines } from '../../files/jsonl.ts';
import { DamagedAuditError } from './damaged-audit-error.ts';
import { GENESIS_MARKER, MAX_ROW_BYTES } from './hmac-chain.ts';

// The next row is bound to the last one, which is found from the end: the file of a busy day is long.
const BLOCK_BYTES = 64 * 1024;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/** The marker for "no row yet" when the file is empty or missing. */
export function readLastLine(path: string): string {
  let descriptor: number;
  try {
    descriptor = openSync(path, 'r');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return GENESIS_MARKER;
    throw error;
  }
  try {
    return readLastLineBefore(descriptor, fstatSync(descriptor).size);
  } finally {
    closeSync(descriptor);
  }
}

export function readLastLineBefore(descriptor: number, limit: number): string {
  const end = lastWhere(descriptor, limit, (byte) => byte !== LINE_FEED && byte !== CARRIAGE_RETURN);
  if (end === 0) return GENESIS_MARKER;
  const start = lastWhere(descriptor, end, (byte) => byte === LINE_FEED, MAX_ROW_BYTES + 1);
  if (end - start > MAX_ROW_BYTES) throw new DamagedAuditError('permission audit line exceeds the maximum size');
  return readBytes(descriptor, start, end - start).toString('utf8');
}

/** The last lines that hold anything, oldest first. */
export function readLastLines(path: string, count: number): string[] {
  if (count <= 0) return [];
  const descriptor = openSync(path, 'r');
  try {
    const { size } = fstatSync(descriptor);
    const blocks: Buffer[] = [];
    let lineFeeds = 0;
    for (let end = size; end > 0 && lineFeeds <= count; end -= blocks[0]!.length) {
      const length = Math.min(BLOCK_BYTES, end);
      const block = readBytes(descriptor, end - length, length);
      lineFeeds += block.reduce((sum, byte) => sum + Number(byte === LINE_FEED), 0);
      blocks.unshift(block);
    }
    return parseJsonlLines(Buffer.concat(blocks).toString('utf8')).slice(-count);
  } finally {
    closeSync(descriptor);
  }
}

/** Where the last complete line ends, its line feed included. */
export const lastLineBoundary = (descriptor: number, size: number): number =>
  lastWhere(descriptor, size, (byte) => byte === LINE_FEED);

/** The offset behind the last byte before `limit` that is one of those asked for, or 0. */
function lastWhere(
  descriptor: number,
  limit: number,
  isWanted: (byte: number) => boolean,
  mostBytes = Number.POSITIVE_INFINITY,
): number {
  for (let end = limit; end > 0 && limit - end <= mostBytes;) {
    const start = Math.max(0, end - BLOCK_BYTES);
    const at = readBytes(descriptor, start, end - start).findLastIndex(isWanted);
    if (at !== -1) return start + at + 1;
    end = start;
  }
  return 0;
}

function readBytes(descriptor: number, start: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  for (let at = 0; at < length;) {
    const count = readSync(descriptor, bytes, at, length - at, start + at);
    if (count === 0) throw new Error('permission audit file ended unexpectedly');
    at += count;
  }
  return bytes;
}
