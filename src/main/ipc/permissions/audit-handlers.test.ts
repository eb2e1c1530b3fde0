/*
 * Runs the audit handlers on an empty temporary folder with a logger that has neither secret nor
 * seal store. It checks the empty audit, the refused counts, and what verification and the hook
 * list answer when nothing is set up.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import { join } from 'node:path';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerAuditHandlers } from './audit-handlers.ts';

test('the audit is shown as far as was asked, and not called intact before it can be proven', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'qor-audit-requests-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const { context, ask } = openTestWindows();
  const auditLogger = {
    getAuditDir: () => folder,
    getPermissionAuditSecret: () => null,
    getPermissionAuditSealStore: () => null,
  };
  registerAuditHandlers({ ...context, auditLogger } as never);
  assert.partialDeepStrictEqual(await ask(PERMISSIONS.auditShow, { last: 5 }), { ok: true, entries: [], total: 0 });
  // All four are numbers and pass the handler's type check, so the refusal has to come from the
  // parser, which gets NaN as "--last=NaN".
  for (const last of [0, -1, 1.5, NaN]) {
    assert.partialDeepStrictEqual(await ask(PERMISSIONS.auditShow, { last }), { ok: false });
  }
  assert.deepEqual(await ask(PERMISSIONS.auditVerify), { ok: false, error: 'audit-chain-not-initialized' });
  assert.partialDeepStrictEqual(await ask(PERMISSIONS.hookTrustList), { ok: true, disabled: [] });
});
