/*
 * Tests how a typed request becomes an anchor, when a model may argue for a refused call, and what
 * keeps a sealed call valid. The cases follow the order in which a control is built: anchor,
 * eligibility, batch disposition, round reservation, then the sealed control itself. Most tables
 * start from one valid value and change a single thing, so a failing row points at the rule it
 * names. Time is passed in as a number, mostly NOW or the anchor's own expiry, so the tests do not
 * depend on the clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { InMemoryHostAnchorRoundCasStore } from './anchor-round.ts';
import type { RationaleRequiredControl } from './records.ts';
import { createRequestAnchor, isValidRequestAnchor } from './request-anchor.ts';
import {
  createRationaleExecutorControlOutcome,
  isRationaleEligible,
  isValidRationaleRequiredControl,
} from './required-control.ts';
import { actionOf, anchorAt, NOW, refusedByReviewer, sealedCall } from './sealed-call.fixture.ts';
import { createTriggeringBatchDisposition, isValidTriggeringBatchDisposition } from './triggering-batch.ts';

/**
 * Complete except for the text, so each row below adds rawIntent and spoils at most one other
 * member.
 */
const typed = { inputOrigin: 'user-keyboard', sessionId: 's', turnId: 't', inputMessageId: 'm', now: NOW };

for (const [name, input] of [
  ['a command', { ...typed, rawIntent: ' \u200B/clear' }],
  ['a text without anything to see', { ...typed, rawIntent: ' \u200B\n' }],
  ['a text that came from elsewhere', { ...typed, inputOrigin: 'queue-auto', rawIntent: 'Go on.' }],
  ['a turn without an id', { ...typed, turnId: ' ', rawIntent: 'Go on.' }],
] as const) {
  // A refusal is null, not an exception. The command row puts a space and a zero-width space
  // before the slash, so a check of the first character alone would miss it.
  test(`nothing can be justified by ${name}`, () => assert.equal(createRequestAnchor(input), null));
}

test("a request's digest is that of the text as typed, whatever its line ends", () => {
  const digest = (rawIntent: string) => createRequestAnchor({ ...typed, rawIntent })!.intentDigest;
  // Only line ends are evened out: CRLF and LF give one digest, while a single trailing space
  // gives another.
  assert.equal(digest('a\r\nb'), digest('a\nb'));
  assert.notEqual(digest('a'), digest('a '));
});

test('a request stands until the moment at which it expires', () => {
  const anchor = anchorAt(NOW);
  // The period is half open. NOW is the first valid moment, expiresAt - 1 the last, and expiresAt
  // itself is already too late.
  const validAt = [NOW - 1, NOW, anchor.expiresAt - 1, anchor.expiresAt].map((now) =>
    isValidRequestAnchor(anchor, now),
  );
  assert.deepEqual(validAt, [false, true, true, false]);
  // The third argument sets the expiry aside, which is what a call allowed in time depends on.
  assert.ok(isValidRequestAnchor(anchor, anchor.expiresAt, true));
});

/**
 * Meets every condition of isRationaleEligible. It has no humanApprovalControl, so the anchor has
 * to be valid at `now` by itself, and the row with an expired request must fail.
 */
const eligible = {
  permission: refusedByReviewer,
  anchor: anchorAt(NOW),
  invocationTrustOrigin: 'llm-tool-arg',
  rationaleProvenance: { startedFromUserKeyboard: true, taint: 'none' },
  headless: false,
  forceModal: false,
  approvalReasonPrefix: null,
  now: NOW,
} as const;
const { reviewer } = refusedByReviewer;

for (const [name, change, expected] of [
  ['what the reviewer refused', {}, true],
  ['what a rule asks about', { permission: { ...refusedByReviewer, reasonCode: 'rule-ask' } }, false],
  ['what a person must answer', { permission: { ...refusedByReviewer, forceModal: true } }, false],
  [
    'what no reviewer has seen',
    { permission: { ...refusedByReviewer, reviewer: { ...reviewer!, outcome: 'error' } } },
    false,
  ],
  ['what came from a file', { invocationTrustOrigin: 'file-content' }, false],
  [
    'a turn with foreign text',
    { rationaleProvenance: { startedFromUserKeyboard: true, taint: 'external-content' } },
    false,
  ],
  ['an expired request', { now: eligible.anchor.expiresAt }, false],
  ["another agent's question", { approvalReasonPrefix: '[Sub-Agent]' }, false],
] as const) {
  test(`a model may ${expected ? '' : 'not '}argue for ${name}`, () => {
    // The spread is shallow: a row that touches permission or reviewer has to bring the whole
    // nested object, or the other conditions would fail too and hide the one under test.
    assert.equal(isRationaleEligible({ ...eligible, ...change }), expected);
  });
}

const batch = (original: readonly string[], triggering: string, completed: readonly string[]) =>
  createTriggeringBatchDisposition({
    batchId: 'b',
    originalToolUseIds: original,
    triggeringToolUseId: triggering,
    completedToolUseIds: completed,
  });
const ids = (count: number) => Array.from({ length: count }, (_, i) => `id${i}`);

