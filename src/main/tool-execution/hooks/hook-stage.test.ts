import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hostEvidence } from '../../permissions/evidence/host-evidence.ts';
import { managerOf } from '../../permissions/permission-manager.fixture.ts';
import { newStoredRule } from '../../permissions/rules/stored-rule.ts';
import { authorizeByRules } from './hook-stage.ts';

test("an accepted script needs no further yes, but a rule against its command holds; one against the agent's shell does not", async () => {
  const manager = managerOf({ evidence: hostEvidence });
  const deny = (pattern: string) => manager.setRules([newStoredRule({ pattern, action: 'deny' })]);
  const authorize = authorizeByRules(manager);
  const ask = async () =>
    (await authorize({ hookId: 'h', command: "'node' '/hooks/a.js'", folder: '/hooks', trustOrigin: 'unknown' }))
      .decision;
  assert.equal(await ask(), 'allow');
  deny('bash');
  assert.equal(await ask(), 'allow');
  deny('Bash(node *)');
  assert.equal(await ask(), 'deny');
});
