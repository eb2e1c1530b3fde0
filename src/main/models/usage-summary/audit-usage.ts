/*
 * Answers a usage question by reading the audit files of the days concerned and summing up the
 * rows that fit. A range is checked and turned into a file filter and a row filter, which go with
 * the folder to the cached computation. There, a listing of names, sizes and times stands for the
 * state of the files: it is part of the cache key and is compared again after reading, so that a
 * summary is not kept for files that changed meanwhile.
 */
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { addDaysToDayKey, dayKeyOf, dayKeyRange } from '../../../shared/day-key.ts';
import { pricingOverridesSignature, type PricingOverride } from '../../../shared/models/pricing-overrides.ts';
import type { UsageSummary } from '../../../shared/models/usage-summary.ts';
import { withAuditSnapshotLock } from '../../files/file-lock.ts';
import { iterateJsonlLines } from '../../files/jsonl.ts';
import { qorHome } from '../../home/qor-home.ts';
import { buildUsageSummary, periodStarts } from './build-usage-summary.ts';
import { parseTurnAuditRow, type TurnAuditRow } from './turn-model-usages.ts';
import { createUsageSummaryCache } from './usage-summary-cache.ts';

// Usage is not counted anywhere: it is read from the audit log's files when somebody asks.

/** Daily files, and what is left of them after rotation. */
const PLAIN_AUDIT_FILE = /^(\d{4}-\d{2}-\d{2})\.jsonl(?:\..+\.gz)?$/;

const ATTEMPTS = 2;
const TREND_DAYS = 30;

const cache = createUsageSummaryCache({ maxEntries: 16 });

/**
 * Serves as a fingerprint: a file that grows or is rewritten gets another size or other times,
 * without its content being read.
 */
interface AuditFileManifestEntry {
  name: string;
  size: number;
  mtimeMs: number;
  ctimeMs: number;
}

export interface AuditFileListing {
  files: string[];
  manifest: AuditFileManifestEntry[];
  /** Every file could be examined. */
  complete: boolean;
}

/**
 * Sorting gives the same files the same manifest text, whatever order the folder lists them in. A
 * folder that cannot be read rejects.
 */
export async function listAuditFilesWithManifest(
  folder: string,
  accepts: (name: string) => boolean,
): Promise<AuditFileListing> {
  const names = (await readdir(folder)).filter(accepts).toSorted((a, b) => (a < b ? -1 : 1));
  const examined = await Promise.all(
    names.map(async (name) => {
      // A file may vanish between the listing and this look at it. It then makes the listing
      // incomplete instead of failing the call.
      const status = await lstat(join(folder, name)).catch(() => undefined);
      if (!status?.isFile()) return undefined;
      const { size, mtimeMs, ctimeMs } = status;
      return { name, size, mtimeMs, ctimeMs };
    }),
  );
  const manifest = examined.filter((entry) => entry !== undefined);
  return { files: manifest.map(({ name }) => name), manifest, complete: manifest.length === names.length };
}

/**
 * The two filters are functions and cannot be part of the cache key. Whatever changes their answer
 * must therefore show in the folder or in the query, or two questions would share one summary.
 */
export interface UsageQuery {
  folder: string;
  /** Names the question in the cache. */
  query: object;
  now: number;
  acceptsFile: (name: string) => boolean;
  acceptsEntry: (row: TurnAuditRow) => boolean;
  pricingOverrides: readonly PricingOverride[];
}

export function computeUsageSummaryCached(request: UsageQuery): Promise<UsageSummary> {
  const { folder, query, now, acceptsFile, pricingOverrides } = request;
  const list = () => listAuditFilesWithManifest(folder, acceptsFile);
  // Comparing as text works because the entries are sorted and their fields are written in a fixed
  // order.
  const isUnchanged = async (before: AuditFileListing) => {
    const after = await list();
    return after.complete && JSON.stringify(after.manifest) === JSON.stringify(before.manifest);
  };

  return withAuditSnapshotLock(folder, async () => {
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const listing = await list();
      // With a file that could not be examined the manifest proves nothing, so the rest is summed
      // up without the cache.
      if (!listing.complete) return compute(request, listing.files);
      const overrides = pricingOverridesSignature(pricingOverrides);
      // Only the day of "now" is in the key: calls on the same day can share a summary, and the
      // next day needs a new one because today and this week have moved. Changed prices or files
      // also lead to a new key.
      const summary = await cache.getOrCompute({
        key: JSON.stringify([folder, query, dayKeyOf(now), overrides, listing.manifest]),
        now,
        // The order matters: the files are compared after they have been read. Checked before, a
        // row appended during the reading would go unnoticed and a stale summary would be kept.
        compute: async () => ({
          summary: await compute(request, listing.files),
          cacheable: await isUnchanged(listing),
        }),
      });
      // This also covers a summary that came from the cache. If the files moved on, the next
      // attempt starts from a fresh listing.
      if (await isUnchanged(listing)) return summary;
    }
    return compute(request, (await list()).files); // turns keep ending: what is there now will do
  });
}

/**
 * Files are read one after the other, and the accepted rows are held in memory until the sum is
 * made.
 */
async function compute(request: UsageQuery, files: readonly string[]): Promise<UsageSummary> {
  const rows: TurnAuditRow[] = [];
  for (const name of files) {
    for await (const line of iterateJsonlLines(join(request.folder, name))) {
      const row = parseTurnAuditRow(line);
      if (row && request.acceptsEntry(row)) rows.push(row);
    }
  }
  return buildUsageSummary(rows, request.now, request.pricingOverrides);
}

export interface UsageRange {
  dateFrom: string;
  dateTo: string;
}

export async function usageSummaryForRange(
  { dateFrom, dateTo }: UsageRange,
  now: number,
  pricingOverrides: readonly PricingOverride[],
): Promise<UsageSummary> {
  if (!dayKeyRange(dateFrom, dateTo)) throw new CodedError('invalid-date-range', 'A usage range needs two days.');
  // Files are dated by the UTC day, entries belong to the day of the user's calendar.
  const [firstFile, lastFile] = [addDaysToDayKey(dateFrom, -1), addDaysToDayKey(dateTo, 1)];
  return computeUsageSummaryCached({
    folder: join(qorHome(), 'audit'),
    query: { kind: 'range', dateFrom, dateTo },
    now,
    acceptsFile(name) {
      const day = PLAIN_AUDIT_FILE.exec(name)?.[1];
      // Day keys are year, month, day with leading zeros, so comparing them as strings puts them
      // in calendar order.
      return day !== undefined && day >= firstFile && day <= lastFile;
    },
    acceptsEntry({ timestamp }) {
      const time = Date.parse(timestamp);
      // A row without a readable time belongs to no day and is left out.
      if (Number.isNaN(time)) return false;
      const day = dayKeyOf(time);
      return day >= dateFrom && day <= dateTo;
    },
    pricingOverrides,
  });
}

/** This month and this week whole, and enough days for a trend. */
export function currentUsageSummary(now: number, pricingOverrides: readonly PricingOverride[]): Promise<UsageSummary> {
  const { today, thisWeek, thisMonth } = periodStarts(now);
  // Today is one of the thirty days, hence 1 - 30 = -29. On 15 July the trend reaches back
  // furthest, to 16 June; on 31 July it starts on the 2nd, and the month decides with the 1st.
  const starts = [thisWeek, thisMonth, addDaysToDayKey(today, 1 - TREND_DAYS)];
  const dateFrom = starts.reduce((earliest, day) => (day < earliest ? day : earliest));
  return usageSummaryForRange({ dateFrom, dateTo: today }, now, pricingOverrides);
}
