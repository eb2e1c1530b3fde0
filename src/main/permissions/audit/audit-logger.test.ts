import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { MemorySecretStore } from '../../secrets/host-secret-store.ts';
import { AuditLogger } from './audit-logger.ts';
import { verifyAllAuditFiles } from './audit-reader.ts';
import { ensureAuditSecret, GENESIS_MARKER, sealKeyName, type StoredAuditRow, verifyChainLine } from './hmac-chain.ts';
import type { AuditRestart } from './restart-day.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-audit-'));
after(() => rmSync(root, { recursive: true }));

const NOON = Date.UTC(2026, 4, 3, 12);
const DAY_MS = 86_400_000;

class FailingStore extends MemorySecretStore {
  refuses = false;

  override write(name: string, text: string): void {
    if (this.refuses) throw new Error('no space left');
    super.write(name, text);
  }
}

async function startAudit(rows = 0) {
  const folder = mkdtempSync(join(root, 'day-'));
  const seals = new FailingStore();
  const secret = ensureAuditSecret(seals);
  const clock = { now: NOON };
  const open = async () => {
    const logger = new AuditLogger(folder, { now: () => clock.now });
    await logger.setupPermissionAuditChain(secret, seals);
    return logger;
  };
  const logger = await open();
  for (let n = 0; n < rows; n += 1) await logger.appendPermissionAuditEntry(entry(n));
  const path = logger.getPermissionAuditLogFile();
  const lines = () => readFileSync(path, 'utf8').split('\n').filter(Boolean);
  return { folder, seals, secret, clock, open, logger, path, lines };
}

const entry = (n: number, more: object = {}) => ({ decision: 'allow', auditId: `a${n}`, text: 'a\u2028b', ...more });

test('rows stand in the order of the calls, each bound to the one before', async () => {
  const audit = await startAudit();
  const given = entry(0, { prevHash: 'forged', entryHash: 'forged' });
  const writes = [0, 1, 2].map((n) => audit.logger.appendPermissionAuditEntry({ ...given, auditId: `a${n}` }));
  const late = audit.logger.appendPermissionAuditEntry(given);
  given.decision = 'changed since';
  assert.equal((await late).decision, 'allow');
  assert.deepEqual(
    (await Promise.all(writes)).map(({ auditId }) => auditId),
    ['a0', 'a1', 'a2'],
  );

  const lines = audit.lines();
  lines.forEach((line, n) => {
    const previous = lines[n - 1] ?? GENESIS_MARKER;
    assert.deepEqual(verifyChainLine(audit.secret, line, previous, n > 0), { ok: true, selfAuthenticated: true });
  });
  assert.equal(statSync(audit.path).mode & 0o777, 0o600);
  await audit.open(); // proves all of it again
});

const change = (line: string, fields: object) => JSON.stringify({ ...(JSON.parse(line) as StoredAuditRow), ...fields });

for (const [name, damage, reason] of [
  ['a changed row', ([a, b, c]) => [a, change(b!, { decision: 'deny' }), c], /line 2: entry-hmac-mismatch/],
  ['a missing row', ([a, , c]) => [a, c], /line 2: hmac-mismatch/],
  ['rows in another order', ([a, b, c]) => [b, a, c], /line 1: hmac-mismatch/],
  [
    'a row that no longer vouches for itself',
    ([a, b]) => [a, change(b!, { entryHash: undefined })],
    /missing-entryHash/,
  ],
  ['a missing end', ([a]) => [a], /active-tail seal mismatch/],
  ['an endless row', ([a, b]) => [a, `${b}${'x'.repeat(1024 * 1024)}`], /exceeds the maximum size/],
  ['no rows at all', () => [], /seal exists for an empty active file/],
] as const satisfies readonly (readonly [string, (lines: string[]) => (string | undefined)[], RegExp])[]) {
  test(`a day with ${name} is put aside, and nobody can take it for whole`, async () => {
    const audit = await startAudit(3);
    const text = damage(audit.lines())
      .map((line) => `${line}\n`)
      .join('');
    writeFileSync(audit.path, text);
    const logger = await audit.open();
    const restarts: AuditRestart[] = [];
    logger.onPermissionAuditRestarted((restart) => restarts.push(restart));
    assert.match(restarts[0]!.reason, reason);
    const { file } = restarts[0]!;
    assert.equal(file ? readFileSync(join(audit.folder, file), 'utf8') : '', text);

    await logger.appendPermissionAuditEntry(entry(9));
    const [first, ...others] = audit.lines().map((line) => JSON.parse(line) as StoredAuditRow);
    assert.match(first!['reason'] as string, reason);
    assert.equal(others.length, 1);
    const { intact, firstBrokenFile } = verifyAllAuditFiles(audit.folder, audit.secret, audit.seals, NOON);
    assert.deepEqual({ intact, firstBrokenFile }, { intact: false, firstBrokenFile: undefined });
    await audit.open();
    assert.equal(audit.lines().length, 2, 'it is whole again');
  });
}

