/*
 * Takes one allowed call from its spent permission to its end through a chain of frozen records:
 * receipt and ticket give an authorized record, a lease turns that into a started one, and an
 * event turns the started one into a terminal one. Before a step builds its record it checks what
 * it was given and compares ids and digests with the step before, so a record of another call or
 * in another state throws. No state is kept here: the functions only build and compare records,
 * and storing them is left to the caller.
 */
import { randomUUID } from 'node:crypto';
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { isValidToolUseId } from '../../../../shared/tool-use-id.ts';
import { digestOf } from './canonical-record.ts';
import { hasShape, isCurrentVersion, isDigest, isOneOf, isRationaleId, isText, isTime, type Shape } from './fields.ts';
import {
  type AuthorizedInvocationAudit,
  type HostConsumedAllowOnceReceipt,
  type HostInvocationStartLease,
  type InvocationAuditEvent,
  type InvocationAuditEventName,
  type InvocationAuditRecord,
  type InvocationBinding,
  type InvocationStartExpectation,
  RATIONALE_CONTRACT_VERSION,
  type RationaleRequiredControl,
  type RationaleTicketStateRecord,
  type StartedInvocationAudit,
  type TerminalInvocationAudit,
} from './records.ts';
import { assertCurrentControl, isValidRationaleRequiredControl } from './required-control.ts';
import { assertRationaleTicketStateRecord } from './ticket.ts';

// An allowed ticket is good for one start. From there its record only moves forward, and a start whose end nobody saw is
// never made up for by a second one.

const anything = () => true;

// The receipt: the host has spent the one permission of a ticket.

const RECEIPT: Shape<HostConsumedAllowOnceReceipt> = {
  contractVersion: isCurrentVersion,
  kind: isOneOf('host-consumed-allow-once-cas'),
  receiptId: isRationaleId,
  ticketId: isRationaleId,
  actionDigest: isDigest,
  invocationDigest: isDigest,
  consumedAt: isTime,
  ticket: anything,
};

/**
 * Throws unless the receipt spends this very ticket of this very control. The control must be
 * current for execution and the ticket valid before the two are compared with the receipt.
 */
export function assertHostConsumedAllowOnceReceipt(
  receipt: unknown,
  control: RationaleRequiredControl,
  ticket: RationaleTicketStateRecord,
  now = Date.now(),
): asserts receipt is HostConsumedAllowOnceReceipt {
  assertCurrentControl(control, now, 'execution');
  assertRationaleTicketStateRecord(ticket);
  // `hasShape` stands first because the members of the unknown receipt are read after it. Its
  // shape lets any `ticket` through, since the copy inside must equal the ticket asserted above.
  // Both time bounds are inclusive: with an anchor created at 1000 and a clock at 1500, a receipt
  // consumed at 1000 or 1500 passes, one at 999 or 1501 does not.
  const isBound =
    hasShape(receipt, RECEIPT) &&
    isAllowedTicketOf(control, ticket) &&
    receipt.ticketId === control.ticketId &&
    receipt.actionDigest === control.action.actionDigest &&
    receipt.invocationDigest === control.invocationDigest &&
    canonicalJsonEqual(receipt.ticket, ticket) &&
    receipt.consumedAt >= control.anchor.createdAt &&
    receipt.consumedAt <= now;
  if (!isBound) throw new Error('host consumed allow-once receipt binding mismatch');
}

/**
 * Only compares. Neither argument is validated here, so a caller that holds unchecked records has
 * to assert them first.
 */
export const isAllowedTicketOf = (control: RationaleRequiredControl, ticket: RationaleTicketStateRecord): boolean =>
  ticket.ticketId === control.ticketId &&
  ticket.actionDigest === control.action.actionDigest &&
  ticket.state === 'allowed_once';

// The invocation's record.

const AUDIT: Shape<InvocationAuditRecord> = {
  contractVersion: isCurrentVersion,
  ticketId: isRationaleId,
  actionDigest: isDigest,
  invocationDigest: isDigest,
  toolUseId: isValidToolUseId,
  authorizationReceiptId: isRationaleId,
  invocationStartLeaseId: anything,
  version: anything,
  state: isOneOf('authorized', 'started', 'completed', 'failed', 'unknown-after-crash'),
  automaticRetry: isOneOf('forbidden'),
};

/**
 * The state fixes the version. All three ends share version 2, so the version tells that a call is
 * over but not how it went.
 */
const VERSIONS = { authorized: 0, started: 1, completed: 2, failed: 2, 'unknown-after-crash': 2 } as const;

