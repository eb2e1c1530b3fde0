/*
 * Sums the redaction counts found in the daily audit files of the last days. File names are
 * narrowed by day, a generator hands on the rows that carry such counts, and two maps collect them
 * by day and by kind. A missing folder gives zeros.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { utcDayKey } from '../../../shared/day-key.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { qorHome } from '../../home/qor-home.ts';
import { isMissing } from '../../home/pinned-folder.ts';
import { type AuditRow, rowsOf } from './read-rows.ts';

// How much personal data was kept from models. The rows hold numbers alone.

export interface DlpStats {
  /**
   * Summed from the totals of the rows, not from the kinds, so the two need not agree.
   */
  totalHits: number;
  byKind: Record<string, number>;
  byDay: Record<string, number>;
  /** The kinds that were met most often. */
  topPatterns: { kind: string; count: number }[];
}

const DAY_MS = 86_400_000;
const SHOWN_PATTERNS = 5;

/**
 * Whatever is not a finite number counts as 0, so one odd row can't turn a sum into NaN.
 */
const amount = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);

export async function getDlpStats(days = 7, folder: string = join(qorHome(), 'audit')): Promise<DlpStats> {
  // The cutoff day itself is included: 7 days asked for on 10 May read files from 3 May on.
  const cutoff = utcDayKey(Date.now() - days * DAY_MS);
  const byKind = new Map<string, number>();
  const byDay = new Map<string, number>();
  const add = (counts: Map<string, number>, key: string, count: number) =>
    counts.set(key, (counts.get(key) ?? 0) + count);

  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.jsonl'));
  for (const name of names.toSorted((a, b) => (a < b ? -1 : 1))) {
    // Other daily files keep a longer rest, such as 2026-05-03.permission-audit, which still
    // compares rightly by its date.
    const fileDay = name.replace('.jsonl', '');
    if (fileDay < cutoff) continue;
    for await (const { timestamp, dlp } of dlpRowsOf(join(folder, name))) {
      // The row's own date decides; the file's name serves only when there is no timestamp.
      add(byDay, typeof timestamp === 'string' ? timestamp.slice(0, 10) : fileDay, amount(dlp.totalRedactions));
      for (const [kind, count] of Object.entries(isRecord(dlp.byKind) ? dlp.byKind : {}))
        add(byKind, kind, amount(count));
    }
  }
  return {
    totalHits: [...byDay.values()].reduce((sum, count) => sum + count, 0),
    byKind: Object.fromEntries(byKind),
    byDay: Object.fromEntries(byDay),
    topPatterns: [...byKind]
      .map(([kind, count]) => ({ kind, count }))
      .toSorted((a, b) => b.count - a.count)
      .slice(0, SHOWN_PATTERNS),
  };
}

/**
 * When a file has vanished, its rows simply end here and the count goes on with the next file.
 */
async function* dlpRowsOf(path: string): AsyncGenerator<AuditRow & { dlp: Record<string, unknown> }> {
  try {
    for await (const row of rowsOf(path)) {
      if (row.type === 'dlp' && isRecord(row.dlp)) yield { ...row, dlp: row.dlp };
    }
  } catch (error) {
    if (!isMissing(error)) throw error; // it was archived since the folder was read
  }
}
