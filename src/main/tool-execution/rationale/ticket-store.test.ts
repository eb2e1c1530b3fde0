/*
 * Exercises the in-process ticket store through its public methods and reads the results from its
 * return values and its audit events. storeWithTicket gives each test a fresh store with one
 * ticket, a log of event lines and a switch that makes a chosen event fail. Transitions are made
 * with an expectation taken from the ticket as last seen, so the tests can act on a stale or
 * foreign view by changing one member. Time is passed in as NOW or expiresAt, which keeps the
 * expiry cases independent of the real clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isTicketAuditEvent } from './audit/ticket-audit-event.ts';
import type { RationaleTicketStoreAuditEvent } from './contracts/records.ts';
import { NOW, sealedCall } from './contracts/sealed-call.fixture.ts';
import {
  InProcessRationaleTicketStore,
  type RationaleTicketCasExpectation,
  toRationaleTicketCasExpectation as seen,
} from './ticket-store.ts';

/** A store with one ticket, whose audit can be made to fail at an event. */
function storeWithTicket(control = sealedCall()) {
  const log: string[] = [];
  const fault: { at?: string } = {};
  const store = new InProcessRationaleTicketStore({
    onAudit(event: RationaleTicketStoreAuditEvent) {
      assert.ok(isTicketAuditEvent(event));
      // A line reads like "created null null>review_required": operation, event, then the state
      // before and after. Tests match on this text, and fault.at must equal it in full.
      const line = `${event.operation} ${event.event} ${event.previousState}>${event.state}`;
      // The throw comes before the push, so an event that the audit refused leaves no line in the
      // log.
      if (fault.at === line) throw new Error('disk full');
      log.push(line);
    },
  });
  const { expiresAt } = control.anchor;
  const ticket = store.create({ sessionId: 'session', control, now: NOW })!;
  // Each step takes its expectation from the result of the one before, since every move changes
  // the version. It begins from the ticket as created, so a test calls it once per store.
  const at = (state: 'rationale_ready' | 'user_pending') => {
    const ready = store.markRationaleReady(seen(store.requestRationale(seen(ticket), NOW)!), undefined, NOW)!;
    return seen(state === 'rationale_ready' ? ready : store.promptUser(seen(ready), NOW)!);
  };
  const isActive = () => store.activeTicketIds('session', NOW).length === 1;
  return { store, control, ticket, log, fault, at, isActive, expiresAt };
}

/**
 * Each row holds a name, the change to a correct expectation, whether the ticket ends, and how the
 * last log line begins. The unknown id leaves no trace at all: the last line is still the prompt
 * to the user.
 */
const views: [string, Partial<RationaleTicketCasExpectation>, boolean, string][] = [
  ['an earlier version', { expectedVersion: 1 }, true, 'retired stale-replay'],
  ['another action', { actionDigest: 'a'.repeat(64) }, true, 'retired identity-mismatch'],
  ['another session', { sessionId: 'other' }, false, 'replay-rejected stale-replay'],
  ['an id that never was', { ticketId: crypto.randomUUID() }, false, 'transitioned prompt-user'],
];

for (const [name, change, ends, last] of views) {
  test(`who moves a ticket with ${name} in mind ${ends ? 'ends it' : 'does nothing to it'}`, () => {
    const { store, log, at, isActive } = storeWithTicket();
    const current = at('user_pending');
    // The answer is null in every row, so the caller cannot tell a retired ticket from one that
    // was left alone; only the log and isActive show it.
    assert.equal(store.deny({ ...current, ...change }, NOW), null);
    assert.equal(isActive(), !ends);
    assert.match(log.at(-1)!, new RegExp(`^${last}`));
    if (!ends) return;
    // Once a wrong view has ended the ticket, the right one comes too late as well.
    assert.equal(store.deny(current, NOW), null);
    assert.match(log.at(-1)!, /^replay-rejected/);
  });
}

test('one permission is spent once and counts until the request expires', () => {
  const { store, log, at, isActive, expiresAt } = storeWithTicket();
  const current = at('user_pending');
  // The general transition refuses this event, so a permission cannot be spent without a receipt
  // being made.
  assert.throws(() => store.transition({ expectation: current, event: 'allow-once' }), /one-shot receipt consumption/);
  const receipt = store.consumeAllowOnce(current, NOW)!;
  assert.deepEqual([isActive(), store.consumeAllowOnce(current, NOW)], [false, null]);
  // The copy shows that a receipt is judged by its content, not by being the same object. Changing
  // consumedAt by one is enough to fail.
  const isAuthentic = (now: number, presented = structuredClone(receipt)) =>
    store.isAuthenticConsumedAllowOnceReceipt(presented, now);
  assert.ok(isAuthentic(expiresAt - 1));
  assert.ok(!isAuthentic(NOW, { ...receipt, consumedAt: NOW - 1 }));
  // The limit itself is already too late: expiresAt - 1 passes, expiresAt does not. It is asked
  // twice so that the next line can show that the revocation is logged only once.
  assert.deepEqual([isAuthentic(expiresAt), isAuthentic(expiresAt)], [false, false]);
  assert.equal(log.filter((line) => line.startsWith('receipt-revoked expire')).length, 1);
  assert.equal(store.releaseConsumedReceipt(receipt), false);
});