test('of a batch, what neither ran nor waits is cancelled', () => {
  // The batch is a, b, c. With a completed and b as the trigger, c is the one left over.
  const disposition = batch(['a', 'b', 'c'], 'b', ['a']);
  assert.deepEqual(disposition.cancelledUnexecutedToolUseIds, ['c']);
  assert.ok(isValidTriggeringBatchDisposition(structuredClone(disposition)));
  // The cancelled list follows from the other three members, so a record that leaves c out
  // contradicts itself.
  assert.ok(!isValidTriggeringBatchDisposition({ ...disposition, cancelledUnexecutedToolUseIds: [] }));
  // 64 ids are accepted. With the last one as trigger and the 63 before it completed, nothing is
  // left to cancel.
  assert.equal(batch(ids(64), 'id63', ids(63)).cancelledUnexecutedToolUseIds.length, 0);
  // Refused in turn: completed ids out of batch order, one of them after the trigger; the trigger
  // counted as completed; a duplicate id; a trigger from outside the batch; and 65 ids, one more
  // than the size accepted above.
  for (const refused of [
    () => batch(['a', 'b', 'c'], 'b', ['c', 'a']),
    () => batch(['a', 'b'], 'b', ['b']),
    () => batch(['a', 'a'], 'a', []),
    () => batch(['a'], 'b', []),
    () => batch(ids(65), 'id0', []),
  ]) {
    assert.throws(refused, TypeError);
  }
});

test('a request has one round for each call, and it goes to the first action', () => {
  const rounds = new InMemoryHostAnchorRoundCasStore();
  const anchor = anchorAt(NOW);
  const triggeringBatchDisposition = batch(['a'], 'a', []);
  const reserve = (command: string, now = NOW) =>
    rounds.tryReserve({
      anchor,
      action: actionOf(anchor.anchorId, { command }),
      triggeringBatchDisposition,
      round: 1,
      now,
    });
  const first = reserve('ls');
  // Strict equality on objects compares identity, so repeating a reservation for the same action
  // must return the very same receipt and not a second one.
  assert.equal(reserve('ls'), first);
  // The anchor's round already belongs to `ls`, so another action gets null even though the
  // request has not expired.
  assert.equal(reserve('rm'), null);
  // A receipt is recognised by its content: a clone counts as current, and the same receipt with
  // another nonce does not.
  assert.ok(rounds.isCurrentReservation(structuredClone(first)));
  assert.ok(!rounds.isCurrentReservation({ ...first, nonce: crypto.randomUUID() }));
  assert.throws(() => reserve('ls', anchor.expiresAt), /invalid anchor-round CAS reservation input/);
  // Closing returns how many rounds were dropped. anchorAt uses the session id 'session', so
  // 'other' drops none, and afterwards the receipt is no longer current.
  assert.deepEqual([rounds.closeSession('other'), rounds.closeSession('session')], [0, 1]);
  assert.ok(!rounds.isCurrentReservation(first));
});

const control = sealedCall();

/**
 * Each change is made to a mutable clone. Some leave every part well formed, such as the milder
 * verdict, and are noticed only because the control built anew from its parts has another
 * invocationDigest or lacks the added member.
 */
const changes: Record<string, (copy: any) => void> = {
  'another input': ({ sealedAction }) => (sealedAction.finalInput.command = 'rm -r /'),
  'another original input': ({ sealedAction }) => (sealedAction.originalInput.command = 'ls'),
  'a milder verdict': ({ initialVerdict }) => (initialVerdict.level = 'low'),
  'another target': ({ action }) => (action.canonicalTargets = ['/']),
  'another context': ({ eligibilityContext }) => (eligibilityContext.headless = true),
  'another ticket': (copy) => (copy.ticketId = crypto.randomUUID()),
  'a member more': (copy) => (copy.extra = 1),
  'a member more of the sealed call': ({ sealedAction }) => (sealedAction.extra = 1),
};

for (const [name, change] of Object.entries(changes)) {
  test(`a sealed call does not pass with ${name}`, () => {
    const copy = structuredClone(control) as RationaleRequiredControl;
    // The same object is checked before and after the change. A positive answer remembered for a
    // mutable copy would make the second check pass wrongly.
    assert.ok(isValidRationaleRequiredControl(copy, { now: NOW }));
    change(copy);
    assert.ok(!isValidRationaleRequiredControl(copy, { now: NOW }));
  });
}

test('after its request expired, a sealed call passes only to be executed', () => {
  const now = control.anchor.expiresAt;
  assert.ok(!isValidRationaleRequiredControl(control, { now }));
  assert.ok(isValidRationaleRequiredControl(control, { now, mode: 'execution' }));
  // Differs from the sealed context in forceModal alone. The request is still in time here, so it
  // is the context that refuses.
  const currentEligibilityContext = { headless: false, forceModal: true, approvalReasonPrefix: null };
  assert.ok(!isValidRationaleRequiredControl(control, { now: NOW, currentEligibilityContext }));
  // Handing the control to the executor uses the strict check, so the moment of expiry is already
  // too late.
  assert.throws(() => createRationaleExecutorControlOutcome(control, now), /invalid or expired rationale control/);
  assert.ok(isValidRationaleRequiredControl(createRationaleExecutorControlOutcome(control, NOW).control, { now: NOW }));
});
