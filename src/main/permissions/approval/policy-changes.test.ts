/*
 * Takes `ApprovalPolicyChanges` through the life of a card: begin a save, complete it, note the
 * answer, then query or consume what belongs to that answer. The cases cover the steps of the
 * counts that are accepted, saves that come too late, and the folder that an answer may open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalDecision } from '../contracts.ts';
import { ApprovalPolicyChanges, type ExactSaveScope } from './policy-changes.ts';

/**
 * Stands for the open question. Saves are tied to this very object, not to its content.
 */
const entry = {};
const answered = (choice: ApprovalDecision['choice'] = 'allow-once'): ApprovalDecision => ({ requestId: 'r', choice });

// From '4:7:X', a project rule has to raise both counts, giving '5:8:X', while any other scope
// raises only the first, giving '5:7:X'. The last part must stay the same.
for (const [name, before, after, scope, isAllowed] of [
  ['a rule of the project', '4:7:X', '5:8:X', 'project', true],
  ['a rule of the project that is in none', '4:7:X', '5:7:X', 'project', false],
  ["a user's rule", '4:7:X', '5:7:X', 'always', true],
  ['two changes', '4:7:X', '6:7:X', 'always', false],
  ['a change of something else', '4:7:X', '5:7:Y', 'session', false],
  ['a count that is none', '4a:7:X', '5:7:X', 'session', false],
] as const) {
  test(`the policy may change under an open card by ${name}: ${isAllowed}`, () => {
    const changes = new ApprovalPolicyChanges(() => entry);
    changes.completeApprovalRuleSave(changes.beginApprovalRuleSave('r', before), after, scope);
    const decision = answered();
    changes.noteAnswer(entry, decision, false);
    assert.equal(changes.allowsPolicyTransition(decision, before, after), isAllowed);
    assert.equal(changes.allowsPolicyTransition(decision, before, '9:9:X'), false);
    const mutation = isAllowed ? { permission: { from: before, to: after } } : undefined;
    assert.deepEqual(changes.consumeApprovalPolicyMutation(decision), mutation);
    // The first call handed the mutation over, so a second one finds nothing.
    assert.equal(changes.consumeApprovalPolicyMutation(decision), undefined);
  });
}

test('a save that has not ended, or of a question that has, vouches for nothing', () => {
  // Changed during the test, so that the question behind 'r' can be replaced or end between two
  // calls.
  let current: object | undefined = entry;
  const changes = new ApprovalPolicyChanges(() => current);
  const open = changes.beginApprovalRuleSave('r', '1:1:');
  const early = answered();
  // The save is still running, so this answer gets nothing, and completing the save later doesn't
  // alter that.
  changes.noteAnswer(entry, early, false);
  assert.equal(changes.allowsPolicyTransition(early, '1:1:', '2:1:'), false);
  // The same id now leads to another object, so the token no longer fits and its completion is
  // ignored.
  current = {};
  changes.completeApprovalRuleSave(open, '2:1:', 'always');
  const late = answered();
  changes.noteAnswer(entry, late, false);
  assert.equal(changes.allowsPolicyTransition(late, '1:1:', '2:1:'), false);
  current = undefined;
  assert.equal(changes.beginExactApprovalSave('r', '1'), undefined);
});

// The step from '9' to '10' shows that the values are counted as numbers. 'project' is no scope of
// an exact save; the cast below lets it past the types to test the check at run time.
for (const [from, to, scope, isExpected] of [
  ['9', '10', 'global', true],
  ['9', '10', 'project', false],
  ['9', '11', 'global', false],
] as const) {
  test(`a remembered answer for "${scope}" from ${from} to ${to}: ${isExpected}`, () => {
    const changes = new ApprovalPolicyChanges(() => entry);
    changes.completeExactApprovalSave(changes.beginExactApprovalSave('r', from), to, scope as ExactSaveScope);
    const decision = answered();
    changes.noteAnswer(entry, decision, false);
    assert.deepEqual(
      changes.consumeApprovalPolicyMutation(decision),
      isExpected ? { approvals: { from, to } } : undefined,
    );
  });
}

test('an answer opens the one folder that it named, once', () => {
  const changes = new ApprovalPolicyChanges(() => entry);
  const decision = answered('allow-always');
  // `to` has another order and a duplicate on purpose: both sides are compared as sorted sets.
  const change = { scope: 'persistent', directory: '/b', from: ['/a'], to: ['/b', '/a', '/a'] };
  assert.throws(() => changes.recordApprovedDirectoryMutation(decision, change), /not authorized by this card/);
  changes.noteAnswer(entry, decision, true);
  assert.throws(() => changes.recordApprovedDirectoryMutation(decision, { ...change, to: ['/', '/a'] }));
  // An 'allow-always' answer doesn't cover the scope 'session', which needs 'allow-session'.
  assert.throws(() => changes.recordApprovedDirectoryMutation(decision, { ...change, scope: 'session' }));
  changes.recordApprovedDirectoryMutation(decision, change);
  // The failed attempts above didn't use up the permission, but the successful one did.
  assert.throws(() => changes.recordApprovedDirectoryMutation(decision, change));
  const directories = { scope: 'persistent', directory: '/b', from: ['/a'], to: ['/a', '/b'] };
  assert.deepEqual(changes.consumeApprovalPolicyMutation(decision), { directories });
});
