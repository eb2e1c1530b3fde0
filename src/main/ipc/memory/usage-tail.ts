/*
 * Reads the end of the memory usage log and parses it line by line, so the cost stays bounded
 * however long the log grows. A missing log counts as no uses, while other read errors go to the
 * caller. Lines that do not parse are skipped and reported in one warning.
 */
import { open } from 'node:fs/promises';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isMissing } from '../../home/pinned-folder.ts';
import { createLogger } from '../../logging/logger.ts';
import { memoryUsagePath, type MemoryUsageRecord, parseUsageRecord } from '../../memory/usage-log.ts';

const log = createLogger('memory-panel');

const WINDOW_BYTES = 1024 * 1024;

export interface UsageTail {
  /** The oldest first. */
  entries: MemoryUsageRecord[];
  /**
   * Set when records may be missing, through the cut or through damage; limited is set for the cut
   * alone.
   */
  incomplete?: true;
  limited?: true;
}

/** The newest records of which notes were used, as many as fit into a window. */
export async function readUsageTail(home: string, windowBytes: number = WINDOW_BYTES): Promise<UsageTail> {
  const read = await readEnd(memoryUsagePath(home), windowBytes);
  if (!read) return { entries: [] };
  const { isCut } = read;
  // A cut can fall inside a record or even inside a character, so everything up to the first line
  // break is dropped. If there is none, indexOf gives -1 and the text is kept from 0.
  const text = isCut ? read.text.slice(read.text.indexOf('\n') + 1) : read.text;
  const entries: MemoryUsageRecord[] = [];
  const failures: unknown[] = [];
  for (const line of text.split('\n')) {
    if (line.trim() === '') continue;
    try {
      entries.push(parseUsageRecord(line));
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) {
    const reason = errorMessageOf(failures[0]);
    log.warn({ reason, damaged: failures.length }, 'Damaged memory usage records were omitted');
  }
  return {
    entries,
    ...((isCut || failures.length > 0) && { incomplete: true }),
    ...(isCut && { limited: true }),
  };
}

async function readEnd(path: string, windowBytes: number): Promise<{ text: string; isCut: boolean } | undefined> {
  try {
    await using file = await open(path, 'r');
    const { size } = await file.stat();
    const length = Math.min(size, windowBytes);
    // Starts so that the window ends at the end of the file: with 2,500,000 bytes and a window of
    // 1,048,576, reading begins at 1,451,424. A smaller file is read from 0.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return { text: buffer.toString('utf8', 0, bytesRead), isCut: length < size };
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}
