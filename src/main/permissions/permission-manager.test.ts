/*
 * Checks how PermissionManager issues, rechecks, resolves and voids decisions, through its public
 * methods. The tests make their managers with managerOf, issue decisions mostly with write, and
 * compare the pair of decision and reason code that codeOf joins into one string. noteChildSession
 * and withholdSessionAuthority take no manager, so what they note is not bound to the manager of
 * one test; a new test had better use session ids of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserOriginScope } from '../../shared/approval.ts';
import { bindRemoteControllerToSession } from '../../shared/remote-controller.ts';
import { noteToolResultsReturnedToModel, runWithHostTerminalTurn } from '../conversation/turn/host-terminal-turn.ts';
import type { JudgeEvidence, PermissionContext, PermissionDecision, ReviewerDispatchResult } from './contracts.ts';
import type { PermissionManager } from './permission-manager.ts';
import { managerOf, PROJECT } from './permission-manager.fixture.ts';
import { noteChildSession, withholdSessionAuthority } from './session-families.ts';

/**
 * The plainest call that needs an answer: a built-in write without an intent. A sessionId in the
 * context replaces 's'.
 */
const write = (manager: PermissionManager, context: PermissionContext = {}) =>
  manager.checkDetailed('note', 'builtin', 'write', {}, { sessionId: 's', ...context });

/**
 * Complete evidence of an active judge who allows. The tests change single fields of it, so that
 * each case differs from a passing review in one point.
 */
const judged: JudgeEvidence = {
  judged: true,
  decision: 'allow',
  mode: 'active',
  applied: true,
  source: 'judge',
  rationale: '',
  breakerTripped: false,
};
const reviewOf = (change: Partial<ReviewerDispatchResult> = {}): ReviewerDispatchResult => ({
  verdict: { level: 'low', reason: '' },
  outcome: 'fresh',
  cacheReason: 'miss-not-found',
  judge: judged,
  ...change,
});

/**
 * In auto mode a write waits for a review, which resolveReviewedPermission needs; a write from a
 * manager in its initial mode is not accepted there.
 */
const inAuto = () => {
  const manager = managerOf();
  manager.setMode('auto');
  return manager;
};

const codeOf = ({ decision, reasonCode }: PermissionDecision) => `${decision} ${reasonCode}`;

test('a decision counts once, and only the very one that was issued', () => {
  const manager = managerOf();
  const decision = write(manager);
  // The copy has the same fields and still throws, because the object itself is what counts.
  assert.throws(() => manager.recheckPermission({ ...decision }), { code: 'permission-contract' });
  // A recheck spends the decision it was given and issues another, which is why the second recheck
  // of the old one throws while the new one can still be resolved.
  const again = manager.recheckPermission(decision);
  assert.equal(codeOf(again), 'ask file-write');
  assert.throws(() => manager.recheckPermission(decision), /requires an issued pipeline request/);
  assert.equal(codeOf(manager.resolveRememberedPermission(again, 'as before')), 'allow remembered-approval');
});

// Each change raises the policy generation. An empty rule list set over an empty one does so too,
// since setRules compares nothing.
for (const [name, change] of [
  ['the mode', (manager: PermissionManager) => manager.setMode('strict')],
  ['a rule', (manager: PermissionManager) => manager.setRules([])],
  [
    'a floor',
    (manager: PermissionManager) => manager.addFloorSessionGrant('s', { code: 'sandbox-unavailable', reason: '' }),
  ],
] as const) {
  test(`whatever was decided before ${name} changed no longer runs`, () => {
    const manager = inAuto();
    // One decision still waits for its review and the other is already allowed; the change must
    // void both.
    const waiting = write(manager);
    const allowed = manager.resolveReviewedPermission(write(manager), reviewOf());
    assert.equal(codeOf(allowed), 'allow reviewer-allow');
    change(manager);
    assert.equal(codeOf(manager.recheckPermission(allowed)), 'deny policy-changed');
    assert.equal(codeOf(manager.resolveReviewedPermission(waiting, reviewOf())), 'deny policy-changed');
  });
}

