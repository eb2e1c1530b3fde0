import { open } from 'node:fs/promises';
import { isRecord } from '../../shared/is-record.ts';
import { appendJsonlRecords, parseJsonlLines } from '../files/jsonl.ts';

export interface FileState {
  size: number;
  mtimeMs: number;
}

/** What was appended is on the disk when this answers; it tells the file's state, by which its writer knows it again. */
export async function appendJsonlRows(path: string, rows: readonly unknown[]): Promise<FileState> {
  await appendJsonlRecords(path, rows);
  await using file = await open(path, 'r+');
  await file.datasync();
  const { size, mtimeMs } = await file.stat();
  return { size, mtimeMs };
}

/** A line that is no record costs one row, never the conversation. */
export function parseJsonlRows<T extends object>(text: string, onMalformedLine: () => void): T[] {
  return parseJsonlLines(text).flatMap((line) => {
    const row = parseRecord(line);
    if (!row) onMalformedLine();
    return row ? [row as T] : [];
  });
}

function parseRecord(line: string): object | undefined {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export const toJsonlText = (rows: readonly unknown[]): string =>
  `${rows.map((row) => JSON.stringify(row)).join('\n')}\n`;
