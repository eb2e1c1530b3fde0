import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { initializeConfigTrust } from '../../home/trust/config-trust.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { managerOf } from '../../permissions/permission-manager.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerCommandHandlers } from './command-handlers.ts';
import { registerRuleHandlers } from './rule-handlers.ts';

const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;

function open(t: TestContext) {
  const home = temporaryHome(t);
  mkdirSync(join(home, 'workspace'));
  initializeConfigTrust(home);
  const windows = openTestWindows();
  const permissionManager = managerOf({ permissionsFilePath: join(home, 'permissions.json') });
  const context = { ...windows.context, permissionManager } as never;
  registerRuleHandlers(context);
  registerCommandHandlers(context);
  return windows;
}

test('a rule is added in its one spelling, listed and removed', async (t) => {
  const { ask } = open(t);
  const added = await ask(PERMISSIONS.addRule, { pattern: ' Bash( git   push ) ', action: 'deny', intent });
  assert.deepEqual(added, { ok: true, rule: { pattern: 'Bash(git push)', action: 'deny' } });
  const listed = await ask(PERMISSIONS.listScopedRules);
  assert.ok('rules' in listed);
  const [rule] = listed.rules;
  assert.equal(rule?.scope, 'user');
  assert.deepEqual(await ask(PERMISSIONS.removeScopedRule, { ...rule, intent }), { ok: true });
  assert.deepEqual(await ask(PERMISSIONS.listRules), { rules: [] });
});

for (const [pattern, action, error] of [
  ['Bash(*)', 'allow', 'invalid-pattern'],
  ['Bash(sudo ls)', 'allow', 'invalid-rule'],
  ['two words', 'deny', 'invalid-pattern'],
  ['x'.repeat(129), 'deny', 'invalid-pattern'],
  ["it's", 'deny', 'parse-error'],
  ['note', 'ask', 'invalid-action'],
] as const) {
  test(`not added: ${action} ${pattern.slice(0, 20)}`, async (t) => {
    const answer = await open(t).ask(PERMISSIONS.addRule, { pattern, action, intent });
    assert.equal((answer as { error?: string }).error, error);
  });
}

test('the settings change the reviewer and look at folders in the words of the chat', async (t) => {
  const { ask } = open(t);
  const changed = await ask(PERMISSIONS.reviewerDispatch, { rawArgs: 'mode disabled', intent });
  assert.equal('settings' in changed && changed.settings.mode, 'disabled');
  const folders = await ask(PERMISSIONS.dirDispatch, { rawArgs: 'list', intent });
  assert.deepEqual('userAdditions' in folders && folders.userAdditions, []);
  const refused = await ask(PERMISSIONS.dirDispatch, { rawArgs: 'allow "/"', intent });
  assert.deepEqual(refused, { ok: false, error: 'root-too-broad' });
});
