/*
 * Keeps rationale tickets in memory and moves them by compare-and-swap. A move advances the clock,
 * claims the ticket against the caller's expectation, computes the next state, then audits and
 * stores it. Live tickets, finished ones and consumed receipts sit in three maps; a ticket leaves
 * the first when its state becomes terminal. The two one-shot approvals also hand out a receipt,
 * which counts until it is released, revoked or past its limit. The audit sink runs synchronously
 * inside each change, so a sink that throws stops the change.
 */
import { randomUUID } from 'node:crypto';
import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { frozenCopy } from './contracts/canonical-record.ts';
import { hasShape, isDigest, isRationaleId, isText, isTime, type Shape } from './contracts/fields.ts';
import { assertHostConsumedAllowOnceReceipt } from './contracts/invocation-audit.ts';
import {
  type HostConsumedAllowOnceReceipt,
  type HostRationaleTicketSnapshot,
  RATIONALE_CONTRACT_VERSION,
  type RationaleRequiredControl,
  type RationaleTicketEventName,
  type RationaleTicketResolvedOutcomes,
  type RationaleTicketState,
  type RationaleTicketStateRecord,
  type RationaleTicketStoreAuditEvent,
  type TicketStoreOperation,
  type TicketTerminalReason,
} from './contracts/records.ts';
import { isValidRationaleRequiredControl } from './contracts/required-control.ts';
import {
  applyRationaleTicketEvent,
  assertRationaleTicketStateRecord,
  createRationaleTicketEvent,
  createRationaleTicketStateRecord,
  isTerminalState,
} from './contracts/ticket.ts';

// The tickets of all conversations. Who wants to move one shows the state that they last saw; an outdated view ends the
// ticket, for two parties believe in it. Every change is in the audit before it counts.

/** The ticket as its caller last saw it. */
export interface RationaleTicketCasExpectation {
  readonly sessionId: string;
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly expectedState: RationaleTicketState;
  /**
   * Rises by one with each committed move, so a ticket that came back to an equal state still
   * shows as changed.
   */
  readonly expectedVersion: number;
}

/** What the audit says of a ticket, living or not. */
interface TicketFacts {
  readonly sessionId: string;
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly invocationDigest: string;
  readonly state: RationaleTicketState;
  /**
   * Null for a revoked receipt whose ticket has no tombstone any more, since the version was
   * remembered only there.
   */
  readonly version: number | null;
  readonly terminalReason: TicketTerminalReason | null;
}

/** Remembers a finished ticket for as long as somebody could still present it. */
interface RationaleTicketTombstone extends TicketFacts {
  /**
   * Taken from the control's anchor, the same limit that ends a live ticket.
   */
  readonly expiresAt: number;
}

/**
 * A permission that is given out and not yet released. The session stands beside the receipt,
 * which has no session field of its own, so that `closeSession` can find it.
 */
interface HeldReceipt {
  readonly receipt: HostConsumedAllowOnceReceipt;
  readonly sessionId: string;
  readonly expiresAt: number;
}

type Outcomes = RationaleTicketResolvedOutcomes | null;
type Snapshot = HostRationaleTicketSnapshot;

export interface RationaleTicketStoreNeeds {
  /** Has written the event when it returns, or throws. */
  readonly onAudit: (event: RationaleTicketStoreAuditEvent) => void;
}

/**
 * An id is live or finished, never both: `create` refuses ids found in either map, and `#commit`
 * removes the live entry before it adds a tombstone. All of this is gone when the process ends.
 */
export class InProcessRationaleTicketStore {
  readonly #onAudit: RationaleTicketStoreNeeds['onAudit'];
  readonly #active = new Map<string, Snapshot>();
  readonly #tombstones = new Map<string, RationaleTicketTombstone>();
  readonly #receipts = new Map<string, HeldReceipt>();
  /** Never goes back, so that a corrected system clock revives nothing. */
  #clock = -Infinity;

  constructor({ onAudit }: RationaleTicketStoreNeeds) {
    if (typeof onAudit !== 'function') throw new TypeError('rationale ticket store requires a synchronous audit sink');
    this.#onAudit = onAudit;
  }

