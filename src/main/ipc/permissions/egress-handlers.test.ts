/*
 * Records three grants for the same destination in a temporary home, each with another scope, and
 * works on them through the handlers. The faulty requests come first and must leave all three in
 * place; then two are revoked, and the list and the last log line are compared. The order matters,
 * since each revocation shortens the list.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { initializeConfigTrust } from '../../home/trust/config-trust.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { egressGrantStore } from '../../permissions/network/egress-grant-store.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerEgressHandlers } from './egress-handlers.ts';

const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;
const to = { host: 'a.test', port: 443 };

test('what may be connected to is listed, and taken back one by one', async (t) => {
  const home = temporaryHome(t);
  mkdirSync(join(home, 'permissions'), { mode: 0o700 });
  initializeConfigTrust(home);
  const { context, ask } = openTestWindows();
  const rows: string[] = [];
  const auditLogger = { log: ({ output }: { output: string }) => rows.push(output) };
  registerEgressHandlers({ ...context, auditLogger } as never);
  // Adds the intent to each request, so the errors below are about the grant and not about a
  // missing intent.
  const revoke = (request: object) => ask(PERMISSIONS.egressGrantRevoke, { ...request, intent });

  const subject = { token: 'x', sessionId: 's', projectRoot: '/p', origin: 'shell' } as const;
  for (const scope of ['session', 'project', 'always'] as const) {
    await egressGrantStore().record(subject, to, 'public', scope);
  }
  const listed = async () => {
    const answer = await ask(PERMISSIONS.egressGrantsList);
    // On a failure the whole answer is returned, so the comparison shows the error instead of
    // throwing on a list that is not there.
    return 'grants' in answer ? answer.grants.map(({ scope }) => scope) : answer;
  };
  assert.deepEqual(await listed(), ['session', 'project', 'always']);

  const session = { ...to, scope: 'session', sessionId: 's' };
  // All but the last are refused for their form before the store is asked. The last is well
  // formed, since an always grant may have the origin "terminal", but the one recorded came from
  // "shell", so nothing matches.
  const mistakes: [request: object, error: string][] = [
    [{ ...session, network: 'near' }, 'invalid-egress-grant-destination'],
    [{ ...session, scope: 'all' }, 'invalid-egress-grant-scope'],
    [{ ...session, port: '443' }, 'invalid-egress-grant-destination'],
    [{ ...session, projectRoot: '/p' }, 'invalid-egress-grant-project'],
    [{ ...session, sessionId: '' }, 'invalid-egress-grant-session'],
    [{ ...to, scope: 'tab', tabId: 'x' }, 'invalid-egress-grant-tab'],
    [{ ...to, scope: 'project', projectRoot: '/p', origin: 'terminal' }, 'invalid-egress-grant-origin'],
    [{ ...to, scope: 'always', origin: 'terminal' }, 'not-found'],
  ];
  for (const [request, error] of mistakes) {
    const answer = await revoke(request);
    assert.equal('error' in answer && answer.error, error, JSON.stringify(request));
  }
  assert.equal(((await listed()) as string[]).length, 3);

  assert.deepEqual(await revoke(session), { ok: true });
  assert.deepEqual(await revoke({ ...to, scope: 'project', projectRoot: '/p', origin: 'shell' }), { ok: true });
  assert.deepEqual(await listed(), ['always']);
  // The last row belongs to the project grant. No connection was opened in this test, so none is
  // closed.
  assert.equal(
    rows.at(-1),
    '[egress-grant:revoke] scope=project origin=shell host=a.test port=443 removed=true closedConnections=0',
  );
});
