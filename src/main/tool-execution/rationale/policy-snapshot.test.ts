/*
 * Tests which policy changes an allowed call survives, when two policies share an epoch, and how a
 * call's affected resources are named. `policy` takes real snapshots from made-up sources, and
 * `approve` asks twice about the same change, so each row of the table shows the verdict and that
 * a saved change counts once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalPolicyMutation } from '../../permissions/approval/policy-changes.ts';
import { deriveActionEffects } from './action-effects.ts';
import {
  approveRationalePolicyTransition,
  detailsOfPolicyTransition,
  getRationalePolicySnapshot,
} from './policy-snapshot.ts';

/**
 * The default folders stand out of order, so the comparisons below also depend on their being
 * sorted.
 */
const policy = ({ permission = '1', hooks = '1', scripts = '1', folders = ['/b', '/a'] } = {}) =>
  getRationalePolicySnapshot({
    permissionManager: { getPolicyEpoch: () => permission },
    hookRunner: { getGeneration: () => hooks },
    scriptHookManager: { getGeneration: () => scripts },
    additionalDirectories: folders,
  });
const decision = { requestId: 'ticket', choice: 'allow-always' } as const;

function approve(
  after: ReturnType<typeof policy>,
  saved: ApprovalPolicyMutation,
  { before = policy(), answer = decision } = {},
) {
  const mutations = [saved];
  // `pop` hands the saved change out once and then answers undefined, as a gate that consumes it
  // would.
  const approvalGate = { consumeApprovalPolicyMutation: () => mutations.pop() };
  const change = { before, after, decision: answer, requestId: 'ticket', actionDigest: 'a'.repeat(64), approvalGate };
  return [approveRationalePolicyTransition(change), approveRationalePolicyTransition(change)] as const;
}

const ruleSaved = { permission: { from: '1', to: '2' } };

// The last row spreads a snapshot into a new object: its members are equal, yet it is not the
// object that was issued. The folder row adds `/c`, which a saved rule does not explain.
for (const [name, after, saved, isApproved] of [
  ['the rule that its card saved', policy({ permission: '2' }), ruleSaved, true],
  ['a rule saved elsewhere', policy({ permission: '3' }), ruleSaved, false],
  ['a rule and a new script hook', policy({ permission: '2', scripts: '2' }), ruleSaved, false],
  ['a rule and a new hook', policy({ permission: '2', hooks: '2' }), ruleSaved, false],
  ['a folder opened elsewhere', policy({ folders: ['/c', '/a', '/b'] }), ruleSaved, false],
  ['a policy that nobody read', { ...policy({ permission: '2' }) }, ruleSaved, false],
] as const) {
  test(`an allowed call ${isApproved ? 'outlives' : 'ends with'} ${name}`, () => {
    const [first, second] = approve(after, saved);
    // The second answer is null in every row, also after an approval.
    assert.deepEqual([first !== null, second], [isApproved, null]);
    if (first) assert.equal(detailsOfPolicyTransition(first)?.currentEpoch, after.epoch);
  });
}

test('the same policy has the same epoch, in whatever order its folders stand', () => {
  // Here `/a` stands twice and the order differs, yet the epoch stays the same.
  assert.equal(policy().epoch, policy({ folders: ['/a', '/b', '/a'] }).epoch);
  assert.notEqual(policy().epoch, policy({ folders: ['/a'] }).epoch);
});

test('a call is told by what it reaches, or by its tool', () => {
  const affected = (canonicalTargets: string[]) =>
    deriveActionEffects({ category: 'write', source: 'builtin', toolName: 'note', canonicalTargets }).affectedResources;
  assert.deepEqual(affected([]), ['tool:builtin:note']);
  assert.deepEqual(affected(['/a', ' ', '/a', '/b']), ['/a', '/b']);
  // Of twelve targets, eight are kept.
  assert.equal(affected(Array.from({ length: 12 }, (_, i) => `/${i}`)).length, 8);
  // The path has 311 characters and is cut to 160. Its end survives, so the file name can still be
  // read.
  const [long] = affected([`/${'x'.repeat(300)}/notes.txt`]);
  assert.ok(long!.length === 160 && long!.endsWith('/notes.txt'));
});