test('an audit folder that is deleted while the host runs costs its rows, not the work of the host', async () => {
  const audit = await startAudit(2);
  rmSync(audit.folder, { recursive: true });
  assert.throws(() => audit.logger.assertPermissionAuditWritable(), /does not match the empty active file/);
  await audit.logger.preparePermissionAudit();
  audit.logger.assertPermissionAuditWritable();
  await audit.logger.appendPermissionAuditEntry(entry(2));
  assert.equal(audit.lines().length, 2);
});

test('as long as the keys cannot be had nothing is written, and then it goes on', async () => {
  const audit = await startAudit(1);
  const logger = new AuditLogger(audit.folder, { now: () => NOON });
  let isLocked = true;
  const opening = logger.openPermissionAuditChain(async () => {
    if (isLocked) throw new Error('the keyring is locked');
    return { secret: audit.secret, seals: audit.seals };
  });
  await assert.rejects(opening, /keyring is locked/);
  assert.throws(() => logger.assertPermissionAuditWritable(), /not initialized \(the keyring is locked\)/);
  await assert.rejects(logger.appendPermissionAuditEntry(entry(1)), /keyring is locked/);
  isLocked = false;
  await logger.appendPermissionAuditEntry(entry(2));
  assert.equal(audit.lines().length, 2);
});

test('the beginning of a row that a crash left is set aside', async () => {
  const audit = await startAudit(2);
  appendFileSync(audit.path, '{"decision":"al');
  const torn = readFileSync(audit.path, 'utf8');
  await (await audit.open()).appendPermissionAuditEntry(entry(9));
  assert.equal(audit.lines().length, 3);
  const aside = readdirSync(audit.folder).filter((name) => name.includes('torn-unverified'));
  assert.deepEqual(
    aside.map((name) => readFileSync(join(audit.folder, name), 'utf8')),
    [torn],
  );
});

test('a row whose seal could not be written is sealed before the next one', async () => {
  const audit = await startAudit(1);
  audit.seals.refuses = true;
  await assert.rejects(audit.logger.appendPermissionAuditEntry(entry(1)), /no space left/);
  assert.throws(() => audit.logger.assertPermissionAuditWritable(), /not initialized/);
  audit.seals.refuses = false;
  await audit.logger.preparePermissionAudit();
  audit.logger.assertPermissionAuditWritable();
  await audit.logger.appendPermissionAuditEntry(entry(2));
  assert.equal(audit.lines().length, 3);
});

test('each UTC day begins a chain of its own', async () => {
  const audit = await startAudit(1);
  audit.clock.now += DAY_MS;
  audit.logger.assertPermissionAuditWritable();
  const { prevHash } = await audit.logger.appendPermissionAuditEntry(entry(1));
  assert.equal(prevHash, (JSON.parse(audit.lines()[0]!) as StoredAuditRow).prevHash);
  assert.notEqual(audit.seals.read(sealKeyName('2026-05-04')), null);
  assert.equal(audit.lines().length, 1);
});

test('a row beyond the limit is refused whole, and so is everything after the end', async () => {
  const audit = await startAudit(1);
  const tooLong = entry(1, { text: 'x'.repeat(1024 * 1024) });
  await assert.rejects(audit.logger.appendPermissionAuditEntry(tooLong), /exceeds the maximum size/);
  await audit.logger.appendPermissionAuditEntry(entry(2));
  await audit.logger.close();
  await assert.rejects(audit.logger.appendPermissionAuditEntry(entry(3)), /logger is closed/);
  assert.equal(audit.lines().length, 2);
});

test('plain rows never hold up who writes them, and those that are awaited are on disk', async () => {
  const folder = mkdtempSync(join(root, 'plain-'));
  const logger = new AuditLogger(folder, { maxPendingWrites: 2 });
  const circular: { self?: unknown } = {};
  circular.self = circular;
  logger.log(circular);
  for (let n = 0; n < 3; n += 1) logger.log({ n });
  await assert.rejects(logger.append({ n: 3 }), /queue is full/);
  await logger.flush();
  await logger.append({ n: 4 });
  assert.equal(readFileSync(logger.telemetryPath(), 'utf8'), '{"n":0}\n{"n":1}\n{"n":4}\n');
  await logger.close();
  assert.deepEqual(logger.getWriterStats(), {
    pendingWrites: 0,
    pendingBytes: 0,
    droppedWrites: 2,
    acceptingWrites: false,
  });
});
