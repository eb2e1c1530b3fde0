/*
 * Works on the sorted names of one folder, which begin with the day and so stand in order of time.
 * Recent decisions are taken from the ends of the open files, going back day by day until there
 * are enough. Verification instead reads each kept file whole, unpacks it if needed, checks its
 * chain and its seal, and then looks for recent days that have a seal but no file. Lines that are
 * no decision are skipped in the first case and reported as broken in the second.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { addDaysToDayKey, utcDayKey } from '../../../shared/day-key.ts';
import { parseJsonlLines } from '../../files/jsonl.ts';
import {
  type ChainVerdict,
  isPermissionAuditEntry,
  matchesDailySeal,
  MAX_SEAL_BYTES,
  type PermissionAuditEntry,
  permissionAuditDayOf,
  permissionAuditFileName,
  type SealStore,
  sealKeyName,
  verifyChain,
} from './hmac-chain.ts';
import { readLastLines } from './last-line.ts';
import { AUDIT_RESTARTED } from './restart-day.ts';
import { archivedFileName, AUDIT_ROTATION_AGE_DAYS, isAuditArchive } from './rotation.ts';

// The permission audit for people: its newest decisions, and whether the days that are kept still prove themselves. It
// only reads, and without waiting in between, so that it never meets a row whose seal is still to come.

export interface AuditDayVerification {
  /**
   * The name as it stands in the folder, packed or not; for a day that is gone, the name its open
   * file would have.
   */
  readonly file: string;
  readonly totalLines: number;
  readonly result: ChainVerdict;
  /** Null when there was no seal to compare with. */
  readonly sealMatch: boolean | null;
  /** Rows of this day did not prove themselves and were put aside. */
  readonly restarted?: true;
}

export interface AuditVerification {
  readonly totalFiles: number;
  readonly totalEntries: number;
  /**
   * False for a broken chain, a seal that does not match, or a day that was restarted. A day
   * without a seal does not make it false.
   */
  readonly intact: boolean;
  readonly perDay: AuditDayVerification[];
  /**
   * Names the earliest day whose chain failed. It stays absent when only a seal or a restart made
   * the whole not intact.
   */
  readonly firstBrokenFile?: string;
}

const SUFFIX = '.permission-audit.jsonl';

/** Newest first. */
export function readRecentAuditEntries(folder: string, count: number): PermissionAuditEntry[] {
  const entries: PermissionAuditEntry[] = [];
  for (const name of auditNames(folder).toReversed()) {
    // Only as many lines are read as are still wanted. If 3 are asked for and the newest file
    // yields 1 decision, the file before it is asked for 2.
    const lines = readLastLines(join(folder, name), count - entries.length);
    entries.push(...lines.toReversed().flatMap(entryOf));
    if (entries.length >= count) break;
  }
  return entries;
}

export function summarizeAuditDir(folder: string): { files: number; bytes: number } {
  const names = auditNames(folder);
  return { files: names.length, bytes: names.reduce((sum, name) => sum + sizeOf(join(folder, name)), 0) };
}

export function verifyAllAuditFiles(
  folder: string,
  secret: string,
  seals: Pick<SealStore, 'read'> | null,
  now: number = Date.now(),
): AuditVerification {
  const sealOf = (day: string | undefined) =>
    day === undefined ? null : (seals?.read(sealKeyName(day), MAX_SEAL_BYTES) ?? null);
  // A packed name is turned back into its open form before the test, so both forms of a day are
  // kept.
  const kept = namesIn(folder).filter((name) => isOfAudit(isAuditArchive(name) ? archivedFileName(name) : name));
  const perDay = kept.map((file) => verifyFile(folder, file, secret, sealOf));

  // A day that is gone whole can't speak for itself, but its seal is kept elsewhere.
  const days = new Set(kept.map((name) => permissionAuditDayOf(archivedFileName(name))));
  const today = utcDayKey(now);
  // Today has age 0, and days as old as the limit or older are not looked for. A day without a
  // seal is passed over, as nothing shows that it had rows.
  for (let age = 0; age < AUDIT_ROTATION_AGE_DAYS; age += 1) {
    const day = addDaysToDayKey(today, -age);
    if (days.has(day) || sealOf(day) === null) continue;
    const result = { ok: false, firstBrokenLineIndex: 0 } as const;
    perDay.push({ file: permissionAuditFileName(day), totalLines: 0, result, sealMatch: false });
  }
  // Missing days were added at the end; sorting first makes the search below find the earliest
  // broken day.
  perDay.sort((a, b) => (a.file < b.file ? -1 : 1));

  const firstBroken = perDay.find(({ result }) => !result.ok);
  return {
    totalFiles: kept.length,
    totalEntries: perDay.reduce((sum, { totalLines }) => sum + totalLines, 0),
    intact: perDay.every(({ result, sealMatch, restarted }) => result.ok && sealMatch !== false && !restarted),
    perDay,
    ...(firstBroken && { firstBrokenFile: firstBroken.file }),
  };
}

function verifyFile(
  folder: string,
  file: string,
  secret: string,
  sealOf: (day: string | undefined) => string | null,
): AuditDayVerification {
  const bytes = readFileSync(join(folder, file));
  const lines = parseJsonlLines((isAuditArchive(file) ? gunzipSync(bytes) : bytes).toString('utf8'));
  const seal = sealOf(permissionAuditDayOf(archivedFileName(file)));
  // The chain can't tell that its end was cut off, since the rows left still fit together; the
  // seal over the last row can. A sealed day with no rows at all is a mismatch.
  const last = lines.at(-1);
  const isRestarted = lines.some((line) => entryOf(line)[0]?.decision === AUDIT_RESTARTED);
  return {
    file,
    totalLines: lines.length,
    result: verifyChain(secret, lines),
    sealMatch: seal === null ? null : last !== undefined && matchesDailySeal(secret, last, seal),
    ...(isRestarted && { restarted: true }),
  };
}

const isOfAudit = (name: string): boolean => name.endsWith(SUFFIX);

const auditNames = (folder: string): string[] => namesIn(folder).filter(isOfAudit);

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).toSorted();
  } catch (error) {
    // Only a missing folder counts as empty. Other errors go on to the caller, or an unreadable
    // folder would look like an audit with nothing wrong.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

function sizeOf(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
}

/**
 * A list of one or none, so that flatMap drops the lines that are no decision.
 */
function entryOf(line: string): PermissionAuditEntry[] {
  try {
    const value: unknown = JSON.parse(line);
    return isPermissionAuditEntry(value) ? [value] : [];
  } catch {
    return [];
  }
}
