import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  copyFileSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { MemorySecretStore } from '../../secrets/host-secret-store.ts';
import {
  type InvocationAuditRecord,
  RATIONALE_CONTRACT_VERSION,
  type RationaleTicketStoreAuditEvent,
} from './contracts/records.ts';
import { authorizedCall, sealedCall, ticketAfter } from './contracts/sealed-call.fixture.ts';
import { createRationaleUiAuditProjection } from './contracts/ui-audit-projection.ts';
import {
  DurableRationaleAuditAdapter,
  type RationaleAuditOptions,
  RationaleAuditUnavailableError,
} from './durable-audit.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-rationale-audit-'));
after(() => rmSync(root, { recursive: true }));

const NOW = Date.UTC(2026, 0, 2, 23, 59);
const DAY_MS = 86_400_000;
const call = authorizedCall(sealedCall({ now: NOW }));

class CountingStore extends MemorySecretStore {
  writes = 0;
  override write(name: string, text: string): void {
    this.writes += 1;
    super.write(name, text);
  }
}

function openAudit(options: Partial<RationaleAuditOptions> = {}) {
  const sealStore = new CountingStore();
  const auditDir = mkdtempSync(join(root, 'audit-'));
  const all = { auditDir, auditSecret: 's'.repeat(32), sealStore, now: () => NOW, ...options };
  const audit = new DurableRationaleAuditAdapter(all);
  const restart = (more?: Partial<RationaleAuditOptions>) => new DurableRationaleAuditAdapter({ ...all, ...more });
  return { audit, restart, sealStore, path: audit.getLogFile(NOW) };
}

const append = (audit: DurableRationaleAuditAdapter, record: InvocationAuditRecord = call.authorized) =>
  audit.appendInvocation('session-1', record);

const ticketEvent = (at: number): RationaleTicketStoreAuditEvent => ({
  contractVersion: RATIONALE_CONTRACT_VERSION,
  kind: 'host-rationale-ticket-store-audit',
  operation: 'created',
  sessionId: 'session-1',
  ticketId: call.control.ticketId,
  actionDigest: call.control.action.actionDigest,
  invocationDigest: call.control.invocationDigest,
  event: null,
  previousState: null,
  state: 'review_required',
  previousVersion: null,
  version: 0,
  terminalReason: null,
  receiptId: null,
  at,
});

const failsWith = (message: string, cause?: string) => (error: unknown) => {
  assert.ok(error instanceof RationaleAuditUnavailableError);
  assert.equal(error.message, message);
  if (cause !== undefined) assert.equal((error.cause as Error).message, cause);
  return true;
};
const POISONED = 'rationale audit adapter is poisoned after an earlier storage failure';
const NOT_APPENDED = 'rationale audit durable append failed';

test('rows of a day follow one another, also after a restart, and each day begins anew', () => {
  const { audit, restart, path, sealStore } = openAudit();
  const first = audit.appendTicket(ticketEvent(NOW));
  audit.assertWritable();
  const second = append(audit);
  assert.equal(sealStore.writes, 3); // the day's beginning, and one for each row: nothing was proven twice
  const third = append(restart());
  assert.deepEqual(
    [first, second, third].map(({ sequence }) => sequence),
    [1, 2, 3],
  );
  assert.deepEqual([second.prevHash, third.prevHash], [first.rowMac, second.rowMac]);
  assert.equal(readFileSync(path, 'utf8'), [first, second, third].map((row) => `${JSON.stringify(row)}\n`).join(''));

  const next = audit.appendTicket(ticketEvent(NOW + DAY_MS));
  assert.deepEqual([next.sequence, next.prevHash], [1, first.prevHash]);
  assert.equal(append(audit).sequence, 4);
});

test('what a killed host left at the end of the file does not close the audit', () => {
  const { audit, restart, path, sealStore } = openAudit();
  append(audit);
  const entry = 'rationale-audit-checkpoint-2026-01-02-';
  const before = ['a', 'b'].map((slot) => sealStore.read(entry + slot)!);
  const whole = append(audit);
  sealStore.write(`${entry}a`, before[0]!); // died between the row and its checkpoint
  appendFileSync(path, JSON.stringify(whole).slice(0, 50)); // and another one in the middle of a row
  const next = append(restart());
  assert.deepEqual([next.sequence, next.prevHash], [3, whole.rowMac]);
  assert.equal(append(audit).sequence, 4);
});