/**
 * The shape leaves version and lease id open because their permitted values depend on the state,
 * which is known to be one of the five only after the first check. A 'started' record with version
 * 1 and a UUID as lease id passes; an 'authorized' one passes only with version 0 and null.
 */
export function assertInvocationAuditRecord(value: unknown): asserts value is InvocationAuditRecord {
  if (!hasShape(value, AUDIT)) throw new TypeError('invalid invocation audit record');
  const { state, version, invocationStartLeaseId: leaseId } = value;
  if (version !== VERSIONS[state] || (state === 'authorized' ? leaseId !== null : !isRationaleId(leaseId))) {
    throw new TypeError('invocation audit state/version/lease mismatch');
  }
}

/**
 * The record keeps the receipt's id, which ties every later step to the one permission that was
 * spent and not just to the call.
 */
export function createAuthorizedInvocationAudit(authorization: {
  readonly control: RationaleRequiredControl;
  readonly ticket: RationaleTicketStateRecord;
  readonly hostConsumedAllowOnceReceipt: HostConsumedAllowOnceReceipt;
  readonly now?: number;
}): AuthorizedInvocationAudit {
  const { control, ticket, hostConsumedAllowOnceReceipt: receipt, now = Date.now() } = authorization;
  assertHostConsumedAllowOnceReceipt(receipt, control, ticket, now);
  return Object.freeze({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    ticketId: control.ticketId,
    actionDigest: control.action.actionDigest,
    invocationDigest: control.invocationDigest,
    toolUseId: control.sealedAction.toolUseId,
    authorizationReceiptId: receipt.receiptId,
    invocationStartLeaseId: null,
    version: 0,
    state: 'authorized',
    automaticRetry: 'forbidden',
  });
}

/**
 * Picks the five members that records, leases and events are matched by and drops the rest, so
 * that objects of different kinds can be compared.
 */
const bindingOf = (of: InvocationBinding): InvocationBinding => {
  const { ticketId, actionDigest, invocationDigest, toolUseId, authorizationReceiptId } = of;
  return { ticketId, actionDigest, invocationDigest, toolUseId, authorizationReceiptId };
};
/**
 * Stricter than `isInvocationOf`, for the receipt id counts too: two permissions for the same call
 * are two invocations.
 */
const isSameInvocation = (a: InvocationBinding, b: InvocationBinding): boolean =>
  canonicalJsonEqual(bindingOf(a), bindingOf(b));

/** The record and the control that it came from name the same call. */
export const isInvocationOf = (control: RationaleRequiredControl, record: InvocationBinding): boolean =>
  record.ticketId === control.ticketId &&
  record.actionDigest === control.action.actionDigest &&
  record.invocationDigest === control.invocationDigest &&
  record.toolUseId === control.sealedAction.toolUseId;

// The start.

const isSessionId = isText(256);

/**
 * Checks everything that a start relies on and throws one error for whatever is unmet. It does not
 * call `persistAudit`.
 */
export function assertInvocationStartExpectation(expectation: InvocationStartExpectation): void {
  const { sessionId, control, authorized, expectedInvocationVersion, persistAudit, now } = expectation;
  assertInvocationAuditRecord(authorized);
  // The control is validated before its anchor is read, as `&&` stops at the first failure. The
  // session must be the one that the control was anchored in, and only version 0 can be expected,
  // because a start leads away from nothing else.
  const isMet =
    isSessionId(sessionId) &&
    isTime(now) &&
    expectedInvocationVersion === 0 &&
    typeof persistAudit === 'function' &&
    isValidRationaleRequiredControl(control, { now, mode: 'execution' }) &&
    sessionId === control.anchor.sessionId &&
    authorized.state === 'authorized' &&
    isInvocationOf(control, authorized);
  if (!isMet) throw new Error('invalid invocation-start CAS expectation');
}

/**
 * Works from the authorized record alone. It sees no control, so whether that is still current has
 * to be settled before, as `assertInvocationStartExpectation` does.
 */
export function createHostInvocationStartLease(start: {
  readonly authorized: AuthorizedInvocationAudit;
  readonly now?: number;
}): HostInvocationStartLease {
  const { authorized, now = Date.now() } = start;
  assertInvocationAuditRecord(authorized);
  if (authorized.state !== 'authorized' || !isTime(now)) throw new Error('invalid invocation-start CAS expectation');
  // The random id sets apart two leases made from the same record. The digest covers the whole
  // authorized record, including the members that the binding leaves out, such as state and
  // version.
  return Object.freeze({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    kind: 'host-invocation-start-cas-lease',
    leaseId: randomUUID(),
    ...bindingOf(authorized),
    authorizedRecordDigest: digestOf(authorized),
    expectedInvocationVersion: 0,
    committedInvocationVersion: 1,
    startedAt: now,
  });
}