// Only the low risk that a person must allow differs in its verdict from an allowed review. The
// shadow judge says deny, yet its answer was not applied and so does not stop the call.
for (const [name, review, expected] of [
  ['a medium risk', reviewOf({ verdict: { level: 'medium', reason: '' } }), 'allow reviewer-allow'],
  [
    'a low risk that a person must allow',
    reviewOf({ verdict: { level: 'low', reason: '', requiresExplicitApproval: true } }),
    'ask reviewer-human-required',
  ],
  ['a judge who would ask', reviewOf({ judge: { ...judged, decision: 'ask' } }), 'ask reviewer-human-required'],
  ['a judge who fell back', reviewOf({ judge: { ...judged, fallback: 'timeout' } }), 'ask reviewer-human-required'],
  [
    'a judge who only watches',
    reviewOf({ judge: { ...judged, decision: 'deny', mode: 'shadow', applied: false } }),
    'allow reviewer-allow',
  ],
  [
    'nobody',
    reviewOf({ outcome: 'unavailable', judge: { judged: false, skip: 'judge-off' } }),
    'ask reviewer-human-required',
  ],
] as const) {
  test(`a call reviewed by ${name}: ${expected}`, () => {
    const manager = inAuto();
    const decision = write(manager);
    assert.equal(decision.reviewer?.route, 'foreground-auto');
    const reviewed = manager.resolveReviewedPermission(decision, review);
    assert.equal(codeOf(reviewed), expected);
    assert.equal(reviewed.reviewer?.outcome, review.outcome);
    // The outcome must survive the recheck before the run, not just stand on the first answer.
    assert.equal(manager.recheckPermission(reviewed).reviewer?.outcome, review.outcome);
  });
}

test('a review without valid evidence decides nothing and spends nothing', () => {
  const manager = inAuto();
  const decision = write(manager);
  const judge = { ...judged, source: 'other' } as unknown as JudgeEvidence;
  assert.throws(() => manager.resolveReviewedPermission(decision, reviewOf({ judge })), /valid judge evidence/);
  // The failed attempt left the decision unspent: the same object can still be rechecked.
  assert.equal(codeOf(manager.recheckPermission(decision)), 'ask review-required');
  // Outside auto mode the write was never meant for a reviewer, so even a valid review cannot
  // resolve it.
  const unasked = write(managerOf());
  assert.throws(() => manager.resolveReviewedPermission(unasked, reviewOf()), /requires an issued pipeline request/);
});

const tab: BrowserOriginScope = {
  kind: 'browser-origin',
  origin: 'https://a.test',
  tabOpener: 'user',
  tabId: 't',
  documentId: 1,
  controlGeneration: 1,
};

test("the user's own surfaces are decided as they answered for each of them, in this conversation", () => {
  // Compares by identity, so that only the very object tab counts as issued and the copy further
  // down is refused.
  const manager = managerOf({ isIssuedBrowserScope: (scope) => scope === tab, settingsError: () => undefined });
  const onTab = (context: PermissionContext = {}) =>
    codeOf(
      manager.checkDetailed('click', 'builtin', 'write', {}, { sessionId: 's', userOwnedBrowser: tab, ...context }),
    );
  assert.equal(onTab(), 'ask user-owned-surface-ask');
  // An answer for the terminal must not open the browser.
  manager.setUserOwnedSurfaceChoice('s', 'host-terminal', 'allow');
  assert.equal(onTab(), 'ask user-owned-surface-ask');
  manager.setUserOwnedSurfaceChoice('s', 'browser', 'allow');
  assert.equal(onTab(), 'allow user-owned-surface-allow');
  assert.equal(onTab({ userOwnedBrowser: { ...tab } }), 'deny invalid-browser-scope');
  // A blank session id is refused outright, since no conversation could have given the answer.
  assert.equal(onTab({ sessionId: ' ' }), 'deny user-owned-session');
  // The stored 'allow' is still there, but with authority withheld the choice reads as 'ask'
  // again.
  withholdSessionAuthority('s');
  assert.equal(onTab(), 'ask user-owned-surface-ask');
});

