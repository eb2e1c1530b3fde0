/*
 * Tests that an allowed call can be brought back and started, and that it is refused once a part
 * no longer fits. partsOf collects everything a resume request needs from one sealed call. The
 * first tests carry inputs of different shapes through to the authority entry, and the others swap
 * one part or alter the finished request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHostInvocationStartLease, createStartedInvocationAudit } from './invocation-audit.ts';
import type { RationaleRequiredControl } from './records.ts';
import { createReviewerScopeReevaluation } from './reevaluation.ts';
import { actionOf, authorizedCall, justificationOf, NOW, receiptOf, sealedCall } from './sealed-call.fixture.ts';
import {
  createRationaleExecutionAuthorityEntry,
  createSealedRationaleResumeRequest,
  isValidSealedRationaleResumeRequest,
} from './sealed-resume-request.ts';

/**
 * Everything comes from the same control. The status 'ready' and the reevaluation's outcome
 * 'fresh' have to agree with the ticket that authorizedCall produced.
 */
function partsOf(control: RationaleRequiredControl) {
  const { ticket, hostConsumedAllowOnceReceipt, authorized } = authorizedCall(control);
  const parts = {
    control,
    ticket,
    hostConsumedAllowOnceReceipt,
    rationaleStatus: 'ready',
    response: justificationOf(control),
    reevaluation: createReviewerScopeReevaluation({
      control,
      now: NOW,
      outcome: 'fresh',
      scopeAlignment: 'aligned',
      scopeReasons: ['asked for'],
      reevaluatedVerdict: { level: 'low', reason: 'Asked for.' },
    }),
    currentActionIdentity: control.action,
    currentEligibilityContext: control.eligibilityContext,
    now: NOW,
  } as const;
  return { parts, authorized };
}

/**
 * Wraps 1 in that many arrays: nested(2) is [[1]].
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);

for (const [name, input] of [
  ['short', { command: 'ls' }],
  ['long', { command: 'x'.repeat(130_000) }],
  ['deep', { command: nested(55) }],
] as const) {
  // Each later record holds the input deeper and beside more data: the entry holds the request,
  // which holds the control, which holds the sealed action. An input accepted at sealing must not
  // exceed a limit further on, when the call is already allowed.
  test(`a call with a ${name} input that could be sealed can also be started`, () => {
    const { parts, authorized } = partsOf(sealedCall({ input }));
    const resumeRequest = createSealedRationaleResumeRequest(parts);
    const startLease = createHostInvocationStartLease({ authorized, now: NOW });
    // This validates the request again by rebuilding it, so the large input goes through the
    // checks more than once.
    const entry = createRationaleExecutionAuthorityEntry({
      ...parts,
      resumeRequest,
      authorizedInvocationAudit: authorized,
      hostInvocationStartLease: startLease,
      startedInvocationAudit: createStartedInvocationAudit({ authorized, startLease, now: NOW }),
    });
    assert.equal(entry.resumeRequest.control.sealedAction.toolUseId, entry.toolUseId);
  });
}

const { parts } = partsOf(sealedCall());
const { control, response } = parts;
const request = createSealedRationaleResumeRequest(parts);

// The messages show which check refuses. A null reevaluation is acceptable by itself and fails
// only against the ticket's outcome; a failed status likewise disagrees with a ticket that says
// ready, before the response is looked at.
for (const [change, message] of [
  [{ currentActionIdentity: actionOf(control.anchor.anchorId, { command: 'ls' }) }, /does not match sealed action/],
  [{ currentEligibilityContext: { ...control.eligibilityContext, headless: true } }, /invalid, expired, or stale/],
  [{ hostConsumedAllowOnceReceipt: receiptOf(sealedCall()) }, /receipt binding mismatch/],
  [{ reevaluation: null }, /allow-once ticket binding mismatch/],
  [{ rationaleStatus: 'failed', response: null }, /allow-once ticket binding mismatch/],
  [{ response: { ...response, round: 2 as 1 } }, /invalid rationale response/],
] as const) {
  test(`an allowed call does not come back changed: ${message}`, () => {
    assert.throws(() => createSealedRationaleResumeRequest({ ...parts, ...change }), message);
  });
}

test('a request counts only unaltered, and with the receipt that it was made for', () => {
  // By default it presents the receipt that the request was made with, so each assertion changes
  // either the request or the receipt.
  const isValid = (presented: unknown, receipt = parts.hostConsumedAllowOnceReceipt) =>
    isValidSealedRationaleResumeRequest(presented, control.action, control.eligibilityContext, receipt, NOW);
  // A clone passes because requests are compared by content, not by identity.
  assert.ok(isValid(structuredClone(request)));
  assert.ok(!isValid({ ...request, response: { ...response, rationale: 'Because.', extra: 1 } }));
  assert.ok(!isValid({ ...request, directToolExecute: 'allowed' }));
  assert.ok(!isValid({ ...request, extra: 1 }));
  // This receipt belongs to the same control but has an id of its own, and the request names the
  // other one.
  assert.ok(!isValid(request, receiptOf(control)));
});
