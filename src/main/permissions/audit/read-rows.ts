/*
 * Streams rows out of a folder's day files to answer a search with one page and a total, or to
 * count rows by kind and day. Both turn day keys into a range of instants and draw on
 * `auditRowsWithin`, which narrows the files by name and then tests the time in each row. Rows are
 * read one by one, and a search holds no more than `offset + limit` of them.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { addDaysToDayKey, dayKeyOf, dayKeyRange, type InstantRange, utcDayKey } from '../../../shared/day-key.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { iterateJsonlLines } from '../../files/jsonl.ts';
import { isPermissionAuditEntry } from './hmac-chain.ts';
import { NewestRows } from './newest-rows.ts';

// What was written down, read back for people: rows of every kind, by the days of the user's calendar.

export interface AuditQuery {
  dateFrom?: string;
  dateTo?: string;
  type?: string;
  textSearch?: string;
  limit?: number;
  offset?: number;
}

export type AuditRow = Record<string, unknown>;

export interface AuditSearchResult {
  /** Newest first. */
  entries: AuditRow[];
  total: number;
}

export interface AuditStats {
  totalByType: Record<string, number>;
  totalByDay: Record<string, number>;
  /** How often the user decided, and how often everything was stopped. */
  sensitiveOps: number;
}

const SENSITIVE_KINDS = ['approval', 'kill_switch'];

export async function searchAuditRows(folder: string, query: AuditQuery): Promise<AuditSearchResult> {
  const { dateFrom, dateTo, type, textSearch, limit = 100, offset = 0 } = query;
  const range = dayKeyRange(dateFrom, dateTo);
  if (!range) throw new TypeError('audit search dateFrom/dateTo must be YYYY-MM-DD day keys');
  const wanted = textSearch?.toLowerCase();
  // The rows before the page must be held as well, since their rank is known only at the end:
  // offset 2 and limit 2 keep four rows, and `slice` drops the two newest.
  const newest = new NewestRows<AuditRow>(offset + limit);
  let total = 0;
  for await (const { row, instant } of auditRowsWithin(folder, range)) {
    if (type && row.type !== type) continue;
    // Searches the row's whole JSON text, so field names match as well as values.
    if (wanted && !JSON.stringify(row).toLowerCase().includes(wanted)) continue;
    total += 1;
    newest.offer(row, instant);
  }
  return { entries: newest.drain().slice(offset), total };
}

export async function auditStats(folder: string, days: number, now: number): Promise<AuditStats> {
  // The window begins `days` days before today, so 0 begins today. NaN and the infinities skip the
  // date arithmetic and end in the same error as a bad range.
  const range = Number.isFinite(days) ? dayKeyRange(addDaysToDayKey(dayKeyOf(now), -days)) : null;
  if (!range) throw new TypeError('audit stats window must start on a YYYY-MM-DD day key');
  const totalByType = new Map<string, number>();
  const totalByDay = new Map<string, number>();
  const count = (counts: Map<string, number>, key: string) => counts.set(key, (counts.get(key) ?? 0) + 1);
  for await (const { row, instant } of auditRowsWithin(folder, range)) {
    const kind = kindOf(row);
    if (kind === undefined) continue;
    count(totalByType, kind);
    count(totalByDay, dayKeyOf(instant));
  }
  return {
    totalByType: Object.fromEntries(totalByType),
    totalByDay: Object.fromEntries(totalByDay),
    sensitiveOps: SENSITIVE_KINDS.reduce((sum, kind) => sum + (totalByType.get(kind) ?? 0), 0),
  };
}

function kindOf(row: AuditRow): string | undefined {
  // A row's own type goes first; a decision without one is counted under its decision, such as
  // "deny". Other rows have no kind, and the statistics pass over them.
  if (typeof row.type === 'string' && row.type !== '') return row.type;
  return isPermissionAuditEntry(row) ? row.decision : undefined;
}

async function* auditRowsWithin(
  folder: string,
  { start = Number.NEGATIVE_INFINITY, end = Number.POSITIVE_INFINITY }: InstantRange,
): AsyncGenerator<{ row: AuditRow; instant: number }> {
  const isBounded = Number.isFinite(start) || Number.isFinite(end);
  for (const name of await filesBetween(folder, start, end)) {
    for await (const row of rowsOf(join(folder, name))) {
      const instant = instantOf(row);
      // A row without a readable time can't be placed in a range, so it shows only when neither
      // end is set, and then ranks as the oldest. `end` itself is outside the range.
      if (instant === undefined ? !isBounded : instant >= start && instant < end) {
        yield { row, instant: instant ?? Number.NEGATIVE_INFINITY };
      }
    }
  }
}

/** Files are dated by the UTC day. What was put aside because nobody could verify it is not shown as a record. */
async function filesBetween(folder: string, start: number, end: number): Promise<string[]> {
  // A local day can touch two UTC files: at UTC+2, 20 May runs from 22:00 UTC on the 19th to 22:00
  // UTC on the 20th, so both are read and the row times decide. As `end` is exclusive, `end - 1`
  // keeps a range that stops at UTC midnight from taking in the next file.
  const first = Number.isFinite(start) ? utcDayKey(start) : '';
  const last = Number.isFinite(end) ? utcDayKey(end - 1) : '\uffff';
  // A folder that can't be listed counts as empty, so a search before the first row finds nothing
  // instead of failing.
  const names = await readdir(folder).catch(() => []);
  return names
    .filter((name) => name.endsWith('.jsonl') && !name.includes('-unverified-'))
    .filter((name) => name.slice(0, 10) >= first && name.slice(0, 10) <= last)
    .toSorted((a, b) => (a < b ? -1 : 1));
}

export async function* rowsOf(path: string): AsyncGenerator<AuditRow> {
  for await (const line of iterateJsonlLines(path)) {
    const row = parseRow(line);
    if (row) yield row;
  }
}

function parseRow(line: string): AuditRow | undefined {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined; // a blank or torn line
  }
}

function instantOf({ timestamp, ts }: AuditRow): number | undefined {
  // The first of the two that is text decides; a `timestamp` that can't be parsed does not fall
  // back to `ts`.
  const text = [timestamp, ts].find((value) => typeof value === 'string');
  const instant = text === undefined ? Number.NaN : Date.parse(text);
  return Number.isNaN(instant) ? undefined : instant;
}
