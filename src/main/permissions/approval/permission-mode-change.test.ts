/*
 * Runs `applyPermissionModeCommand` against a manager, a gate and an audit log that live in
 * memory. A table covers who may change the mode and which refusal they get, and a last test
 * covers a home that can't be written and the origin in the audit row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PermissionMode } from '../../../shared/permission-vocabulary.ts';
import { QorHomeConfigurationRefusedWriteError } from '../../home/home-errors.ts';
import {
  type ApprovalBypass,
  applyPermissionModeCommand,
  type PermissionModeChangeNeeds,
} from './permission-mode-change.ts';

const settings: ApprovalBypass = { source: 'settings-ui', trustOrigin: 'user-keyboard', explicitUserAction: true };
const outside: ApprovalBypass = { source: 'local-api-approval', trustOrigin: 'cli', explicitUserAction: true };

/**
 * `answer` does two things: it is the user's reply, and its presence puts a gate there at all.
 * Without it a change that needs a question ends in 'approval-gate-unavailable'.
 */
function open(
  more: Partial<PermissionModeChangeNeeds> & { answer?: 'allow-once' | 'deny-once'; refusesHome?: boolean },
) {
  const { answer, refusesHome, ...needs } = more;
  let mode: PermissionMode = 'default';
  const rows: Record<string, unknown>[] = [];
  const asked: string[] = [];
  const approvalGate = {
    async requestAndWait({ id, toolName }: { id: string; toolName: string }) {
      asked.push(toolName);
      return { requestId: id, choice: answer! };
    },
  };
  const all: PermissionModeChangeNeeds = {
    permissionManager: {
      getMode: () => mode,
      setMode: (next) => void (mode = next),
      async setModePersist(next) {
        // Only the lasting write fails; `setMode` still works, which is what the fallback relies
        // on.
        if (refusesHome) throw new QorHomeConfigurationRefusedWriteError('/h', 'save', 'permissions');
        mode = next;
      },
    },
    auditLogger: {
      isPermissionAuditChainReady: () => true,
      appendPermissionAuditEntry: async (row) => (rows.push(row), row as never),
    },
    ...(answer && { approvalGate }),
    ...needs,
  };
  const change = (next: PermissionMode, durable = true) => applyPermissionModeCommand({ mode: next, durable }, all);
  // `mode` is a function because the variable changes later; a plain value would stay 'default'.
  return { change, rows, asked, mode: () => mode };
}

// Each row starts from 'default'. With the source 'page', for example, the bypass doesn't resolve,
// so the lasting change to 'auto' needs a question, and as there is no gate it is refused.
for (const [name, needs, next, durable, expected] of [
  ['the settings change it for good', { approvalBypass: settings }, 'allow', true, 'ok'],
  [
    'who asks from outside never gets everything',
    { approvalBypass: outside },
    'allow',
    false,
    'external-mode-forbidden',
  ],
  ['nor anything lasting', { approvalBypass: outside }, 'strict', true, 'external-durable-forbidden'],
  [
    'an unknown source vouches for nothing',
    { approvalBypass: { ...settings, source: 'page' } },
    'auto',
    true,
    'approval-gate-unavailable',
  ],
  ['a looser mode is asked about, also for a while', {}, 'allow', false, 'approval-gate-unavailable'],
  ['a stricter one is not', {}, 'strict', false, 'ok'],
  ['the user says no', { answer: 'deny-once' }, 'auto', true, 'durable-mode-denied'],
  ['the user says yes', { answer: 'allow-once' }, 'auto', true, 'ok'],
  [
    'what cannot be written down does not happen',
    { approvalBypass: settings, auditLogger: { isPermissionAuditChainReady: () => false } as never },
    'allow',
    true,
    'permission-audit-not-ready',
  ],
] as [string, Parameters<typeof open>[0], PermissionMode, boolean, string][]) {
  test(`the permission mode: ${name}`, async () => {
    const { change, rows, mode } = open(needs);
    const result = await change(next, durable);
    assert.equal(result.ok ? 'ok' : result.error, expected);
    // A refusal must leave both the mode and the log untouched, while a success writes exactly one
    // row.
    assert.deepEqual([mode(), rows.length], result.ok ? [next, 1] : ['default', 0]);
  });
}

test('a home that stores nothing keeps the mode for this run, and the log says who asked', async () => {
  const { change, mode } = open({ approvalBypass: settings, refusesHome: true });
  const { ok: _ok, ...result } = (await change('auto')) as Record<string, unknown>;
  // The change asked for a durable mode, so `durable: false` with the notice shows what was really
  // reached.
  assert.deepEqual(result, { previous: 'default', mode: 'auto', durable: false, notice: 'home-folder-refused' });
  assert.equal(mode(), 'auto');
  // A stricter mode for this run is something an external caller may set, so the command gets as
  // far as the audit row.
  const remote = open({ approvalBypass: outside });
  await remote.change('strict', false);
  assert.deepEqual([remote.rows[0]?.trustOrigin, remote.rows[0]?.confirmationSource], ['cli', 'local-api-approval']);
});
