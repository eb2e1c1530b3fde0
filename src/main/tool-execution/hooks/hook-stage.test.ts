/*
 * Checks how hook commands are judged by permission rules and how notifications reach hooks. The
 * first test keeps one authorizer and changes the manager's rules under it. The second fires
 * notifications at two services and compares what a stub manager hears.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hostEvidence } from '../../permissions/evidence/host-evidence.ts';
import { managerOf } from '../../permissions/permission-manager.fixture.ts';
import { newStoredRule } from '../../permissions/rules/stored-rule.ts';
import { NotificationService } from '../../notifications/notification-service.ts';
import { authorizeByRules, tellHooksOfNotifications } from './hook-stage.ts';

test("an accepted script needs no further yes, but a rule against its command holds; one against the agent's shell does not", async () => {
  const manager = managerOf({ evidence: hostEvidence });
  const deny = (pattern: string) => manager.setRules([newStoredRule({ pattern, action: 'deny' })]);
  // Built once, before any rule is set: later calls must follow the manager's current rules, not a
  // snapshot.
  const authorize = authorizeByRules(manager);
  const ask = async () =>
    (await authorize({ hookId: 'h', command: "'node' '/hooks/a.js'", folder: '/hooks', trustOrigin: 'unknown' }))
      .decision;
  assert.equal(await ask(), 'allow');
  deny('bash');
  assert.equal(await ask(), 'allow');
  // The command arrives with its words quoted, `'node' '/hooks/a.js'`, and the pattern `node *`
  // still has to match it.
  deny('Bash(node *)');
  assert.equal(await ask(), 'deny');
});

test('hooks hear what the user is told, and of which conversation; where nobody is told, nothing', () => {
  const heard: unknown[] = [];
  const manager: Parameters<typeof tellHooksOfNotifications>[1] = {
    async runLifecycleEvent(event, sessionId, _origin, details) {
      heard.push([event, sessionId, details]);
      return { decision: 'allow', reason: '', results: [] };
    },
  };
  const notificationOptions = {
    isReady: () => false,
    isAnyWindowFocused: () => true,
    // Fails the test if a desktop notification is built, so hooks must hear of the event even when
    // none is shown.
    notificationFactory: () => assert.fail('the user looks at a window'),
  };
  const needs = { isDesktopAllowed: () => true, showWindow: () => undefined };
  for (const service of [
    new NotificationService({ ...needs, desktop: { notificationOptions } }),
    new NotificationService(needs),
  ]) {
    tellHooksOfNotifications(service, manager);
    service.fire({ kind: 'system', title: 'Disk', body: 'It is full.' });
    service.fire({ kind: 'routine', title: 'News', body: 'Done.', contextRef: { sessionId: 's1' } });
  }
  // Two services with two notifications each make four calls, yet two entries are expected: the
  // service without `desktop` passes nothing on. The first entry has no `contextRef`, hence the
  // session `unknown`.
  assert.deepEqual(heard, [
    ['Notification', 'unknown', { notificationType: 'system', message: 'Disk\nIt is full.' }],
    ['Notification', 's1', { notificationType: 'routine', message: 'News\nDone.' }],
  ]);
});
