/*
 * Runs the reading side against real files in a temporary folder. A helper writes three UTC days
 * through the logger with a clock the test can move; each test then spoils, packs or deletes files
 * and checks what is reported. The secret and the seals live in memory, apart from the day files,
 * so damage to a file leaves its seal as it was.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { MemorySecretStore } from '../../secrets/host-secret-store.ts';
import { AuditLogger } from './audit-logger.ts';
import { readRecentAuditEntries, summarizeAuditDir, verifyAllAuditFiles } from './audit-reader.ts';
import { ensureAuditSecret } from './hmac-chain.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-audit-reader-'));
after(() => rmSync(root, { recursive: true }));

const DAY_MS = 86_400_000;
/**
 * Months count from zero here, so this is noon on 3 May 2026, and the days run to 5 May.
 */
const FIRST_DAY = Date.UTC(2026, 4, 3, 12);

/** Three days, of two decisions each. */
async function threeDays() {
  const folder = mkdtempSync(join(root, 'days-'));
  const seals = new MemorySecretStore();
  const secret = ensureAuditSecret(seals);
  const clock = { now: FIRST_DAY };
  const logger = new AuditLogger(folder, { now: () => clock.now });
  await logger.setupPermissionAuditChain(secret, seals);
  for (let n = 0; n < 6; n += 1) {
    // Halving puts a0 and a1 on 3 May, a2 and a3 on 4 May, a4 and a5 on 5 May.
    clock.now = FIRST_DAY + Math.floor(n / 2) * DAY_MS;
    await logger.appendPermissionAuditEntry({ decision: 'allow', auditId: `a${n}` });
  }
  // The clock is read at each call, so moving it also moves the days whose seals are looked for.
  const verify = () => verifyAllAuditFiles(folder, secret, seals, clock.now);
  const fileOf = (day: string) => join(folder, `${day}.permission-audit.jsonl`);
  return { folder, clock, logger, verify, fileOf };
}

test('the newest decisions come first, from as many days as are needed', async () => {
  const { folder, fileOf } = await threeDays();
  const idsOf = (count: number) => readRecentAuditEntries(folder, count).map(({ auditId }) => auditId);
  assert.deepEqual(idsOf(3), ['a5', 'a4', 'a3']);
  assert.equal(idsOf(50).length, 6);
  appendFileSync(fileOf('2026-05-05'), `${'x'.repeat(200_000)}\n{"decision":"al`);
  // The limit counts lines, not decisions: the two spoiled lines and a5 use up the three asked of
  // 5 May, so a4 is not reached and the other two come from 4 May.
  assert.deepEqual(idsOf(3), ['a5', 'a3', 'a2'], 'what is no decision is skipped');
  assert.equal(summarizeAuditDir(folder).files, 3);
  assert.deepEqual(readRecentAuditEntries(join(folder, 'missing'), 5), []);
});

test('packed days are verified like open ones, and a deleted day is missed', async () => {
  const { folder, clock, logger, verify, fileOf } = await threeDays();
  assert.deepEqual(
    { ...verify(), perDay: undefined },
    { totalFiles: 3, totalEntries: 6, intact: true, perDay: undefined },
  );
  // This is midnight at the start of 11 May: 3 May gets packed, while 5 May is still recent enough
  // for its missing file to be noticed.
  clock.now = FIRST_DAY + 7.5 * DAY_MS;
  await logger.rotateAndPrune();
  assert.equal(readdirSync(folder).filter((name) => name.includes('05-03') && name.endsWith('.gz')).length, 1);
  assert.equal(verify().intact, true);
  assert.equal(verify().totalEntries, 6);
  rmSync(fileOf('2026-05-05'));
  const { intact, firstBrokenFile } = verify();
  assert.deepEqual(
    { intact, firstBrokenFile },
    { intact: false, firstBrokenFile: '2026-05-05.permission-audit.jsonl' },
  );
});

test('a day that was cut to nothing does not match its seal', async () => {
  const { verify, fileOf } = await threeDays();
  writeFileSync(fileOf('2026-05-04'), '');
  const { intact, perDay } = verify();
  assert.equal(intact, false);
  assert.deepEqual(
    perDay.map(({ sealMatch }) => sealMatch),
    [true, false, true],
  );
});
