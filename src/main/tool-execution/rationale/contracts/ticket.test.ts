/*
 * Walks a ticket down whole roads of events and checks where each one ends. A road is a list of
 * steps played by ticketAfter from a fresh ticket of one shared sealed call; its end is either a
 * state, status and reason joined by slashes, or a pattern for the error that stops it. Two
 * further groups leave the roads: one applies an event made for another call, the other spreads
 * illegal changes over a pending ticket and hands the result to the record check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sealedCall, type Step, ticketAfter } from './sealed-call.fixture.ts';
import { applyRationaleTicketEvent, assertRationaleTicketStateRecord, createRationaleTicketEvent } from './ticket.ts';

const control = sealedCall();
/**
 * The parameters are any so that the table can also hold pairs the contract refuses, such as
 * 'accepted-rationale' with 'fresh', which belongs to a ready rationale and not to a failed one.
 */
const failed = (generationOutcome: any, reevaluationOutcome: any): Step => [
  'rationale-failed',
  { generationOutcome, reevaluationOutcome },
];
const timedOut = failed('generation-timeout', null);

/**
 * A step that is a bare name uses the event's default outcomes, so a bare 'rationale-failed' ends
 * in a mismatch, having none to bring.
 */
const roads: [Step[], string | RegExp][] = [
  [['request-rationale', 'rationale-ready', 'reviewer-authorize-once'], 'allowed_once/ready/allowed-once'],
  [['request-rationale', 'rationale-ready', 'prompt-user', 'allow-once'], 'allowed_once/ready/allowed-once'],
  [['request-rationale', timedOut, 'prompt-user', 'deny'], 'denied/failed/user-deny'],
  [['request-rationale', failed('accepted-rationale', 'timeout')], 'rationale_failed/failed/null'],
  [['abort'], 'cancelled/not-requested/caller-abort'],
  [['request-rationale', 'stale-replay'], 'rejected/pending/stale-replay'],
  [['allow-once'], /^invalid rationale ticket transition: review_required:allow-once$/],
  [['request-rationale', timedOut, 'reviewer-authorize-once'], /transition: rationale_failed:reviewer-authorize-once/],
  [['request-rationale', timedOut, 'allow-once'], /transition: rationale_failed:allow-once/],
  [['request-rationale', 'rationale-ready', 'prompt-user', 'reviewer-authorize-once'], /user_pending:reviewer/],
  [['expire', 'expire'], /^terminal rationale ticket rejects every event$/],
  [['request-rationale', 'rationale-failed'], /^rationale ticket event\/outcome mismatch$/],
  [['request-rationale', failed('accepted-rationale', 'fresh')], /event\/outcome mismatch/],
  [['request-rationale', failed('generation-timeout', 'error')], /event\/outcome mismatch/],
];

for (const [steps, end] of roads) {
  const names = steps.map((step) =>
    typeof step === 'string' ? step : `${step[0]} (${Object.values(step[1]).join()})`,
  );
  test(`a ticket after ${names.join(', ')}`, () => {
    // The pattern is matched against the message, so a road that fails for another reason than the
    // expected one does not pass.
    if (end instanceof RegExp) return assert.throws(() => ticketAfter(control, ...steps), { message: end });
    const { state, rationaleStatus, terminalReason } = ticketAfter(control, ...steps);
    assert.equal(`${state}/${rationaleStatus}/${terminalReason}`, end);
  });
}

test('an event moves only the ticket of its own call', () => {
  const event = createRationaleTicketEvent(sealedCall(), 'request-rationale');
  assert.throws(() => applyRationaleTicketEvent(ticketAfter(control), event), /ticket\/action\/event binding mismatch/);
});

/**
 * The base is a valid record with status 'pending' and null outcomes, so each refusal below comes
 * from the change alone. 'toString' shows that a name inherited from Object.prototype does not
 * count as a state.
 */
const pending = ticketAfter(control, 'request-rationale');
for (const [change, message] of [
  [{ state: 'allowed_once', terminalReason: 'allowed-once' }, /requires a reviewed rationale status/],
  [{ state: 'cancelled', terminalReason: 'user-deny' }, /terminal state\/reason mismatch/],
  [{ state: 'rationale_ready' }, /^invalid rationale_ready status$/],
  [{ rationaleStatus: 'ready' }, /outcome mismatch/],
  [{ state: 'toString' }, /invalid rationale ticket binding/],
] as const) {
  test(`a ticket is refused as ${JSON.stringify(change)}`, () => {
    assert.throws(() => assertRationaleTicketStateRecord({ ...pending, ...change }), { name: 'TypeError', message });
  });
}
