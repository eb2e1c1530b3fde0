/*
 * Runs the usage summary against real audit files in a temporary home, checking which files and
 * rows count, when a cached summary is reused, and what is refused. The model catalog is empty, as
 * the tests look at tokens and not at prices.
 */
import assert from 'node:assert/strict';
import { appendFile, mkdir, mkdtemp, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import { listAuditFilesWithManifest, usageSummaryForRange } from './audit-usage.ts';
import { createUsageSummaryCache } from './usage-summary-cache.ts';

installModelCatalog({ providers: {} } as unknown as ModelCatalog);

let folder: string;
// A new home for each test also keeps the module's shared cache from answering across tests,
// because the folder is part of its key.
beforeEach(async () => {
  process.env.QOR_HOME = await mkdtemp(join(tmpdir(), 'qor-usage-'));
  folder = join(process.env.QOR_HOME, 'audit');
  await mkdir(folder);
});

const line = (timestamp: string, inputTokens = 1) =>
  `${JSON.stringify({ type: 'turn', timestamp, sessionId: 's', route: 'openai/m', tokenUsage: { inputTokens } })}\n`;
/**
 * Month 6 is July. Noon is local time, so the entry falls on the given day of the user's calendar.
 */
const noon = (day: number) => new Date(2026, 6, day, 12).toISOString();
const day = '2026-07-15';
const range = (now = 0) => usageSummaryForRange({ dateFrom: day, dateTo: day }, now, []);

// For the 15th the files of the 14th to the 16th are read. Of these, 10 comes from the file of the
// 14th and 100 from the archive, which makes 110. The row of the 14th is of another day, the
// half-written line is passed over, and the other two files are not opened: one is too old, one
// has another kind of name.
test('a range reads the files around it, archives too, and counts its own days alone', async () => {
  await writeFile(join(folder, '2026-07-14.jsonl'), line(noon(14)) + line(noon(15), 10) + '{"type":"tu');
  await writeFile(join(folder, `${day}.jsonl.20260716000000000.id.gz`), gzipSync(line(noon(15), 100)));
  await writeFile(join(folder, '2026-07-12.jsonl'), line(noon(15), 1000));
  await writeFile(join(folder, `${day}.sandbox-gate.jsonl`), line(noon(15), 10_000));
  const { perVendor } = await range();
  assert.equal(perVendor[0]?.inputTokens, 110);
});

test('a summary is kept until a file changes', async () => {
  const file = join(folder, `${day}.jsonl`);
  await writeFile(file, line(noon(15)));
  const [first, again] = [await range(1), await range(2)];
  // Strict equality means the very same object, so nothing was counted again; only the time of
  // generation is new. The appended line then changes the file's size and with it the cache key.
  assert.equal(again.perVendor, first.perVendor);
  assert.equal(again.generatedAt, new Date(2).toISOString());
  await appendFile(file, line(noon(15)));
  assert.equal((await range()).perVendor[0]?.inputTokens, 2);
});

test('a listing with a name that is no file is not complete', async () => {
  // The link itself is examined, not its target, so it is no regular file and the listing comes up
  // one short.
  await symlink('nowhere', join(folder, 'a'));
  assert.deepEqual(await listAuditFilesWithManifest(folder, (name) => name === 'a'), {
    files: [],
    manifest: [],
    complete: false,
  });
});

test('days that are none are refused, and so is a cache for nothing', async () => {
  // The pattern of the date is right, but February has no 30th.
  await assert.rejects(usageSummaryForRange({ dateFrom: '2026-02-30', dateTo: day }, 0, []), {
    code: 'invalid-date-range',
  });
  assert.throws(() => createUsageSummaryCache({ maxEntries: 0 }), /maxEntries must be a positive integer/);
});