  /**
   * These fields are filled before the constructor body runs, when the audit sink isn't set yet.
   * That works because the makers only return closures, which read the sink when they are called.
   */
  readonly requestRationale = this.#mover('request-rationale');
  readonly markRationaleReady = this.#resolver('rationale-ready');
  readonly markRationaleFailed = this.#resolver('rationale-failed');
  readonly promptUser = this.#mover('prompt-user');
  readonly acceptDenial = this.#mover('accept-denial');
  readonly denyByPolicy = this.#mover('deny-by-policy');
  readonly denyWithoutApprover = this.#mover('deny-no-approver');
  readonly deny = this.#mover('deny');
  readonly cancel = this.#mover('cancel');
  readonly modalTimeout = this.#mover('modal-timeout');
  readonly abort = this.#mover('abort');
  readonly expire = this.#mover('expire');
  readonly consumeAllowOnce = this.#consumer('allow-once', 'allow-once-consumed');
  readonly consumeReviewerAuthorizedOnce = this.#consumer(
    'reviewer-authorize-once',
    'reviewer-authorized-once-consumed',
  );

  /** A ticket is made once. Whoever makes it again in its session ends it. */
  create(request: { sessionId: string; control: RationaleRequiredControl; now?: number }): Snapshot | null {
    const { sessionId, control } = request;
    const at = this.#advance(request.now);
    // The control names a session in its anchor. It has to agree with the caller's, or a control
    // of one session could open a ticket in another.
    if (!isValidRationaleRequiredControl(control, { now: at }) || control.anchor.sessionId !== sessionId) {
      throw new TypeError('invalid rationale control/session binding');
    }
    const { ticketId, action } = control;
    const known = this.#active.get(ticketId);
    // A second creation in the same session ends the live ticket: as stale-replay if the action
    // digest is equal, as identity-mismatch if it differs. No new ticket takes its place.
    if (known?.sessionId === sessionId) {
      this.#retire(known, known.ticket.actionDigest === action.actionDigest ? 'stale-replay' : 'identity-mismatch', at);
      return null;
    }
    // An id that is live in another session, or finished and still remembered, is refused without
    // touching that ticket.
    if (known || this.#tombstones.has(ticketId)) {
      this.#rejectReplay(ticketId, at);
      return null;
    }
    const snapshot = frozenCopy<Snapshot>({
      contractVersion: RATIONALE_CONTRACT_VERSION,
      kind: 'host-rationale-ticket-snapshot',
      sessionId,
      control,
      ticket: createRationaleTicketStateRecord(control, at),
      version: 0,
      createdAt: at,
      updatedAt: at,
    });
    // If the sink throws, nothing has been stored and the id is still free.
    this.#audit('created', null, null, factsOf(snapshot), at);
    this.#active.set(ticketId, snapshot);
    return snapshot;
  }

  get({ sessionId, ticketId, now }: { sessionId: string; ticketId: string; now?: number }): Snapshot | null {
    const at = this.#advance(now);
    const held = this.#active.get(ticketId);
    // Reading may write: a ticket at its limit is retired here, audit event included. The session
    // is compared first, so a foreign reader doesn't set this off.
    return held?.sessionId === sessionId && !this.#hasExpired(held, at) ? held : null;
  }

  transition(request: {
    expectation: RationaleTicketCasExpectation;
    event: RationaleTicketEventName;
    outcomes?: Outcomes | undefined;
    now?: number | undefined;
  }): Snapshot | null {
    const { expectation, event, outcomes } = request;
    // Through this path these events would leave no receipt behind, so only the consumers may
    // raise them.
    if (event === 'allow-once' || event === 'reviewer-authorize-once') {
      throw new TypeError('allow-once and reviewer-authorize-once require one-shot receipt consumption');
    }
    const at = this.#advance(request.now);
    const held = this.#claim(expectation, event, at);
    // A null passes straight through. Nothing is left to clean up, for `#claim` and `#next` have
    // already retired the ticket or noted the replay where there was one.
    const next = held && this.#next(held, event, at, outcomes);
    return next && this.#commit(held, next, event, at);
  }

  /** The call has run or will not: its permission is forgotten. */
  releaseConsumedReceipt(receipt: HostConsumedAllowOnceReceipt): boolean {
    // An unknown or already released receipt gives false. A known id with other content throws and
    // keeps the held one.
    const held = this.#receipts.get(receipt.receiptId);
    if (!held) return false;
    if (!canonicalJsonEqual(held.receipt, receipt)) throw new Error('Completed invocation receipt is not authentic');
    return this.#receipts.delete(receipt.receiptId);
  }

  isAuthenticConsumedAllowOnceReceipt(receipt: HostConsumedAllowOnceReceipt, now?: number): boolean {
    try {
      const at = this.#advance(now);
      const held = this.#receipts.get(receipt.receiptId);
      // Compared by content, not by reference: an equal copy passes, a changed field doesn't.
      if (!held || !canonicalJsonEqual(held.receipt, receipt)) return false;
      // The limit itself is too late: with an `expiresAt` of 1000, a time of 999 passes and 1000
      // revokes the receipt.
      if (at < held.expiresAt) return true;
      this.#revoke(held, 'expire', at);
    } catch {
      // What cannot be checked, or not be written down, is not authentic.
    }
    return false;
  }

  activeTicketIds(sessionId: string, now?: number): readonly string[] {
    this.#advance(now);
    // A ticket past its limit stays in this list until another call retires it.
    return Object.freeze(this.#ticketsOf(sessionId).map(({ control }) => control.ticketId));
  }

  /** One ticket that cannot be closed keeps none of the others open. */
  closeSession(sessionId: string, now?: number): readonly Snapshot[] {
    assertSessionId(sessionId);
    const at = this.#advance(now);
    const closed: Snapshot[] = [];
    const failures: unknown[] = [];
    const attempt = (work: () => unknown) => {
      try {
        work();
      } catch (error) {
        failures.push(error);
      }
    };
    // Receipts need their own pass: a ticket that has ended is no longer among the live ones, yet
    // its permission may still be out.
    const receipts = [...this.#receipts.values()].filter((held) => held.sessionId === sessionId);
    for (const held of this.#ticketsOf(sessionId)) attempt(() => closed.push(this.#retire(held, 'session-close', at)));
    for (const held of receipts) attempt(() => this.#revoke(held, 'session-close', at));
    // The caller then gets the first error instead of the list. What failed is still in its map,
    // so another call tries it again.
    if (failures.length > 0) throw failures[0];
    return Object.freeze(closed);
  }

  #mover(event: RationaleTicketEventName) {
    return (expectation: RationaleTicketCasExpectation, now?: number): Snapshot | null =>
      this.transition({ expectation, event, now });
  }

  #resolver(event: 'rationale-ready' | 'rationale-failed') {
    return (expectation: RationaleTicketCasExpectation, outcomes?: Outcomes, now?: number): Snapshot | null =>
      this.transition({ expectation, event, outcomes, now });
  }

  #consumer(event: 'allow-once' | 'reviewer-authorize-once', operation: TicketStoreOperation) {
    // The order keeps the approval to one use. The commit audits and moves the ticket, and only
    // then is the receipt registered. A second call with the same expectation finds no ticket at
    // that version.
    return (expectation: RationaleTicketCasExpectation, now?: number): HostConsumedAllowOnceReceipt | null => {
      const at = this.#advance(now);
      const held = this.#claim(expectation, event, at);
      const next = held && this.#next(held, event, at);
      if (!next) return null;
      const { control, sessionId } = held;
      const receipt = frozenCopy<HostConsumedAllowOnceReceipt>({
        contractVersion: RATIONALE_CONTRACT_VERSION,
        kind: 'host-consumed-allow-once-cas',
        receiptId: randomUUID(),
        ticketId: control.ticketId,
        actionDigest: control.action.actionDigest,
        invocationDigest: control.invocationDigest,
        consumedAt: at,
        ticket: next,
      });
      // Has to come before the commit, as a faulty receipt found later would already have used up
      // the ticket.
      assertHostConsumedAllowOnceReceipt(receipt, control, next, at);
      this.#commit(held, next, event, at, operation, receipt.receiptId);
      // From here on the receipt counts as authentic. It lapses at the ticket's limit, not some
      // time after its consumption.
      this.#receipts.set(receipt.receiptId, { receipt, sessionId, expiresAt: control.anchor.expiresAt });
      return receipt;
    };
  }

  /**
   * Gives the one time that a call works with. A `now` of 90 after one of 100 still yields 100.
   */
  #advance(now = Date.now()): number {
    if (!isTime(now)) throw new TypeError('invalid rationale ticket store time');
    this.#clock = Math.max(this.#clock, now);
    // No timer cleans up, so each advance does. An id dropped here is unknown afterwards, and
    // presenting it leaves no audit event.
    for (const [id, { expiresAt }] of this.#tombstones) if (expiresAt <= this.#clock) this.#tombstones.delete(id);
    return this.#clock;
  }

  #ticketsOf(sessionId: string): Snapshot[] {
    assertSessionId(sessionId);
    return [...this.#active.values()].filter((held) => held.sessionId === sessionId);
  }

  /** The ticket, if the caller knows it as it is. */
  #claim(expectation: RationaleTicketCasExpectation, event: RationaleTicketEventName, at: number): Snapshot | null {
    // Checks the form only. An unknown state name or a negative version passes, then fails to
    // match and ends the ticket as stale.
    if (!hasShape(expectation, EXPECTATION)) throw new TypeError('invalid rationale ticket expectation');
    const { sessionId, ticketId, actionDigest, expectedState, expectedVersion } = expectation;
    const held = this.#active.get(ticketId);
    // Also true when no ticket is held, for then undefined is compared with a text.
    if (held?.sessionId !== sessionId) {
      this.#rejectReplay(ticketId, at);
      return null;
    }
    // Say two parties know version 0. The first move makes it 1; the second still shows 0, so the
    // ticket is retired as version 2 and that caller gets null.
    if (held.ticket.actionDigest !== actionDigest) this.#retire(held, 'identity-mismatch', at);
    else if (held.ticket.state !== expectedState || held.version !== expectedVersion) {
      this.#retire(held, 'stale-replay', at);
    } else if (event === 'expire' || !this.#hasExpired(held, at)) return held;
    return null;
  }

  /**
   * `#claim` skips this for an explicit `expire`. Otherwise the ticket would be retired here, and
   * the caller would get null in place of the final snapshot.
   */
  #hasExpired(held: Snapshot, at: number): boolean {
    if (at < held.control.anchor.expiresAt) return false;
    this.#retire(held, 'expire', at);
    return true;
  }

  /** Null after a move that the ticket doesn't allow, which also ends it. */
  #next(held: Snapshot, event: RationaleTicketEventName, at: number, outcomes?: Outcomes) {
    try {
      // Both calls stand inside the try, so an event that cannot be built is treated like a move
      // that isn't allowed.
      return applyRationaleTicketEvent(held.ticket, createRationaleTicketEvent(held.control, event, outcomes));
    } catch {
      this.#retire(held, 'stale-replay', at);
      return null;
    }
  }

  #retire(
    held: Snapshot,
    event: 'stale-replay' | 'identity-mismatch' | 'expire' | 'session-close',
    at: number,
  ): Snapshot {
    // Errors go out to the caller here: retiring is itself the fallback of `#next`, and there is
    // no further one.
    const next = applyRationaleTicketEvent(held.ticket, createRationaleTicketEvent(held.control, event));
    return this.#commit(held, next, event, at);
  }

  #commit(
    held: Snapshot,
    ticket: RationaleTicketStateRecord,
    event: RationaleTicketEventName,
    at: number,
    operation: TicketStoreOperation = isTerminalState(ticket.state) ? 'retired' : 'transitioned',
    receiptId: string | null = null,
  ): Snapshot {
    // A new object, not a change in place, so snapshots handed out earlier keep their old version
    // and can be told apart.
    const snapshot: Snapshot = Object.freeze({ ...held, ticket, version: held.version + 1, updatedAt: at });
    const { ticketId, anchor } = held.control;
    const facts = factsOf(snapshot);
    // If the sink throws, both maps are untouched and the old version stays valid.
    this.#audit(operation, event, factsOf(held), facts, at, receiptId);
    if (!isTerminalState(ticket.state)) this.#active.set(ticketId, snapshot);
    else {
      this.#active.delete(ticketId);
      // At or past the limit no tombstone is kept, as the next `#advance` would drop it anyway.
      if (at < anchor.expiresAt) this.#tombstones.set(ticketId, { ...facts, expiresAt: anchor.expiresAt });
    }
    return snapshot;
  }

  #revoke({ receipt, sessionId }: HeldReceipt, event: 'expire' | 'session-close', at: number): void {
    const { receiptId, ticketId, actionDigest, invocationDigest, ticket } = receipt;
    const { state, terminalReason } = ticket;
    // On expiry this is null: `#advance` drops the tombstone at the same limit at which the
    // receipt lapses.
    const version = this.#tombstones.get(ticketId)?.version ?? null;
    const facts = { sessionId, ticketId, actionDigest, invocationDigest, state, version, terminalReason };
    // Previous and new facts are the same, because the ticket doesn't move; only its permission
    // ends.
    this.#audit('receipt-revoked', event, facts, facts, at, receiptId);
    this.#receipts.delete(receiptId);
  }

  /** Writes down that somebody presented a ticket that isn't theirs or is over. Of unknown ones there is nothing to say. */
  #rejectReplay(ticketId: string, at: number): void {
    const held = this.#active.get(ticketId);
    const facts = held ? factsOf(held) : this.#tombstones.get(ticketId);
    if (facts) this.#audit('replay-rejected', 'stale-replay', facts, facts, at);
  }

  #audit(
    operation: TicketStoreOperation,
    event: RationaleTicketEventName | null,
    previous: TicketFacts | null,
    { sessionId, ticketId, actionDigest, invocationDigest, state, version, terminalReason }: TicketFacts,
    at: number,
    receiptId: string | null = null,
  ): void {
    // An async function also fits a callback type that returns void, so the result is looked at as
    // unknown.
    const written: unknown = this.#onAudit(
      Object.freeze({
        contractVersion: RATIONALE_CONTRACT_VERSION,
        kind: 'host-rationale-ticket-store-audit',
        operation,
        sessionId,
        ticketId,
        actionDigest,
        invocationDigest,
        event,
        previousState: previous?.state ?? null,
        state,
        previousVersion: previous?.version ?? null,
        version,
        terminalReason,
        receiptId,
        at,
      }),
    );
    if (typeof (written as PromiseLike<unknown> | undefined)?.then !== 'function') return;
    // The throw below already reports the failure. Without this catch, a later rejection of the
    // promise would also surface as unhandled.
    Promise.resolve(written).catch(() => undefined);
    throw new TypeError('rationale ticket store audit sink must commit synchronously');
  }
}

