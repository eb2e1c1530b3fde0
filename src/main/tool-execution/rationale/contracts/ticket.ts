/*
 * Keeps the state machine of a rationale ticket: which states, statuses, outcomes and reasons may
 * stand together, and which event leads from one state to the next. A ticket is created from a
 * control, an event is created for the same control, and applyRationaleTicketEvent joins the two
 * into a new frozen record, leaving the old one as it was. The record check runs on the ticket
 * before a move and on the result after it, so the tables of moves and the rules for records have
 * to agree. Nothing is stored here; the caller keeps the newest record.
 */
import { isOneOf, hasShape, isCurrentVersion, isDigest, isRationaleId, type Shape } from './fields.ts';
import { frozenCopy } from './canonical-record.ts';
import {
  GENERATION_FAILURES,
  type GenerationOutcome,
  RATIONALE_CONTRACT_VERSION,
  type RationaleRequiredControl,
  type RationaleStatus,
  type RationaleTicketEvent,
  type RationaleTicketEventName,
  type RationaleTicketResolvedOutcomes,
  type RationaleTicketState,
  type RationaleTicketStateRecord,
  REEVALUATION_FAILURES,
  type ReevaluationOutcome,
  TERMINAL_REASONS,
  type TerminalTicketState,
  TICKET_EVENTS,
  type TicketTerminalReason,
} from './records.ts';
import { assertCurrentControl } from './required-control.ts';

// Where the review of one call stands. The legal moves are written down here and nowhere else; who keeps tickets asks.

const isGenerationFailure = isOneOf(...GENERATION_FAILURES);
export const isReevaluationFailure = isOneOf(...REEVALUATION_FAILURES);

/** A reason is worth something only when the reviewer has looked at the call again with it. */
export function isConsistentRationaleOutcome(
  status: RationaleStatus,
  generationOutcome: GenerationOutcome | null,
  reevaluationOutcome: ReevaluationOutcome | null,
): boolean {
  // Two outcomes stand behind a status, one for the model's answer and one for the reviewer's
  // second look. A failure of the first rules out the second: 'generation-timeout' with null is a
  // proper 'failed', while 'generation-timeout' with 'error' is not, because there was no reason
  // to look at again.
  switch (status) {
    case 'not-requested':
    case 'pending':
      return generationOutcome === null && reevaluationOutcome === null;
    case 'ready':
      return generationOutcome === 'accepted-rationale' && reevaluationOutcome === 'fresh';
    case 'failed':
      return generationOutcome === 'accepted-rationale'
        ? isReevaluationFailure(reevaluationOutcome)
        : isGenerationFailure(generationOutcome) && reevaluationOutcome === null;
  }
}

/**
 * Object.hasOwn keeps inherited names such as 'toString' from passing as terminal states.
 */
export const isTerminalState = (state: RationaleTicketState): state is TerminalTicketState =>
  Object.hasOwn(TERMINAL_REASONS, state);

const REVIEWED: readonly RationaleStatus[] = ['ready', 'failed'];
/**
 * For a state that is still open, the statuses it may carry. The user can be asked after a good
 * reason or after a failed one, hence the two for user_pending; the other open states have exactly
 * one.
 */
const OPEN_STATUS: Readonly<Record<Exclude<RationaleTicketState, TerminalTicketState>, readonly RationaleStatus[]>> = {
  review_required: ['not-requested'],
  rationale_requested: ['pending'],
  rationale_ready: ['ready'],
  rationale_failed: ['failed'],
  user_pending: REVIEWED,
};

/**
 * Lets a field through the shape check unjudged. The outcomes and the terminal reason depend on
 * the status and the state, so assertRationaleTicketStateRecord weighs them afterwards.
 */
const anything = () => true;
const TICKET: Shape<RationaleTicketStateRecord> = {
  contractVersion: isCurrentVersion,
  ticketId: isRationaleId,
  actionDigest: isDigest,
  state: (state) =>
    typeof state === 'string' && (Object.hasOwn(OPEN_STATUS, state) || Object.hasOwn(TERMINAL_REASONS, state)),
  rationaleStatus: isOneOf('not-requested', 'pending', 'ready', 'failed'),
  generationOutcome: anything,
  reevaluationOutcome: anything,
  terminalReason: anything,
};