/**
 * Both versions are fixed literals, so a lease can describe the step from 0 to 1 and no other.
 */
const LEASE: Shape<HostInvocationStartLease> = {
  contractVersion: isCurrentVersion,
  kind: isOneOf('host-invocation-start-cas-lease'),
  leaseId: isRationaleId,
  ticketId: isRationaleId,
  actionDigest: isDigest,
  invocationDigest: isDigest,
  toolUseId: isValidToolUseId,
  authorizationReceiptId: isRationaleId,
  authorizedRecordDigest: isDigest,
  expectedInvocationVersion: isOneOf(0),
  committedInvocationVersion: isOneOf(1),
  startedAt: isTime,
};

export function assertHostInvocationStartLease(lease: unknown): asserts lease is HostInvocationStartLease {
  if (!hasShape(lease, LEASE)) throw new TypeError('invalid host invocation-start CAS lease');
}

/**
 * A record that has already started fails here by its state, and its digest would no longer match
 * either. The lease may start exactly at `now` but not after it.
 */
export function assertInvocationStartLeaseBinding(
  lease: HostInvocationStartLease,
  authorized: InvocationAuditRecord,
  now = Date.now(),
): void {
  assertHostInvocationStartLease(lease);
  assertInvocationAuditRecord(authorized);
  const isBound =
    authorized.state === 'authorized' &&
    isSameInvocation(lease, authorized) &&
    lease.authorizedRecordDigest === digestOf(authorized) &&
    lease.startedAt <= now;
  if (!isBound) throw new Error('host invocation-start CAS lease binding mismatch');
}

export function createStartedInvocationAudit(start: {
  readonly authorized: AuthorizedInvocationAudit;
  readonly startLease: HostInvocationStartLease;
  readonly now: number;
}): StartedInvocationAudit {
  const { authorized, startLease, now } = start;
  assertInvocationStartLeaseBinding(startLease, authorized, now);
  // Only lease id, version and state change. The binding is carried over as it was, which is what
  // lets the terminal record be matched against the lease later on.
  return Object.freeze({ ...authorized, invocationStartLeaseId: startLease.leaseId, version: 1, state: 'started' });
}

// The end.

const STATES_AFTER = { complete: 'completed', fail: 'failed', 'crash-recovery': 'unknown-after-crash' } as const;

const isEvent = isOneOf('complete', 'fail', 'crash-recovery');

/**
 * Only a started record can end. An authorized one has no lease to name, and a terminal one
 * already has its end, so both throw.
 */
export function createInvocationAuditEvent(
  record: InvocationAuditRecord,
  event: InvocationAuditEventName,
): InvocationAuditEvent {
  if (!isEvent(event)) throw new TypeError('invalid invocation audit event');
  assertInvocationAuditRecord(record);
  if (record.state !== 'started') throw new Error('terminal invocation event requires a started lease');
  // The event goes without the tool use id; ticket, digests, receipt and lease id tie it to its
  // record.
  const { toolUseId: _, ...binding } = bindingOf(record);
  return Object.freeze({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    ...binding,
    invocationStartLeaseId: record.invocationStartLeaseId,
    expectedInvocationVersion: 1,
    event,
  });
}

export function applyInvocationAuditEvent(
  record: InvocationAuditRecord,
  event: InvocationAuditEvent,
): TerminalInvocationAudit {
  assertInvocationAuditRecord(record);
  // State and event name are tested first, since `createInvocationAuditEvent` would otherwise
  // throw its own message. The event is then built anew from the record and compared as a whole,
  // so a foreign lease id or an extra member is refused.
  const isBound =
    record.state === 'started' &&
    isEvent(event.event) &&
    canonicalJsonEqual(event, createInvocationAuditEvent(record, event.event));
  if (!isBound) throw new Error('invocation audit binding mismatch');
  // The result is no longer 'started', so applying the same event to it a second time throws.
  return Object.freeze({ ...record, version: 2, state: STATES_AFTER[event.event] });
}

/**
 * Version 2 covers all three ends. The lease's record digest is not compared, because it was taken
 * from the record at version 0 and a terminal record has a different text.
 */
export function assertTerminalInvocationLeaseBinding(
  terminal: InvocationAuditRecord,
  lease: HostInvocationStartLease,
): asserts terminal is TerminalInvocationAudit {
  assertInvocationAuditRecord(terminal);
  assertHostInvocationStartLease(lease);
  const isBound =
    terminal.version === 2 && terminal.invocationStartLeaseId === lease.leaseId && isSameInvocation(terminal, lease);
  if (!isBound) throw new Error('terminal invocation audit lease binding mismatch');
}
