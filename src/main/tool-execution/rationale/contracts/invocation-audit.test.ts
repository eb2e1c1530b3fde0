/*
 * Follows one permission from its consumed receipt through lease and start to a completed record,
 * then tries receipts that must not count. The records are built once when the module loads and
 * shared by the tests; the refused variants are spread copies or separately built records, so no
 * case changes what another one reads.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  applyInvocationAuditEvent,
  assertHostConsumedAllowOnceReceipt,
  assertInvocationAuditRecord,
  assertInvocationStartLeaseBinding,
  assertTerminalInvocationLeaseBinding,
  createHostInvocationStartLease,
  createInvocationAuditEvent,
  createStartedInvocationAudit,
} from './invocation-audit.ts';
import { authorizedCall, NOW, receiptOf, sealedCall, ticketAfter } from './sealed-call.fixture.ts';

const { control, ticket, hostConsumedAllowOnceReceipt: receipt, authorized } = authorizedCall();
const startLease = createHostInvocationStartLease({ authorized, now: NOW });
const started = createStartedInvocationAudit({ authorized, startLease, now: NOW });
const completed = applyInvocationAuditEvent(started, createInvocationAuditEvent(started, 'complete'));

test('one permission leads to one start with one end', () => {
  assert.deepEqual(
    [started.state, started.version, completed.state, completed.version],
    ['started', 1, 'completed', 2],
  );
  assertTerminalInvocationLeaseBinding(completed, startLease);
  // Made from the same authorized record at the same time, this lease differs from the first in
  // its random id alone. That is enough for the terminal record to refuse it.
  const other = createHostInvocationStartLease({ authorized, now: NOW });
  // A clock one millisecond behind `startedAt` already refuses the lease. The last two rows keep a
  // valid shape and break only the tie between members: 'started' goes with version 1, not 2, and
  // 'authorized' needs a null lease id, which the copied started record does not have.
  for (const [refused, message] of [
    [() => assertTerminalInvocationLeaseBinding(completed, other), /terminal invocation audit lease binding mismatch/],
    [() => assertInvocationStartLeaseBinding(startLease, authorized, NOW - 1), /start CAS lease binding mismatch/],
    [() => assertInvocationStartLeaseBinding(startLease, authorizedCall().authorized, NOW), /lease binding mismatch/],
    [() => createInvocationAuditEvent(authorized, 'crash-recovery'), /requires a started lease/],
    [() => createInvocationAuditEvent(completed, 'fail'), /requires a started lease/],
    [() => assertInvocationAuditRecord({ ...started, version: 2 }), /state\/version\/lease mismatch/],
    [
      () => assertInvocationAuditRecord({ ...started, state: 'authorized', version: 0 }),
      /state\/version\/lease mismatch/,
    ],
  ] as const) {
    assert.throws(refused, { message });
  }
});

const denied = ticketAfter(control, 'request-rationale', 'rationale-ready', 'prompt-user', 'deny');
const byUser = ticketAfter(control, 'request-rationale', 'rationale-ready', 'prompt-user', 'allow-once');
// The third entry of a row is the ticket that the receipt is checked against, so the denied row
// fails on the state of its ticket even where receipt and ticket agree.
for (const [name, presented, its] of [
  ['from before the request', { ...receipt, consumedAt: NOW - 1 }, ticket],
  ['from the future', { ...receipt, consumedAt: NOW + 1 }, ticket],
  ['of another call', receiptOf(sealedCall()), ticket],
  ['of a ticket that was denied', receiptOf(control, denied), denied],
  ['whose ticket changed', { ...receipt, ticket: { ...byUser, rationaleStatus: 'failed' } }, ticket],
] as const) {
  test(`a permission does not count ${name}`, () => {
    // The untouched receipt has to pass first. Otherwise the refusal below could come from a
    // control that is refused for every receipt.
    assertHostConsumedAllowOnceReceipt(receipt, control, ticket, NOW);
    const read = () => assertHostConsumedAllowOnceReceipt(presented, control, its, NOW);
    assert.throws(read, /host consumed allow-once receipt binding mismatch/);
  });
}
