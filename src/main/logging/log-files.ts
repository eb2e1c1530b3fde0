import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { qorHome } from '../home/qor-home.ts';
import type { LogLevel } from './logger.ts';

// The log folder: one file per day in numbered pieces, "qor-2027-01-31.2.log", and what is removed from it.
export const logsDir = (): string => join(qorHome(), 'logs');

export interface LogFile {
  readonly name: string;
  readonly day: string;
  readonly sequence: number;
}

export interface PruneOptions {
  readonly maxFilesPerDay?: number;
  readonly maxTotalBytes?: number;
  // The full path of the piece that is being written.
  readonly keepFile?: string;
}

const MAX_FILES_PER_DAY = 20;
const MAX_TOTAL_BYTES = 500 * 1024 * 1024;
const DAY_MS = 24 * 60 * 60 * 1000;

export const logDay = (at: number = Date.now()): string => new Date(at).toISOString().slice(0, 10);

export const logFileName = (day: string, sequence: number): string => `qor-${day}.${sequence}.log`;

function parseLogFileName(name: string): LogFile | undefined {
  const [, day, sequence] = /^qor-(\d{4}-\d{2}-\d{2})\.(\d{1,6})\.log$/.exec(name) ?? [];
  return day && sequence ? { name, day, sequence: Number(sequence) } : undefined;
}

// Structured lines name their level; text that is none, such as the rest of a cut line, has no level.
export function logLineLevel(line: string): LogLevel | undefined {
  return /^\{"level":"(trace|debug|info|warn|error|fatal)"/.exec(line)?.[1] as LogLevel | undefined;
}

export function clampLogRetentionDays(value: unknown): number {
  return Number.isInteger(value) ? Math.min(365, Math.max(1, value as number)) : 7;
}

// Oldest first.
export function listLogFiles(folder: string): LogFile[] {
  return readdirSync(folder)
    .flatMap((name) => parseLogFileName(name) ?? [])
    .sort((a, b) => a.day.localeCompare(b.day) || a.sequence - b.sequence);
}

// Removes the days before the last `retentionDays`, today included.
export function pruneLogsByAge(folder: string, retentionDays: unknown, now: number = Date.now()): string[] {
  const oldestKept = logDay(now - (clampLogRetentionDays(retentionDays) - 1) * DAY_MS);
  return listLogFiles(folder).flatMap(({ name, day }) => (day < oldestKept && remove(folder, name) ? name : []));
}

// A day keeps its newest pieces, and all pieces together stay below a total size.
export function pruneLogDirectory(folder: string, options: PruneOptions = {}): string[] {
  const { maxFilesPerDay = MAX_FILES_PER_DAY, maxTotalBytes = MAX_TOTAL_BYTES, keepFile } = options;
  const removed: string[] = [];
  const tryToRemove = ({ name }: LogFile) => {
    const gone = join(folder, name) !== keepFile && remove(folder, name);
    if (gone) removed.push(name);
    return gone;
  };
  for (const pieces of Map.groupBy(listLogFiles(folder), ({ day }) => day).values()) {
    for (const file of pieces.slice(0, Math.max(0, pieces.length - maxFilesPerDay))) tryToRemove(file);
  }
  const sized = listLogFiles(folder).map((file) => ({ file, size: sizeOf(join(folder, file.name)) }));
  let total = sized.reduce((sum, { size }) => sum + size, 0);
  for (const { file, size } of sized) {
    if (total <= maxTotalBytes) break;
    if (tryToRemove(file)) total -= size;
  }
  return removed;
}

export function sizeOf(path: string): number {
  try {
    return statSync(path).size;
  } catch {
    return 0;
  }
}

function remove(folder: string, name: string): boolean {
  try {
    rmSync(join(folder, name));
    return true;
  } catch {
    return false;
  }
}
