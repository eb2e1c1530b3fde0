import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type LogFile, listLogFiles, logLineLevel } from '../../logging/log-files.ts';

const USUAL_LINES = 200;
const MAX_LINES = 5_000;
const LEVELS: readonly unknown[] = ['trace', 'debug', 'info', 'warn', 'error', 'fatal'];

/** The last lines of the log, or of one level of it, however far back they lie. */
export async function tailLog(folder: string, request: { lines?: unknown; level?: unknown }): Promise<string[]> {
  const wanted = Math.floor(typeof request.lines === 'number' ? request.lines : USUAL_LINES) || 0;
  const count = Math.min(MAX_LINES, Math.max(1, wanted));
  const level = LEVELS.includes(request.level) ? request.level : undefined;
  const pieces: string[][] = [];
  let collected = 0;
  for (const { name } of logFilesOf(folder).toReversed()) {
    const text = await readFile(join(folder, name), 'utf8').catch(() => '');
    const lines = text.split('\n').filter((line) => line !== '' && (!level || logLineLevel(line) === level));
    pieces.unshift(lines);
    collected += lines.length;
    if (collected >= count) break;
  }
  return pieces.flat().slice(-count);
}

/** Oldest first. A log that is not kept in files has none. */
export function logFilesOf(folder: string): LogFile[] {
  try {
    return listLogFiles(folder);
  } catch {
    return [];
  }
}
