/*
 * These tests follow log lines from their text to the rows they leave. The first group checks the
 * parser alone; the second feeds entries to the monitor through a hand-held listener and collects
 * what it emits; the last writes audit files and reads them back. The audit home is a temporary
 * directory that is removed at the end.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openEgressInvocation } from '../../permissions/network/egress-invocations.ts';
import { unconfined } from '../host-shell-plan.ts';
import { appendSandboxAudit, readRecentSandboxEgressDenials, type SandboxAuditEntry, sinkPath } from './audit-sink.ts';
import { noteCallbackDecision } from './callback-decisions.ts';
import { parseEgressDenyLine } from './deny-lines.ts';
import { startEgressDenyMonitor } from './deny-monitor.ts';
import type { ProxyLogEntry } from './egress-proxy.ts';

process.env.QOR_HOME = mkdtempSync(join(tmpdir(), 'qor-audit-'));
after(() => rmSync(process.env.QOR_HOME!, { recursive: true }));

for (const [line, host, port, url] of [
  ['deny network-outbound ::1:443 (no)', '::1', 443, null],
  ['deny http-request CONNECT a.test:8443 (no)', 'a.test', 8443, null],
  ['deny http-request GET http://a.test/x (no)', 'a.test', null, 'http://a.test/x'],
  ['deny http-request GET http://a.test:8080/ (no)', 'a.test', 8080, 'http://a.test:8080/'],
  ['deny socks-tunnel whatever', 'whatever', null, null],
] as const) {
  test(`"${line}" is a refusal of ${host}`, () => {
    const deny = parseEgressDenyLine(line);
    assert.deepEqual([deny?.host, deny?.port, deny?.url], [host, port, url]);
  });
}

test('a refusal is recorded with who made the connection, and counted once as a decision', () => {
  const rows: SandboxAuditEntry[] = [];
  let deliver!: (entries: readonly ProxyLogEntry[]) => void;
  startEgressDenyMonitor({
    subscribe: (listener) => (deliver = listener),
    // The push runs before the async function returns its promise, so the rows can be checked
    // right after `deliver`.
    emit: async (entry) => rows.push(entry),
    capability: () => unconfined('linux', ''),
  });
  const invocation = openEgressInvocation({ kind: 'terminal', tabId: 'tab', sessionId: 's' });
  const { token } = invocation;
  const entry = (line: string): ProxyLogEntry => ({
    line,
    timestamp: new Date(),
    encodedCommand: Buffer.from(token).toString('base64'),
  });
  const refused = entry('deny http-request CONNECT a.test:443 (no)');
  // Written with a capital on purpose: the key is lower-cased, so it still meets `a.test` in the
  // log line.
  noteCallbackDecision(token, 'A.test', 443);
  // The same object twice leaves one row. The noted decision is used up here, which is why no
  // `egress-decision` follows.
  deliver([refused, refused]);
  assert.deepEqual(
    rows.map(({ entryKind, invocation: who }) => [entryKind, who]),
    [['egress-deny', { kind: 'terminal', tabId: 'tab' }]],
  );
  // An equal line in a new object is a new event. With no decision left to take back, the refusal
  // now gives two rows and the failure one.
  deliver([entry('deny http-request CONNECT a.test:443 (no)'), entry('fail network-outbound a.test:1 (timeout: x)')]);
  assert.deepEqual(
    rows.slice(1).map(({ entryKind }) => entryKind),
    ['egress-deny', 'egress-decision', 'egress-failure'],
  );
  // Once released, the token no longer leads to an owner. The `allow` line adds no row, so the
  // last row still belongs to the refusal.
  invocation.release();
  deliver([entry('deny socks-tunnel a.test:1 (no)'), entry('allow something')]);
  assert.deepEqual(rows.at(-1)?.['invocation'], { kind: 'unattributed' });
});

test('the refusals of the last day are read from both its files', async () => {
  const now = new Date('2027-01-02T00:30:00.000Z');
  const row = (timestamp: string, entryKind = 'egress-deny') => ({
    timestamp,
    entryKind,
    invocation: {},
    deny: { host: timestamp },
  });
  // Seen from 00:30, the first is 24 hours and 20 minutes old and the last lies a minute ahead.
  // The two between them are expected, newest first, from the files of two days.
  const times = [
    '2027-01-01T00:10:00.000Z',
    '2027-01-01T23:59:00.000Z',
    '2027-01-02T00:29:00.000Z',
    '2027-01-02T00:31:00.000Z',
  ];
  for (const time of times) await appendSandboxAudit(sinkPath(new Date(time)), row(time));
  // It has a time within the day but another kind, so it must not show up as a second hit.
  await appendSandboxAudit(sinkPath(now), row(times[2]!, 'egress-decision'));
  const found = await readRecentSandboxEgressDenials({ now });
  assert.deepEqual(
    found.map(({ timestamp }) => timestamp),
    [times[2], times[1]],
  );
});
