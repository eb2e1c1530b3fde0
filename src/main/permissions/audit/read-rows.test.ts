/*
 * Fills a temporary folder with sixty hourly rows, one decision and one unverified file, then
 * checks searches and statistics through a single `AuditLogger`. The redaction sums get a folder
 * of their own. Order matters: the statistics test logs another row for today, which would upset
 * the day count before it if it ran earlier.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { dayKeyOf } from '../../../shared/day-key.ts';
import { AuditLogger } from './audit-logger.ts';
import { getDlpStats } from './dlp-stats.ts';

const folder = mkdtempSync(join(tmpdir(), 'qor-audit-rows-'));
after(() => rmSync(folder, { recursive: true }));

const HOUR_MS = 3_600_000;
/**
 * Noon in local time on 20 May, months counting from 0, so the user's day holds the rows of hours
 * 0 to 12 in whatever zone the test runs.
 */
const now = new Date(2026, 4, 20, 12).getTime();
const at = (hoursAgo: number) => new Date(now - hoursAgo * HOUR_MS).toISOString();
const fileOf = (timestamp: string, suffix = '') => join(folder, `${timestamp.slice(0, 10)}${suffix}.jsonl`);

const logger = new AuditLogger(folder, { now: () => now });
/**
 * Row n is 59 - n hours old, which makes Row 59 the newest. Odd rows are turns, even ones
 * approvals.
 */
const rows = Array.from({ length: 60 }, (_, n) => ({
  timestamp: at(59 - n),
  type: n % 2 ? 'turn' : 'approval',
  input: `Row ${n}`,
}));
for (const [path, lines] of Map.groupBy(rows, ({ timestamp }) => fileOf(timestamp))) {
  // A blank and a torn line come first, and neither may end the reading or be counted.
  writeFileSync(path, `\n{torn\n${lines.map((row) => JSON.stringify(row)).join('\n')}\n`);
}
writeFileSync(
  fileOf(at(0), '.permission-audit'),
  `${JSON.stringify({ ts: at(1), decision: 'deny', auditId: 'a1' })}\n`,
);
writeFileSync(
  fileOf(at(0), '.permission-audit.torn-unverified-9-9'),
  `${JSON.stringify({ ts: at(0), type: 'turn', input: 'forged' })}\n`,
);

const today = dayKeyOf(now);
const inputs = async (query: object) => {
  const { entries, total } = await logger.search(query);
  return [total, entries.map(({ input, decision }) => input ?? decision)];
};

// The newest turns are 59, 57, 55 and 53, so an offset of 2 leaves the last two. "ROW 5" finds Row
// 5 and Rows 50 to 59, eleven in all.
for (const [name, query, expected] of [
  ['a page', { type: 'turn', offset: 2, limit: 2 }, [30, ['Row 55', 'Row 53']]],
  ['words in any case', { textSearch: 'ROW 5', limit: 3 }, [11, ['Row 59', 'Row 58', 'Row 57']]],
  ['what stands in no plain row', { textSearch: 'a1' }, [1, ['deny']]],
  ['a day to come', { dateFrom: '2026-05-21' }, [0, []]],
  ['what nobody could verify', { textSearch: 'forged' }, [0, []]],
] as const) {
  test(`the audit log is searched for ${name}`, async () => assert.deepEqual(await inputs(query), expected));
}

test("a day is the user's own, whatever the files are dated by", async () => {
  const { total } = await logger.search({ dateFrom: today, dateTo: today });
  assert.equal(total, 13 + 1); // each hour since midnight, and a decision
  await assert.rejects(logger.search({ dateFrom: '2026-02-30' }), /must be YYYY-MM-DD day keys/);
});

test('statistics count kinds and days; a row that was just logged is among them', async () => {
  logger.log({ timestamp: at(0), type: 'kill_switch' });
  const { totalByType, totalByDay, sensitiveOps } = await logger.getStats(0);
  // Today holds Rows 47 to 59: seven odd, six even. The six approvals and the kill switch make the
  // seven sensitive operations.
  assert.deepEqual(totalByType, { turn: 7, approval: 6, deny: 1, kill_switch: 1 });
  assert.deepEqual([totalByDay, sensitiveOps], [{ [today]: 15 }, 7]);
  await assert.rejects(logger.getStats(Number.NaN), /window must start/);
});

test('redactions are summed by kind and day', async () => {
  const own = mkdtempSync(join(folder, 'dlp-'));
  const day = new Date().toISOString().slice(0, 10);
  const row = (byKind: object, totalRedactions: number) => ({ type: 'dlp', dlp: { byKind, totalRedactions } });
  const lines = [row({ EMAIL: 2, PHONE: 1 }, 3), row({ EMAIL: 1, A: 1, B: 1, C: 1, D: 1 }, 5), { type: 'turn' }];
  writeFileSync(join(own, `${day}.jsonl`), lines.map((line) => JSON.stringify(line)).join('\n'));
  // Far outside the seven days, so its 3 redactions must not join the 3 + 5 of today.
  writeFileSync(join(own, '2020-01-01.jsonl'), JSON.stringify(lines[0]));
  const { totalHits, byDay, topPatterns } = await getDlpStats(7, own);
  assert.deepEqual([totalHits, byDay], [8, { [day]: 8 }]);
  // Kinds that tie at one keep the order they were met in, and D, the sixth, falls off.
  assert.deepEqual(topPatterns.map(({ kind }) => kind).join(), 'EMAIL,PHONE,A,B,C');
});