/**
 * May stand below the class because it is read only when a method runs, after the module has
 * loaded.
 */
const EXPECTATION: Shape<RationaleTicketCasExpectation> = {
  sessionId: isText(256),
  ticketId: isRationaleId,
  actionDigest: isDigest,
  expectedState: isText(256),
  expectedVersion: Number.isSafeInteger,
};

function assertSessionId(sessionId: unknown): void {
  if (!isText(256)(sessionId)) throw new TypeError('invalid rationale ticket store session id');
}

const factsOf = ({ sessionId, control, ticket, version }: Snapshot): TicketFacts => ({
  sessionId,
  ticketId: control.ticketId,
  actionDigest: control.action.actionDigest,
  invocationDigest: control.invocationDigest,
  state: ticket.state,
  version,
  terminalReason: ticket.terminalReason,
});

export function toRationaleTicketCasExpectation(snapshot: Snapshot): RationaleTicketCasExpectation {
  const { contractVersion, kind, sessionId, control, ticket, version } = snapshot;
  assertRationaleTicketStateRecord(ticket);
  const { ticketId, actionDigest, state: expectedState } = ticket;
  // The snapshot holds its session, ticket id and action digest twice. A mixed one fails here,
  // whereas in the store a mismatch could end the ticket.
  const isWhole =
    contractVersion === RATIONALE_CONTRACT_VERSION &&
    kind === 'host-rationale-ticket-snapshot' &&
    sessionId === control.anchor.sessionId &&
    ticketId === control.ticketId &&
    actionDigest === control.action.actionDigest &&
    Number.isSafeInteger(version) &&
    version >= 0;
  if (!isWhole) throw new TypeError('invalid host rationale ticket snapshot');
  return Object.freeze({ sessionId, ticketId, actionDigest, expectedState, expectedVersion: version });
}