test("commands go into the user's terminal only in their own turn, and are asked once it has seen outside content", async () => {
  const manager = managerOf();
  manager.setUserOwnedSurfaceChoice('pane', 'host-terminal', 'allow');
  const turn = { sessionId: 'pane', turnId: 'one' };
  // A call that meets every condition of the turn; the cases below each break one by overriding
  // the context.
  const type = (context: PermissionContext = {}) =>
    manager.checkDetailed(
      'type',
      'builtin',
      'shell',
      { command: 'ls' },
      {
        sessionId: 'pane',
        trustOrigin: 'llm-tool-arg',
        hostTerminalTurn: turn,
        ...context,
      },
    );
  // The surface is already allowed, but no turn is running yet.
  assert.equal(codeOf(type()), 'deny host-terminal-turn');
  await runWithHostTerminalTurn(turn, () => {
    assert.equal(codeOf(type()), 'allow user-owned-surface-allow');
    assert.equal(codeOf(type({ headless: true })), 'deny host-terminal-turn');
    // Content from outside is refused as long as no tool result has gone back to the model in this
    // turn.
    assert.equal(codeOf(type({ trustOrigin: 'file-content' })), 'deny host-terminal-turn');
    assert.equal(codeOf(type({ hostTerminalTurn: { ...turn, turnId: 'two' } })), 'deny host-terminal-turn');
    // From here on the turn counts as having seen outside content, so the same origin leads to a
    // question instead of a refusal.
    noteToolResultsReturnedToModel();
    const asked = type({ trustOrigin: 'file-content' });
    assert.equal(codeOf(asked), 'ask other-principal');
    assert.equal(asked.forceModal, true);
  });
});

test('a remote controller decides nothing outside the conversation that it is bound to', () => {
  const manager = managerOf();
  const authority = bindRemoteControllerToSession({ kind: 'tailnet-controller', actorId: 'a' }, 's');
  assert.equal(codeOf(write(manager, { remoteControllerAuthority: authority })), 'ask file-write');
  // A copy with equal fields is not bound; only the object that bindRemoteControllerToSession
  // returned is accepted.
  assert.equal(
    codeOf(write(manager, { remoteControllerAuthority: { ...authority } })),
    'deny remote-controller-unbound',
  );
});

test('nothing runs while the stored policy cannot be read', () => {
  let error: string | undefined = 'damaged';
  // The closure is read at each check, so clearing the variable below takes effect without a new
  // manager.
  const manager = managerOf({ settingsError: () => error });
  // The most permissive mode is chosen to show that the unreadable policy and the missing input
  // still win over it.
  manager.setMode('allow');
  assert.equal(codeOf(write(manager)), 'deny policy-unreadable');
  error = undefined;
  assert.equal(codeOf(write(manager)), 'allow allow-mode');
  assert.equal(codeOf(manager.checkDetailed('note', 'builtin', 'write', undefined, {})), 'deny missing-input');
});

test('three refusals of the judge in a family of conversations call for a person, until it ends', () => {
  const manager = inAuto();
  noteChildSession('child', 'root');
  // Three different invocation ids, recorded under the root, since that is where the breaker
  // counts for the whole family.
  for (const call of ['a', 'b', 'c']) manager.judgeBreaker.record('root', 'deny', call);
  assert.equal(codeOf(write(manager, { sessionId: 'child' })), 'ask automation-paused');
  // Ending a child leaves the count alone, because it belongs to the root; only ending 'root'
  // clears it.
  manager.endSession('child');
  assert.equal(codeOf(write(manager, { sessionId: 'child' })), 'ask automation-paused');
  manager.endSession('root');
  assert.equal(codeOf(write(manager, { sessionId: 'child' })), 'ask review-required');
});

test('a write inside the project needs no answer when it can be undone', () => {
  const manager = managerOf();
  manager.setMode('default');
  const to = (...paths: string[]) => {
    const targets = paths.map((path) => ({ filePath: path, canonicalPath: path }));
    const intent = { kind: 'edit', paths, cwd: PROJECT, targets } as const;
    // The write is allowed only with a checkpoint to go back to, and requiresCodeCheckpoint tells
    // the runner to make it.
    return write(manager, { projectRulesCwd: PROJECT, canCheckpointWrite: true, intent });
  };
  const inside = to(`${PROJECT}/a`);
  assert.equal(codeOf(inside), 'allow project-write');
  assert.equal(inside.requiresCodeCheckpoint, true);
  // '/work/projects/b' begins with the text '/work/project' but lies outside it. One such path is
  // enough to make the whole call ask.
  assert.equal(codeOf(to(`${PROJECT}/a`, '/work/projects/b')), 'ask file-write');
});
