import { readFile, stat } from 'node:fs/promises';
import { OWNER_ONLY_FILE, writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { appendJsonlRecords } from '../files/jsonl.ts';
import { isMissing } from '../home/pinned-folder.ts';

/**
 * Appends records to a log that must not grow without end: when it would pass its cap, the newest half stays. It takes no
 * lock, so one file has one writer.
 */
export async function appendJsonlCapped(
  path: string,
  records: readonly object[],
  maxBytes: number,
): Promise<{ rotated: boolean }> {
  if (!Number.isSafeInteger(maxBytes) || maxBytes <= 0) {
    throw new Error(`appendJsonlCapped: maxBytes must be a positive integer, got ${maxBytes}`);
  }
  if (records.length === 0) return { rotated: false };
  const added = records.reduce<number>((sum, record) => sum + lineBytes(JSON.stringify(record)), 0);
  const size = await sizeOf(path);
  const rotated = size > 0 && size + added > maxBytes;
  if (rotated) await keepNewest(path, Math.max(0, Math.floor(maxBytes / 2) - added));
  await appendJsonlRecords(path, records);
  return { rotated };
}

const lineBytes = (line: string): number => Buffer.byteLength(line) + 1;

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (isMissing(error)) return 0;
    throw error;
  }
}

async function keepNewest(path: string, budget: number): Promise<void> {
  const lines = (await readFile(path, 'utf8')).split('\n').slice(0, -1); // the last piece is empty, or was never finished
  const kept: string[] = [];
  let left = budget;
  for (const line of lines.toReversed()) {
    if (line === '') continue;
    left -= lineBytes(line);
    if (left < 0) break;
    kept.unshift(line);
  }
  await writeUtf8FileAtomic(path, kept.map((line) => `${line}\n`).join(''), OWNER_ONLY_FILE);
}
