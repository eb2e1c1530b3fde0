/*
 * Checks how the second look at a call is built and validated, and that what is shown of a ticket
 * agrees with what happened to it. One sealed control and two reevaluations of it, one fresh and
 * one timed out, are made when the module loads and are shared by the tests. Invalid records are
 * made by spreading a valid one and changing a single member, so a refusal can be put down to that
 * member.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createReviewerScopeReevaluation,
  isReviewerAutoApproveEligible,
  validateReviewerScopeReevaluation,
} from './reevaluation.ts';
import {
  justificationOf,
  NOW,
  sealedCall,
  type Step,
  ticketAfter,
  TO_REVIEWER_APPROVAL,
} from './sealed-call.fixture.ts';
import { createRationaleUiAuditProjection, isValidRationaleUiAuditProjection } from './ui-audit-projection.ts';

const control = sealedCall();
/**
 * Lower than the first verdict of the sealed call, which is high, so that the new and the
 * effective verdict can be told apart.
 */
const medium = { level: 'medium', reason: 'The user asked for it.' } as const;
const seen = {
  outcome: 'fresh',
  scopeAlignment: 'aligned',
  scopeReasons: ['asked for'],
  reevaluatedVerdict: medium,
} as const;
const fresh = createReviewerScopeReevaluation({ control, now: NOW, ...seen });
const timeout = createReviewerScopeReevaluation({ control, now: NOW, outcome: 'timeout' });

test('a second look can allow a call, but never lowers the first verdict', () => {
  assert.deepEqual([isReviewerAutoApproveEligible(fresh), fresh.effectiveVerdict.level], [true, 'high']);
  assert.deepEqual([isReviewerAutoApproveEligible(timeout), timeout.scopeReasons], [false, ['reviewer-timeout']]);
  // A structured clone is neither the same object nor frozen, so this passes only if validation
  // goes by content.
  assert.ok(validateReviewerScopeReevaluation(structuredClone(fresh), control, NOW));
  // Would bring the effective verdict down from high to medium, which the rebuilt record doesn't
  // bear out.
  assert.ok(!validateReviewerScopeReevaluation({ ...fresh, effectiveVerdict: medium }, control, NOW));
  // A reevaluation counts only for the control it was made from, not for another sealed call.
  assert.ok(!validateReviewerScopeReevaluation(fresh, sealedCall(), NOW));
});

// The messages are matched because each of these cases throws a TypeError, and one could otherwise
// pass for the wrong reason. The last has nine reasons, one more than MAX_REASONS allows.
for (const [review, message] of [
  [{ outcome: 'cache' }, /cache and approval-memory are forbidden/],
  [{ outcome: 'timeout', scopeAlignment: 'aligned' }, /must use sealed modal fallback/],
  [{ outcome: 'fresh' }, /requires reviewer-owned scope and verdict/],
  [{ ...seen, scopeReasons: Array(9).fill('x') }, /^scopeReasons exceeds list bounds$/],
] as const) {
  test(`a second look is refused: ${message}`, () => {
    // The cast brings values past the compiler that the types exclude, such as 'cache', so that
    // the run-time check is what refuses them.
    const read = () => createReviewerScopeReevaluation({ control, now: NOW, ...(review as { outcome: 'fresh' }) });
    assert.throws(read, { name: 'TypeError', message });
  });
}

const response = justificationOf(control);
/**
 * A round without the expected call, and therefore without a second look.
 */
const silent: Step[] = [
  'request-rationale',
  ['rationale-failed', { generationOutcome: 'missing-rationale-call', reevaluationOutcome: null }],
];
const allowed = {
  control,
  now: NOW,
  ticket: ticketAfter(control, ...TO_REVIEWER_APPROVAL),
  response,
  reevaluation: fresh,
};

test('what is shown of a justified call is what happened', () => {
  const approved = createRationaleUiAuditProjection({ ...allowed, autoApproved: true });
  assert.deepEqual([approved.suggestion, approved.terminalReason], ['They asked for it.', 'allowed-once']);
  const unexplained = createRationaleUiAuditProjection({
    control,
    now: NOW,
    ticket: ticketAfter(control, ...silent),
    response: null,
    reevaluation: null,
  });
  assert.deepEqual(unexplained.scopeReasons, ['rationale-generation-missing-rationale-call']);
  for (const [projection, change] of [
    [approved, { effectiveVerdict: { level: 'low', reason: 'fine' } }],
    [approved, { terminalReason: null }],
    [approved, { modalFallbackRequired: true }],
    [unexplained, { suggestion: 'fine' }],
    [unexplained, { autoApproved: true }],
  ] as const) {
    // The unchanged copy has to pass first, or the refusal on the next line would prove nothing
    // about the change.
    assert.ok(isValidRationaleUiAuditProjection(structuredClone(projection)));
    assert.ok(!isValidRationaleUiAuditProjection({ ...projection, ...change }), JSON.stringify(change));
  }
});

/**
 * Stops where the user is asked, so a claim that this ticket was approved automatically is false.
 */
const asked = ticketAfter(control, 'request-rationale', 'rationale-ready', 'prompt-user');
// Each change is laid over the input of a ticket that the reviewer approved. The timed-out
// reevaluation is valid in itself and fails only because it doesn't match that ticket.
for (const [change, message] of [
  [{ ticket: asked, autoApproved: true }, /auto-approved projection requires/],
  [{ reevaluation: timeout }, /ticket\/action projection mismatch/],
  [{ response: null }, /ready projection requires sealed rationale response/],
  [{ ticket: ticketAfter(control), reevaluation: null }, /requires ready or failed rationale status/],
] as const) {
  test(`nothing false is shown: ${message}`, () => {
    assert.throws(() => createRationaleUiAuditProjection({ ...allowed, ...change }), message);
  });
}
