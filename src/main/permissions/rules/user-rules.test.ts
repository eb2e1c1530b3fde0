/*
 * Drives a permission manager over a rules file in a temporary home and compares three things:
 * what stands in the file, what holds in memory and what is decided. Each test gets its own home
 * and manager from `open`, so no rule passes from one to the next. Rules arrive either through the
 * manager's persisting methods or as text put into the file behind its back, and the second way
 * shows what is held back or refused. The epoch tells whether earlier decisions have been voided.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { initializeConfigTrust } from '../../home/trust/config-trust.ts';
import { listConfigTrustReview } from '../../home/trust/config-trust-review.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { managerOf } from '../permission-manager.fixture.ts';
import { ProjectRuleScopes } from './project-rule-scopes.ts';

/**
 * The manager is handed over without having loaded the file, so a test that writes text itself
 * calls `loadRulesFromFile` when that text is to count. `stored` reads the disk anew at each call
 * and throws while there is no file. `write` goes past the manager and past the record of trusted
 * content.
 */
function open(t: TestContext) {
  const home = temporaryHome(t);
  const project = join(home, 'workspace', 'p');
  mkdirSync(project, { recursive: true });
  initializeConfigTrust(home);
  const path = join(home, 'permissions.json');
  const reasons: string[] = [];
  const manager = managerOf({
    permissionsFilePath: path,
    projectRuleScopes: new ProjectRuleScopes(home),
    revokePluginAccess: (reason) => void reasons.push(reason),
  });
  const stored = () => JSON.parse(readFileSync(path, 'utf8')) as { rules: { pattern: string; action: string }[] };
  return { home, project, path, manager, reasons, stored, write: (text: string) => writeFileSync(path, text) };
}

const user = { kind: 'user' } as const;
/**
 * An epoch such as `4:1` becomes [4, 1]. A user rule raises the first number, a project rule the
 * first two.
 */
const epochOf = (text: string) => text.split(':').map(Number);

test('a rule is written down, holds at once, voids what was decided before, and can be taken back', async (t) => {
  const { manager, reasons, stored } = open(t);
  const rule = { pattern: 'Network(a.test)', action: 'deny' } as const;
  const [before = 0] = epochOf(manager.getPolicyEpoch());
  await manager.addRulePersist({ pattern: 'Network(b.test)', action: 'allow' }, user);
  await manager.addRulePersist(rule, user);
  await manager.addRulePersist(rule, user);
  // Three calls raise the count by three, although the third brings nothing new: `addRulePersist`
  // announces a change after each save without comparing the rules.
  assert.equal(epochOf(manager.getPolicyEpoch())[0], before + 3);
  // The denial stands first although it was added second, and adding it twice has left one entry.
  assert.deepEqual(
    stored().rules.map(({ pattern }) => pattern),
    ['Network(a.test)', 'Network(b.test)'],
  );
  assert.equal((await manager.networkRuleDecision({ host: 'a.test', port: 1 }))?.decision, 'deny');
  await manager.removeRulePersist(rule, user);
  // Without the denial no rule names this host, so the answer is undefined and not 'allow'.
  assert.equal(await manager.networkRuleDecision({ host: 'a.test', port: 1 }), undefined);
  assert.equal(reasons.at(-1), 'rule-removed:deny:Network(a.test)');
  await assert.rejects(
    manager.addRulePersist({ pattern: 'Bash(sudo ls)', action: 'allow' }, user),
    /refused allow prefix/,
  );
});

test('a rule of a project holds there alone, and raises both counts by one', async (t) => {
  const { manager, project, home } = open(t);
  // Loading comes before the epoch is read, so that a count raised by the load can't be taken for
  // one raised by the new rule.
  await manager.ensureProjectRulesLoaded(project);
  const before = epochOf(manager.getPolicyEpoch());
  const rule = { pattern: 'Network(a.test)', action: 'allow' } as const;
  await manager.addRulePersist(rule, { kind: 'project', projectCwd: project });
  assert.deepEqual(epochOf(manager.getPolicyEpoch()).slice(0, 2), [before[0]! + 1, before[1]! + 1]);
  const asked = { host: 'a.test', port: 1 };
  assert.equal((await manager.networkRuleDecision({ ...asked, projectCwd: project }))?.scope, 'project');
  // The home is a folder above the project, so this also shows that the rule does not spread
  // upwards.
  assert.equal(await manager.networkRuleDecision({ ...asked, projectCwd: home }), undefined);

  const [listed] = manager.listScopedRules().rules;
  assert.equal(listed?.projectCwd, project);
  await manager.removeRulePersist(rule, { kind: 'project', projectCwd: project, storedFile: listed.storedFile! });
  assert.deepEqual(manager.listScopedRules(), { rules: [], errors: [] });
});

