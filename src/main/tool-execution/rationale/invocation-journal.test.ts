/*
 * Tests the invocation journal on real files in a temporary folder, with seals held in memory for
 * the tests that open the journal directly. One group kills a child process before each write in
 * turn and checks that the call still runs at most once and is fully audited. The other tests
 * drive the store itself: competing starts, a failing audit, failing syncs, a full journal,
 * damaged files and lost secrets. Restarts are imitated by building a second store over the same
 * path.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, globSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, describe, test } from 'node:test';
import { UnsyncedCommitError, writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { MemorySecretStore } from '../../secrets/host-secret-store.ts';
import type { InvocationAuditRecord } from './contracts/records.ts';
import { authorizedCall, sealedCall } from './contracts/sealed-call.fixture.ts';
import { DurableHostInvocationStartCasStore, type InvocationJournalOptions } from './invocation-journal.ts';
import { endOf } from './journal/journal-entry.ts';
import { type AllowedCall, openHost, runOnce, runsOf } from './run-once.fixture.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-journal-'));
after(() => rmSync(root, { recursive: true }));
const newHome = () => mkdtempSync(join(root, 'home-'));

const NOW = Date.UTC(2026, 0, 2);
const allowedCall = (now: number) => authorizedCall(sealedCall({ now }));

/**
 * Gives each test its own home, secret store and fixed clock. The options are returned beside the
 * journal so that a test can build another store over the same file and seals.
 */
function openJournal(options: Partial<InvocationJournalOptions> = {}) {
  const sealStore = new MemorySecretStore();
  const filePath = join(newHome(), 'journal.json');
  const all = { filePath, auditSecret: 's'.repeat(32), sealStore, now: () => NOW, ...options };
  return { ...all, sealStore, journal: new DurableHostInvocationStartCasStore(all) };
}

/**
 * The start is dated by `now`, which a test can set apart from the journal's own clock. The
 * default audit sink accepts each record.
 */
const startOf = (
  { control, authorized }: AllowedCall,
  now = NOW,
  persistAudit: (record: InvocationAuditRecord) => void = () => undefined,
) => ({
  sessionId: control.anchor.sessionId,
  control,
  authorized,
  expectedInvocationVersion: 0 as const,
  persistAudit,
  now,
});

describe('a host that is killed before any of its writes', { concurrency: 4 }, async () => {
  // One undisturbed run counts the writes first, because the number of tests below depends on it.
  // If a change adds a write to the journal or the audit, it gets its own kill test without an
  // edit here.
  let writes = 0;
  const whole = newHome();
  const countWrites = () => void (writes += 1);
  assert.equal(await runOnce(openHost(whole, countWrites), whole, allowedCall(Date.now())), true);

  for (let step = 1; step <= writes; step += 1) {
    test(`runs an allowed call at most once (write ${step} of ${writes})`, async () => {
      const home = newHome();
      const call = allowedCall(Date.now());
      writeFileSync(join(home, 'call.json'), JSON.stringify(call));
      const fixture = join(import.meta.dirname, 'run-once.fixture.ts');
      const killed = spawn(process.execPath, [fixture, home, String(step)], { stdio: 'inherit' });
      // An exit code of null with SIGKILL proves that the child died at the chosen step. A child
      // that ran to its end would give code 0 and fail here.
      assert.deepEqual(await once(killed, 'exit'), [null, 'SIGKILL']);
      for (const lock of globSync(join(home, '*', '*.lock'))) utimesSync(lock, 0, 0); // as if time had passed

      // The same call is tried twice after the crash: the first host may have to recover what was
      // left, and the second meets a journal that is already in order.
      await runOnce(openHost(home), home, call);
      await runOnce(openHost(home), home, call);
      // Zero runs are allowed as well as one. A host killed after its start was on the disk but
      // before the run leaves a start that is not repeated.
      assert.ok(runsOf(home).filter((run) => run === call.control.invocationDigest).length <= 1);
      // A new call must still run, so the crash may not leave the journal blocked.
      assert.equal(await runOnce(openHost(home), home, allowedCall(Date.now())), true);

      const rows = globSync(join(home, 'audit', '*.ndjson')).flatMap((file) =>
        readFileSync(file, 'utf8').trim().split('\n'),
      );
      const records = rows.map((row) => (JSON.parse(row) as { record: InvocationAuditRecord }).record);
      const versions = records
        .filter((r) => r.invocationDigest === call.control.invocationDigest)
        .map((r) => r.version);
      // Delivery is at least once, so a crash can leave rows such as 0, 0, 1, 2. The Set drops the
      // repeats but keeps the order of first appearance, which must be 0, 1, 2.
      assert.deepEqual([...new Set(versions)], [0, 1, 2]);
    });
  }
});