test('a permission that nobody was asked for ends the ticket', () => {
  const { store, log, at, isActive } = storeWithTicket();
  // An allow-once from the user needs a ticket in user_pending. From rationale_ready the attempt
  // does not just fail, it moves the ticket to rejected.
  assert.equal(store.consumeAllowOnce(at('rationale_ready'), NOW), null);
  assert.equal(isActive(), false);
  assert.match(log.at(-1)!, /^retired stale-replay rationale_ready>rejected/);
});

test('the reviewer can only allow what was justified', () => {
  const { store, at } = storeWithTicket();
  const receipt = store.consumeReviewerAuthorizedOnce(at('rationale_ready'), NOW)!;
  // An altered receipt throws and does not use up the real one, which the next line can still
  // release.
  assert.throws(() => store.releaseConsumedReceipt({ ...receipt, consumedAt: 1 }), /not authentic/);
  assert.equal(store.releaseConsumedReceipt(structuredClone(receipt)), true);
  assert.equal(store.isAuthenticConsumedAllowOnceReceipt(receipt, NOW), false);
});

test('a ticket is made once, in its own session', () => {
  const { store, control, log, isActive } = storeWithTicket();
  assert.throws(() => store.create({ sessionId: 'other', control, now: NOW }), /control\/session binding/);
  // A second create for the same control returns null and also retires the ticket that was there,
  // so the third finds nothing active and is only logged as a replay. The attempt from the other
  // session throws without leaving a line.
  assert.equal(store.create({ sessionId: 'session', control, now: NOW }), null);
  assert.equal(isActive(), false);
  assert.equal(store.create({ sessionId: 'session', control, now: NOW }), null);
  assert.deepEqual(
    log.map((line) => line.split(' ')[0]),
    ['created', 'retired', 'replay-rejected'],
  );
});

test('a ticket expires with its request, also for a clock that was set back', () => {
  const { store, ticket, at, log, expiresAt } = storeWithTicket();
  const current = at('user_pending');
  // The later time is shown to the store by a query for another session. That is enough: the
  // following call says NOW again and still finds the ticket expired.
  assert.equal(store.get({ sessionId: 'other', ticketId: current.ticketId, now: expiresAt }), null);
  assert.equal(store.consumeAllowOnce(current, NOW), null);
  assert.match(log.at(-1)!, /^retired expire user_pending>expired/);
  assert.equal(store.get({ sessionId: 'session', ticketId: ticket.control.ticketId, now: NOW }), null);
});

test('what the audit did not take has not happened', () => {
  const { store, ticket, fault, at } = storeWithTicket();
  fault.at = 'created null null>review_required';
  assert.throws(() => store.create({ sessionId: 'session', control: sealedCall(), now: NOW }), /disk full/);
  assert.deepEqual(store.activeTicketIds('session', NOW), [ticket.control.ticketId]);
  const current = at('user_pending');
  fault.at = 'allow-once-consumed allow-once user_pending>allowed_once';
  assert.throws(() => store.consumeAllowOnce(current, NOW), /disk full/);
  delete fault.at;
  // The same expectation works once the fault is gone, so the failed attempt had changed neither
  // the state nor the version.
  assert.ok(store.consumeAllowOnce(current, NOW));

  // An audit that answers with a promise is refused as well, because the store could not know in
  // time whether the event was taken. No ticket is left behind.
  const promising = new InProcessRationaleTicketStore({ onAudit: () => Promise.reject(new Error('late')) as never });
  const control = sealedCall();
  assert.throws(() => promising.create({ sessionId: 'session', control, now: NOW }), /must commit synchronously/);
  assert.deepEqual(promising.activeTicketIds('session', NOW), []);
});

test('the end of a session ends its tickets and permissions, even when one of them resists', () => {
  const { store, at, fault, log } = storeWithTicket();
  const receipt = store.consumeAllowOnce(at('user_pending'), NOW)!;
  const create = (sessionId: string) => store.create({ sessionId, control: sealedCall({ sessionId }), now: NOW })!;
  const stuck = create('session');
  store.requestRationale(seen(stuck), NOW);
  create('session');
  create('other');
  // The session now holds a spent ticket with its receipt, one in rationale_requested and one just
  // created. The fault fits only the second of them.
  fault.at = 'retired session-close rationale_requested>cancelled';
  assert.throws(() => store.closeSession('session', NOW), /disk full/);
  // Closing goes on past the failure: the third ticket is gone and the receipt is revoked, though
  // the call throws in the end. Only the stuck ticket stays active, so closing again can finish
  // the work.
  assert.deepEqual(store.activeTicketIds('session', NOW), [stuck.control.ticketId]);
  assert.equal(store.isAuthenticConsumedAllowOnceReceipt(receipt, NOW), false);
  assert.match(log.at(-1)!, /^receipt-revoked session-close/);
  delete fault.at;
  assert.equal(store.closeSession('session', NOW)[0]?.ticket.terminalReason, 'session-close');
  assert.equal(store.activeTicketIds('other', NOW).length, 1);
});
