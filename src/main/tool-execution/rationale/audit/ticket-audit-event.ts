/*
 * Decides whether an unknown value is a ticket audit event, by a table with one check for each
 * member, which `hasShape` applies.
 */
import {
  hasShape,
  isCurrentVersion,
  isDigest,
  isOneOf,
  isRationaleId,
  isText,
  isTime,
  type Shape,
} from '../contracts/fields.ts';
import {
  type RationaleTicketState,
  type RationaleTicketStoreAuditEvent,
  TERMINAL_REASONS,
  type TerminalTicketState,
  TICKET_EVENTS,
  type TicketStoreOperation,
} from '../contracts/records.ts';

/**
 * The type refuses a name that is no operation but does not notice a missing one. An operation
 * added to the union must be added here too, or its events are refused.
 */
const OPERATIONS: readonly TicketStoreOperation[] = [
  'created',
  'transitioned',
  'retired',
  'allow-once-consumed',
  'reviewer-authorized-once-consumed',
  'replay-rejected',
  'receipt-revoked',
];

/**
 * The terminal states come from the keys of `TERMINAL_REASONS`, so a new one needs no entry of its
 * own here.
 */
const STATES: readonly RationaleTicketState[] = [
  'review_required',
  'rationale_requested',
  'rationale_ready',
  'rationale_failed',
  'user_pending',
  ...(Object.keys(TERMINAL_REASONS) as TerminalTicketState[]),
];

/**
 * With `isVersion` inside, null, 0 and 7 pass, while undefined, -1 and 1.5 do not.
 */
const orNull = (check: (value: unknown) => boolean) => (value: unknown) => value === null || check(value);
const isVersion = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0;

const EVENT: Shape<RationaleTicketStoreAuditEvent> = {
  contractVersion: isCurrentVersion,
  kind: isOneOf('host-rationale-ticket-store-audit'),
  operation: isOneOf(...OPERATIONS),
  sessionId: isText(256),
  ticketId: isRationaleId,
  actionDigest: isDigest,
  invocationDigest: isDigest,
  event: isOneOf(null, ...TICKET_EVENTS),
  previousState: isOneOf(null, ...STATES),
  state: isOneOf(...STATES),
  previousVersion: orNull(isVersion),
  version: orNull(isVersion),
  terminalReason: isOneOf(null, ...Object.values(TERMINAL_REASONS).flat()),
  receiptId: orNull(isRationaleId),
  at: isTime,
};

export const isTicketAuditEvent = (value: unknown): value is RationaleTicketStoreAuditEvent => hasShape(value, EVENT);