test('a start is committed once, and ends once', async () => {
  const { journal, filePath, ...options } = openJournal();
  const call = allowedCall(NOW);
  const records: InvocationAuditRecord[] = [];
  const persistAudit = (record: InvocationAuditRecord) => void records.push(record);
  const again = new DurableHostInvocationStartCasStore({ filePath, ...options });
  // Two stores over one file stand for two hosts that race for the same call. Either may win, so
  // the sort below moves the start that is not null to the front.
  const starts = await Promise.all(
    [journal, again].map((store) => store.commitStart(startOf(call, NOW, persistAudit))),
  );
  const [start, other] = starts.toSorted((a) => (a ? -1 : 1));
  assert.ok(start);
  assert.equal(other, null);

  const { lease, startedInvocationAudit: started } = start;
  const completed = { lease, terminal: endOf(started, 'complete'), persistAudit };
  assert.equal(await journal.commitTerminal(completed), true);
  // Repeating the same end is answered with true and adds no audit record, while a different end
  // for the same start is refused.
  assert.equal(await journal.commitTerminal(completed), true);
  assert.equal(await journal.commitTerminal({ ...completed, terminal: endOf(started, 'fail') }), false);
  assert.equal(await journal.commitStart(startOf(call)), null);
  assert.deepEqual(
    records.map(({ state }) => state),
    ['authorized', 'started', 'completed'],
  );
});

test('a start that the audit did not take runs nothing, and is not taken for a crash later', async () => {
  const { journal } = openJournal();
  const refuse = () => {
    throw new Error('disk full');
  };
  await assert.rejects(journal.commitStart(startOf(allowedCall(NOW), NOW, refuse)), /disk full/);
  const states: string[] = [];
  const recovery = await journal.recoverAfterCrash({ persistAudit: (_session, { state }) => states.push(state) });
  // Nothing is recovered, because the failed start was already ended as `failed`. All three
  // records are delivered now, since the refusing sink had left versions 0, 1 and 2 pending.
  assert.deepEqual([recovery, states], [{ recovered: 0, delivered: 3 }, ['authorized', 'started', 'failed']]);
});

test('a journal whose name may not be on the disk is written again, and nothing runs before it is', async () => {
  let failures = 0;
  const { journal } = openJournal({
    writeFileAtomic: (path, text, mode) => {
      // The text is written in every case; only the report afterwards fails. That is the state in
      // which the new file is there but may not outlast a power cut.
      writeUtf8FileAtomicSync(path, text, mode);
      if (failures === 0) return;
      failures -= 1;
      throw new UnsyncedCommitError(new Error('no sync'));
    },
  });
  failures = 1;
  assert.ok(await journal.commitStart(startOf(allowedCall(NOW))));
  const call = allowedCall(NOW);
  // One failure is made good by another write, two are not, so this start rejects. Its entry is in
  // the file all the same, which is why the same call gets null next.
  failures = 2;
  await assert.rejects(journal.commitStart(startOf(call)), UnsyncedCommitError);
  assert.equal(await journal.commitStart(startOf(call)), null);
  assert.ok(await journal.commitStart(startOf(allowedCall(NOW))));
});