const damages: [name: string, damage: (path: string) => void, cause: string][] = [
  [
    'a missing last row',
    (path) => truncateSync(path, readFileSync(path, 'utf8').indexOf('\n') + 1),
    'rationale audit complete-line rollback detected',
  ],
  ['no file', (path) => rmSync(path), 'rationale audit file is missing behind its checkpoint'],
  ['another session', (path) => edit(path, 'session-1', 'session-2'), 'rationale audit row MAC mismatch'],
  [
    'a row of another day',
    (path) => edit(path, `"at":${NOW}`, `"at":${NOW + DAY_MS}`),
    'rationale audit row is under the wrong UTC day',
  ],
  ['a row written twice', (path) => copyLastRow(path), 'invalid rationale audit row envelope'],
];
for (const [name, damage, cause] of damages) {
  test(`a day's file with ${name} takes no more rows`, () => {
    const { audit, restart, path } = openAudit();
    append(audit);
    append(audit);
    damage(path);
    assert.throws(() => restart().assertWritable(), failsWith('rationale audit preflight failed', cause));
    assert.throws(() => append(audit), failsWith(NOT_APPENDED, cause));
    assert.throws(() => append(audit), failsWith(POISONED, cause));
  });
}

const edit = (path: string, from: string, to: string) =>
  writeFileSync(path, readFileSync(path, 'utf8').replace(from, to));
const copyLastRow = (path: string) =>
  appendFileSync(path, `${readFileSync(path, 'utf8').trimEnd().split('\n').at(-1)}\n`);

test('a copy in place of the file is proven anew', () => {
  const { audit, path } = openAudit();
  append(audit);
  copyFileSync(path, `${path}.copy`);
  rmSync(path);
  copyFileSync(`${path}.copy`, path);
  assert.equal(append(audit).sequence, 2);
});

test('a full day closes the audit', () => {
  const { audit } = openAudit({ maxLinesPerDay: 1 });
  append(audit);
  assert.throws(() => append(audit), failsWith(NOT_APPENDED, 'rationale audit daily retention ceiling reached'));
  assert.throws(() => audit.assertWritable(), failsWith(POISONED));
});

test('rows that are no events are refused without closing the audit', () => {
  const { audit } = openAudit();
  const notAnEvent = { ...ticketEvent(NOW), kind: 'other' } as unknown as RationaleTicketStoreAuditEvent;
  assert.throws(() => audit.appendTicket(notAnEvent), new TypeError('invalid rationale ticket audit event kind'));
  assert.throws(() => audit.appendInvocation('', call.authorized), TypeError);
  assert.throws(() => audit.appendTicket(ticketEvent(Number.MAX_SAFE_INTEGER)), RangeError);
  assert.equal(append(audit).sequence, 1);
});

test('no secret and no name of the user stands in a row', () => {
  const { audit, path } = openAudit();
  const { control } = call;
  const failure = { generationOutcome: 'generation-timeout', reevaluationOutcome: null } as const;
  const ticket = ticketAfter(control, 'request-rationale', ['rationale-failed', failure]);
  const shown = createRationaleUiAuditProjection({ control, ticket, response: null, reevaluation: null, now: NOW });
  const secret = `sk-ant-api03-${'a1B2'.repeat(20)}`;
  const said = () => ({ level: 'high', reason: `It sends ${secret}` }) as const;
  const projection = {
    ...shown,
    canonicalTargets: [join(homedir(), 'notes.md'), `https://example.org/?key=${secret}`],
    initialVerdict: said(),
    reevaluatedVerdict: said(),
    effectiveVerdict: said(),
  };
  const row = audit.appendProjection('session-1', projection, NOW);
  assert.ok(row.kind === 'rationale-ui-projection');
  assert.equal(row.projection.canonicalTargets[0], '[home]/notes.md');
  assert.match(row.projection.initialVerdict.reason, /^It sends /);
  assert.ok(!readFileSync(path, 'utf8').includes(secret));
});

test('another host that writes is waited for, and closes nothing', async () => {
  const { audit, restart, path } = openAudit({ lockRetries: 0 });
  append(audit);
  const script = `
    import { withAuditDayLock } from ${JSON.stringify(import.meta.resolve('./audit/day-lock.ts'))};
    withAuditDayLock(${JSON.stringify(path)}, 0, () => {
      process.stdout.write('held');
      process.kill(process.pid, 'SIGSTOP');
    });`;
  const other = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(other.stdout, 'data');
  const lock = `${path}.lock-target.lock`;
  const inAnHour = Date.now() / 1000 + 3600;
  utimesSync(lock, inAnHour, inAnHour); // it never gets old, however slow this machine is
  const busy = 'rationale audit is temporarily unavailable while another process commits';
  assert.throws(() => append(audit), failsWith(busy));
  other.kill('SIGKILL');
  await once(other, 'exit');
  utimesSync(lock, Date.now() / 1000, Date.now() / 1000);
  assert.equal(append(restart({ lockRetries: 10 })).sequence, 2); // the lock of a killed host runs out
  assert.equal(append(audit).sequence, 3);
});