test('a file that somebody else wrote may forbid, and allows nothing until the user has approved it', async (t) => {
  const { manager, write } = open(t);
  const rules = ['deny', 'allow'].map((action) => ({ pattern: `Network(${action}.test)`, action }));
  write(JSON.stringify({ version: 1, rules, mode: 'allow' }));
  manager.loadRulesFromFile();
  const decide = async (host: string) => (await manager.networkRuleDecision({ host, port: 1 }))?.decision;
  // The mode is held back like the allowing rule: the file says 'allow', yet `getMode` still
  // answers 'strict'.
  assert.deepEqual(
    [await decide('deny.test'), await decide('allow.test'), manager.getMode()],
    ['deny', undefined, 'strict'],
  );
  // Saving is refused as well while the content waits for approval, so a new rule can't carry the
  // foreign ones along.
  await assert.rejects(manager.addRulePersist({ pattern: 'Bash(ls)', action: 'allow' }, user), {
    code: 'home-folder-refused',
  });
  assert.equal(listConfigTrustReview()?.rows.length, 1);
});

for (const [name, text, reason] of [
  ['another version', '{"version":2,"rules":[]}', /unsupported version 2/],
  ['broken text', '{\n"version" 1}', /invalid JSON at line 2 column/],
  [
    'a rule that is none',
    '{"version":1,"x":[1],\n"rules":[{"pattern":"a","action":"ask"},\n{"pattern":"Bash(a  b)","action":"ask"}]}',
    /rule 2 at line 3: .*single spaces/,
  ],
] as const) {
  test(`every call is refused while the file holds ${name}`, (t) => {
    const { manager, write } = open(t);
    write(text);
    // Loading does not throw here. The fault is kept in the policy and comes to light at the next
    // check.
    manager.loadRulesFromFile();
    const { reasonCode, reason: shown } = manager.checkDetailed('x', 'builtin', 'read', {}, {});
    assert.equal(reasonCode, 'policy-unreadable');
    assert.match(shown, reason);
  });
}

test('a tool is forbidden by its name even when that cannot be written down', async (t) => {
  const { manager, write, stored } = open(t);
  await manager.addAlwaysAllowedPersist('note', 'read');
  await manager.addAlwaysAllowedPersist('note');
  // The second call names no tier and so means 'write'. It raises the entry made with 'read'
  // instead of adding another, which leaves one rule in the file.
  assert.equal(manager.alwaysAllowed.get('note'), 'write');
  assert.equal(stored().rules.length, 1);
  write('{"version":1,"rules":[],"x":1}');
  // The promise rejects because the save fails, but by then the denial is already in memory, and
  // the check below meets it.
  await assert.rejects(manager.addAlwaysDeniedPersist('note'));
  assert.equal(manager.checkDetailed('note', 'builtin', 'write', {}, {}).reasonCode, 'rule-deny');
});

test('a rule that once was allowed stays in the file, does nothing, and is not saved anew', async (t) => {
  const { manager, home, path } = open(t);
  await manager.addRulePersist({ pattern: 'Bash(ls)', action: 'allow' }, user);
  const broad = { pattern: 'Bash(python3 *)', action: 'allow' } as const;
  await assert.rejects(manager.addRulePersist(broad, user), { name: 'RefusedBroadPrefixError' });
  const { writeTrustedConfigFile } = await import('../../home/trust/config-trust-write.ts');
  // Written as trusted content, the broad rule gets into the file without passing the check that
  // refused it above. It also replaces the earlier text, so the allowed `Bash(ls)` is gone from
  // the file and the next save starts from the broad rule alone.
  writeTrustedConfigFile(path, 'test', JSON.stringify({ version: 1, rules: [broad] }));
  await manager.addRulePersist({ pattern: 'Bash(ls)', action: 'deny' }, user);
  const { rules } = manager.listScopedRules();
  assert.deepEqual(
    rules.map(({ pattern, inertReason }) => [pattern, inertReason !== undefined]),
    [
      ['Bash(ls)', false],
      ['Bash(python3 *)', true],
    ],
  );
  assert.ok(home);
});

test('rules that open a path go with its folder, but for the parts that stay open', async (t) => {
  const { manager, project } = open(t);
  for (const path of [project, `${project}/kept/x`, '/elsewhere']) {
    await manager.addRulePersist({ pattern: `Edit(${path}/**)`, action: 'allow' }, user);
  }
  const context = { preserveRoots: [`${project}/kept`] };
  // Of the three rules one counts: `kept/x` lies below a preserved root, and `/elsewhere` lies
  // outside the folder.
  assert.equal(manager.countPathGrantsUnderRoot(project, context), 1);
  assert.deepEqual(await manager.prunePathGrantsUnderRoot(project, context), [
    { toolName: 'Edit', tier: 'write', path: project },
  ]);
  assert.deepEqual(
    manager.rules.map(({ pattern }) => pattern),
    [`Edit(${project}/kept/x/**)`, 'Edit(/elsewhere/**)'],
  );
});