test('only calls that are over and can no longer be allowed make room', async () => {
  const { journal } = openJournal({ maxEntries: 2 });
  const run = async (now: number) => {
    const call = allowedCall(now);
    const start = await journal.commitStart(startOf(call, now));
    const finish = () => journal.abandonStart(start!, () => undefined);
    return { call, finish };
  };
  const first = await run(NOW);
  const second = await run(NOW + 1);
  const expired = first.call.control.anchor.expiresAt;
  const isFull = { message: 'invocation journal has no safely compactable terminal entry' };
  // Both entries are unfinished here, so even a time past the expiry of the first frees no place.
  await assert.rejects(run(expired + 1), isFull);
  await first.finish();
  await second.finish();
  await assert.rejects(run(expired - 1), isFull);
  // With both calls ended, one millisecond before the expiry is still too early, while the exact
  // expiry is enough because the journal compares with `<=`. Only the first call has to go, so the
  // second is still known and is refused below.
  await run(expired);
  assert.equal(await journal.commitStart(startOf(second.call, NOW + 1)), null);
});

test('a file that was changed, taken away or put back is refused', async (t) => {
  // Each row names a damage, does it to the file or to the seals, and gives the exact message with
  // which the journal must refuse.
  const damages: [
    name: string,
    damage: (files: { path: string; old: string; seals: MemorySecretStore }) => void,
    message: string,
  ][] = [
    ['another value', ({ path }) => edit(path, '"session"', '"other"'), 'invocation journal HMAC mismatch'],
    [
      'another spelling',
      ({ path }) => edit(path, '{"kind"', '{ "kind"'),
      'invocation journal encoding is not canonical',
    ],
    ['an older revision', ({ path, old }) => writeFileSync(path, old), 'invocation journal rollback detected'],
    ['no file', ({ path }) => rmSync(path), 'invocation journal is missing behind its checkpoint'],
    [
      'a checkpoint in the other place',
      ({ seals }) => seals.write('invocation-journal-checkpoint-b', seals.read('invocation-journal-checkpoint-a')!),
      'invocation journal checkpoint is invalid',
    ],
    [
      'an edited head',
      ({ seals }) =>
        seals.write('invocation-journal-head', seals.read('invocation-journal-head')!.replace('"seal":"', '"seal":"0')),
      'invocation journal head is invalid',
    ],
  ];
  for (const [name, damage, message] of damages) {
    await t.test(name, async () => {
      const { journal, filePath: path, sealStore: seals, ...options } = openJournal();
      // There is nothing to recover in a new home, but this leaves a first journal file. Its text
      // is the older revision that one of the cases puts back after the next commit.
      await journal.recoverAfterCrash({ persistAudit: () => undefined });
      const old = readFileSync(path, 'utf8');
      await journal.commitStart(startOf(allowedCall(NOW)));
      damage({ path, old, seals });
      const restarted = new DurableHostInvocationStartCasStore({ ...options, filePath: path, sealStore: seals });
      // The running store must notice the damage as well as a restarted one, so the file has to be
      // checked on each use and not only on opening.
      for (const store of [journal, restarted]) {
        await assert.rejects(store.commitStart(startOf(allowedCall(NOW))), { message });
      }
      // Refusing must not repair anything: a damaged file stays at its path, and a deleted one is
      // not made anew.
      assert.equal(existsSync(path), name !== 'no file');
    });
  }
});

test('a host that lost its secrets begins a new journal and keeps the old file', async () => {
  const { journal, filePath, ...options } = openJournal();
  await journal.commitStart(startOf(allowedCall(NOW)));
  const old = readFileSync(filePath, 'utf8');
  // Both the audit secret and the seals are replaced, unlike in the damage cases, where the secret
  // stays. The journal then starts over, and the old text must survive unchanged under another
  // name.
  const secrets = { auditSecret: 't'.repeat(32), sealStore: new MemorySecretStore() };
  const restarted = new DurableHostInvocationStartCasStore({ ...options, filePath, ...secrets });
  assert.ok(await restarted.commitStart(startOf(allowedCall(NOW))));
  assert.deepEqual(
    globSync(`${filePath}.unreadable-*`).map((path) => readFileSync(path, 'utf8')),
    [old],
  );
});

const edit = (path: string, from: string, to: string) =>
  writeFileSync(path, readFileSync(path, 'utf8').replaceAll(from, to));
