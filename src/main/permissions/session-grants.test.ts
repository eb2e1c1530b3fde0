/*
 * Checks what is allowed for a conversation only: command and network rules, and browser sites.
 * The first test takes one family through granting, a changed consent and its end; the second sets
 * site grants of different width against each other. Family links live in module-wide state, so
 * conversation names are shared by all tests of a process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StoredPermissionRule } from './contracts.ts';
import { managerOf } from './permission-manager.fixture.ts';
import { noteChildSession, withholdSessionAuthority } from './session-families.ts';

const patternsOf = (rules: readonly StoredPermissionRule[]) => rules.map(({ pattern }) => pattern);
const floor = { code: 'sandbox-unavailable', reason: '' };

test('rules of a conversation hold for its family, and those for commands as long as the consent behind them', () => {
  // The manager reads this variable through the callback, so assigning to it later changes the
  // consent; `refreshShellSessionConsent` then makes that felt.
  let consent = 'one';
  const manager = managerOf({ shellConsentRevision: () => consent });
  noteChildSession('helper', 'lead');
  noteChildSession('stranger', 'lead');
  withholdSessionAuthority('stranger');
  const before = manager.getPolicyEpoch();
  for (const pattern of ['Bash(ls)', 'Bash(ls)', 'Network(a.test)']) manager.addSessionRule('lead', pattern);
  assert.notEqual(manager.getPolicyEpoch(), before);
  assert.throws(() => manager.addSessionRule('lead', 'Edit(/tmp/**)'), /must be a Bash\(\.\.\.\)/);
  assert.throws(() => manager.addSessionRule('', 'Bash(ls)'), /requires its conversation session/);
  manager.addFloorSessionGrant('lead', floor);

  assert.deepEqual(patternsOf(manager.sessionRulesFor('helper')), ['Bash(ls)', 'Network(a.test)']);
  assert.deepEqual(patternsOf(manager.sessionRulesFor('stranger')), []);
  consent = 'two';
  manager.refreshShellSessionConsent();
  assert.deepEqual(patternsOf(manager.sessionRulesFor('helper')), ['Network(a.test)']);
  // The network rule was still there to end, so the first call answers true. The second finds
  // nothing left.
  assert.equal(manager.endSession('lead'), true);
  assert.equal(manager.endSession('lead'), false);
});

test('a site is allowed to one conversation, and never an address with a password in it', () => {
  const { browserSites } = managerOf();
  browserSites.allow('s', 'https://a.test/x', 'this-site');
  // Another path on the same site passes, another host does not, and a password spoils even the
  // allowed host.
  assert.deepEqual(
    ['https://a.test/y', 'https://b.test', 'https://me:pw@a.test'].map((url) => browserSites.allows('s', url)),
    [true, false, false],
  );
  browserSites.allow('s', 'https://a.test', 'any-site');
  assert.equal(browserSites.allows('s', 'http://b.test'), true);
  assert.equal(browserSites.allows('s', 'http://me:pw@b.test'), false);
  assert.equal(browserSites.allows('t', 'http://b.test'), false);
  assert.throws(() => browserSites.allow('s', 'file:///etc/passwd', 'any-site'), /Invalid browser site grant/);
});