/**
 * Checks from the outside in: first the shape, then the outcomes against the status, then the
 * status and reason against the state. The later steps index tables by state and rely on the shape
 * check having admitted only known names.
 */
export function assertRationaleTicketStateRecord(value: unknown): asserts value is RationaleTicketStateRecord {
  if (!hasShape(value, TICKET)) throw new TypeError('invalid rationale ticket binding');
  const { state, rationaleStatus: status, generationOutcome, reevaluationOutcome, terminalReason } = value;
  if (!isConsistentRationaleOutcome(status, generationOutcome, reevaluationOutcome)) {
    throw new TypeError('rationale status/generation/reevaluation outcome mismatch');
  }
  if (!isTerminalState(state)) {
    // An open ticket has no reason for its end yet, so a terminalReason other than null is refused
    // even when the status fits.
    if (!OPEN_STATUS[state].includes(status) || terminalReason !== null) throw new TypeError(`invalid ${state} status`);
    return;
  }
  // Allowing or denying presupposes that the rationale round is over, well or badly. Other ends
  // can come earlier: a ticket aborted at once is 'cancelled' with status 'not-requested', and
  // that is valid.
  if ((state === 'allowed_once' || state === 'denied') && !REVIEWED.includes(status)) {
    throw new TypeError('authorization terminal requires a reviewed rationale status');
  }
  if (!isOneOf<TicketTerminalReason>(...TERMINAL_REASONS[state])(terminalReason)) {
    throw new TypeError('terminal state/reason mismatch');
  }
}

/**
 * The control must be current at now, or assertCurrentControl stops the creation. Ticket ID and
 * action digest are taken from the control, and they are what later ties events to this ticket.
 */
export function createRationaleTicketStateRecord(
  control: RationaleRequiredControl,
  now: number,
): RationaleTicketStateRecord {
  assertCurrentControl(control, now);
  return frozenCopy<RationaleTicketStateRecord>({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    ticketId: control.ticketId,
    actionDigest: control.action.actionDigest,
    state: 'review_required',
    rationaleStatus: 'not-requested',
    generationOutcome: null,
    reevaluationOutcome: null,
    terminalReason: null,
  });
}

const NO_OUTCOMES: RationaleTicketResolvedOutcomes = { generationOutcome: null, reevaluationOutcome: null };
const READY: RationaleTicketResolvedOutcomes = {
  generationOutcome: 'accepted-rationale',
  reevaluationOutcome: 'fresh',
};

const isEvent = isOneOf(...TICKET_EVENTS);

/** The status that an event brings with it; the others bring none, and no outcomes. */
const STATUS_OF_EVENT: Partial<Record<RationaleTicketEventName, RationaleStatus>> = {
  'rationale-ready': 'ready',
  'rationale-failed': 'failed',
};

/**
 * An event without a status of its own is measured as 'pending', which demands that both outcomes
 * are null. So 'deny' cannot smuggle in outcomes, and 'rationale-failed' cannot come without them.
 */
const matchesItsOutcomes = (event: RationaleTicketEventName, outcomes: RationaleTicketResolvedOutcomes): boolean =>
  isConsistentRationaleOutcome(
    STATUS_OF_EVENT[event] ?? 'pending',
    outcomes.generationOutcome,
    outcomes.reevaluationOutcome,
  );

/**
 * The default applies when outcomes is left out: 'rationale-ready' then brings the accepted and
 * fresh pair. An explicit null means no outcomes, which for 'rationale-ready' ends in the mismatch
 * error.
 */
export function createRationaleTicketEvent(
  control: RationaleRequiredControl,
  event: RationaleTicketEventName,
  outcomes: RationaleTicketResolvedOutcomes | null = event === 'rationale-ready' ? READY : null,
): RationaleTicketEvent {
  if (!isEvent(event)) throw new TypeError('invalid rationale ticket event');
  const { generationOutcome, reevaluationOutcome } = outcomes ?? NO_OUTCOMES;
  if (!matchesItsOutcomes(event, { generationOutcome, reevaluationOutcome })) {
    throw new TypeError('rationale ticket event/outcome mismatch');
  }
  return Object.freeze({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    ticketId: control.ticketId,
    actionDigest: control.action.actionDigest,
    event,
    generationOutcome,
    reevaluationOutcome,
  });
}

const EVENT: Shape<RationaleTicketEvent> = {
  contractVersion: isCurrentVersion,
  ticketId: isRationaleId,
  actionDigest: isDigest,
  event: isEvent,
  generationOutcome: anything,
  reevaluationOutcome: anything,
};

/**
 * The state to go to and, where that state is terminal, the reason to write into the ticket.
 */
type Move = readonly [RationaleTicketState, TicketTerminalReason?];

/**
 * Looked up before MOVES and without regard to the current state, which is why terminal tickets
 * must be turned away before the lookup.
 */
const FROM_ANY_OPEN_STATE: Partial<Record<RationaleTicketEventName, Move>> = {
  abort: ['cancelled', 'caller-abort'],
  'session-close': ['cancelled', 'session-close'],
  'identity-mismatch': ['rejected', 'identity-mismatch'],
  'stale-replay': ['rejected', 'stale-replay'],
  expire: ['expired', 'expired'],
};

/**
 * An event missing under a state is an illegal move there. Terminal states have no entry at all.
 */
const MOVES: Partial<Record<RationaleTicketState, Partial<Record<RationaleTicketEventName, Move>>>> = {
  review_required: { 'request-rationale': ['rationale_requested'] },
  rationale_requested: { 'rationale-ready': ['rationale_ready'], 'rationale-failed': ['rationale_failed'] },
  rationale_ready: { 'prompt-user': ['user_pending'], 'reviewer-authorize-once': ['allowed_once', 'allowed-once'] },
  // Without a reason that holds, only the user can still allow the call.
  rationale_failed: { 'prompt-user': ['user_pending'] },
  user_pending: {
    'allow-once': ['allowed_once', 'allowed-once'],
    'accept-denial': ['denied', 'model-accepted-denial'],
    'deny-no-approver': ['denied', 'no-approver'],
    'deny-by-policy': ['denied', 'host-denied'],
    deny: ['denied', 'user-deny'],
    cancel: ['cancelled', 'user-cancel'],
    'modal-timeout': ['cancelled', 'modal-timeout'],
  },
};

/**
 * Throws on any refusal and returns a new record on success. For example, 'rationale_failed' after
 * 'generation-timeout' takes 'prompt-user' to 'user_pending' and then 'deny' to 'denied' with
 * 'user-deny', still showing status 'failed'.
 */
export function applyRationaleTicketEvent(
  ticket: RationaleTicketStateRecord,
  record: RationaleTicketEvent,
): RationaleTicketStateRecord {
  assertRationaleTicketStateRecord(ticket);
  // Both the ticket ID and the digest have to match, so an event made for one action cannot move a
  // ticket that stands for another.
  const isBound =
    hasShape(record, EVENT) && record.ticketId === ticket.ticketId && record.actionDigest === ticket.actionDigest;
  if (!isBound) throw new Error('ticket/action/event binding mismatch');
  const { event, generationOutcome, reevaluationOutcome } = record;
  if (!matchesItsOutcomes(event, record)) throw new Error('ticket event/outcome binding mismatch');
  if (isTerminalState(ticket.state)) throw new Error('terminal rationale ticket rejects every event');

  const move = FROM_ANY_OPEN_STATE[event] ?? MOVES[ticket.state]?.[event];
  if (!move) throw new Error(`invalid rationale ticket transition: ${ticket.state}:${event}`);
  const [state, terminalReason = null] = move;
  // Undefined for events such as 'prompt-user' or 'abort'. The spread below then adds nothing, and
  // the status and outcomes already on the ticket survive the move; without that, the record would
  // forget how the rationale round went.
  const status = event === 'request-rationale' ? 'pending' : STATUS_OF_EVENT[event];
  const next: RationaleTicketStateRecord = Object.freeze({
    ...ticket,
    state,
    terminalReason,
    ...(status && { rationaleStatus: status, generationOutcome, reevaluationOutcome }),
  });
  // A move that the tables permit but the record rules do not fails here, before the caller gets
  // the record.
  assertRationaleTicketStateRecord(next);
  return next;
}
