/*
 * Remembers which call took the single justification round of an anchor and tool use, and issues a
 * receipt for it. `tryReserve` checks that anchor, action and batch are valid, drops what has
 * expired, and then makes a receipt, repeats the held one or answers null. `isCurrentReservation`
 * asks whether the store still holds a receipt, while `isValidHostAnchorRoundReservationReceipt`
 * compares one with its anchor, action and batch without the store. Reservations live in a map and
 * end with the process at the latest.
 */
import { randomUUID } from 'node:crypto';
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { isValidActionIdentity } from './action-identity.ts';
import { digestOf, frozenCopy, isCanonicalJson } from './canonical-record.ts';
import { hasShape, isCurrentVersion, isDigest, isOneOf, isRationaleId, isTime, type Shape } from './fields.ts';
import {
  type ActionIdentity,
  type HostAnchorRoundReservationReceipt,
  RATIONALE_CONTRACT_VERSION,
  type RequestAnchor,
  type TriggeringBatchDisposition,
} from './records.ts';
import { isValidRequestAnchor } from './request-anchor.ts';
import { isValidTriggeringBatchDisposition } from './triggering-batch.ts';

interface RoundRequest {
  readonly anchor: RequestAnchor;
  readonly action: ActionIdentity;
  readonly triggeringBatchDisposition: TriggeringBatchDisposition;
  readonly round: number;
  readonly now?: number;
}

/**
 * Session and expiry are taken from the anchor and kept beside the receipt, which has neither.
 */
interface Reservation {
  readonly receipt: HostAnchorRoundReservationReceipt;
  readonly sessionId: string;
  readonly expiresAt: number;
}

/** A call is justified once for each request of the user. A second reason for it finds the round taken. */
export class InMemoryHostAnchorRoundCasStore {
  readonly #reservations = new Map<string, Reservation>();

  /** Asked again for the same call, it answers the same reservation; null when the round went to another one. */
  tryReserve(request: RoundRequest): HostAnchorRoundReservationReceipt | null {
    const { anchor, action, triggeringBatchDisposition: batch, round, now = Date.now() } = request;
    // Arguments that are invalid throw; null is kept for a round that another call holds.
    if (round !== 1 || !isOneCall(anchor, action, batch, now, false)) {
      throw new TypeError('invalid anchor-round CAS reservation input');
    }
    // Expired reservations are removed only here, there is no timer. One that expires at 1000 is
    // already gone when `now` is 1000.
    for (const [key, { expiresAt }] of this.#reservations) if (expiresAt <= now) this.#reservations.delete(key);

    const { anchorId, sessionId, expiresAt } = anchor;
    const digests = {
      anchorDigest: digestOf(anchor),
      actionDigest: action.actionDigest,
      batchDigest: batch.batchDigest,
    };
    // The key names the tool use and not the action. The same tool use with a changed action
    // therefore finds the held entry, differs in its digests and gets null, while another tool use
    // under the same anchor has a round of its own.
    const key = digestOf([anchorId, batch.triggeringToolUseId]);
    const held = this.#reservations.get(key)?.receipt;
    if (held) {
      const { anchorDigest, actionDigest, batchDigest } = held;
      return canonicalJsonEqual({ anchorDigest, actionDigest, batchDigest }, digests) ? held : null;
    }
    const receipt = frozenCopy<HostAnchorRoundReservationReceipt>({
      contractVersion: RATIONALE_CONTRACT_VERSION,
      kind: 'host-anchor-round-cas-reservation',
      reservationId: randomUUID(),
      anchorId,
      ...digests,
      round: 1,
      expectedAnchorVersion: 0,
      committedAnchorVersion: 1,
      ticketId: randomUUID(),
      nonce: randomUUID(),
      reservedAt: now,
    });
    // Nothing is awaited between the lookup and this line, so two requests cannot both find the
    // key free.
    this.#reservations.set(key, { receipt, sessionId, expiresAt });
    return receipt;
  }

  /**
   * Compares content and not object identity, so a receipt that went through JSON and back is
   * still recognised.
   */
  isCurrentReservation(value: unknown): boolean {
    const held = [...this.#reservations.values()];
    return isCanonicalJson(value) && held.some(({ receipt }) => canonicalJsonEqual(receipt, value));
  }

  /**
   * Tells how many reservations were dropped, 0 for a session that has none.
   */
  closeSession(sessionId: string): number {
    if (typeof sessionId !== 'string' || sessionId === '') throw new TypeError('invalid anchor-round CAS session id');
    const closed = [...this.#reservations].filter(([, reservation]) => reservation.sessionId === sessionId);
    for (const [key] of closed) this.#reservations.delete(key);
    return closed.length;
  }

  clear(): void {
    this.#reservations.clear();
  }
}

const RECEIPT: Shape<HostAnchorRoundReservationReceipt> = {
  contractVersion: isCurrentVersion,
  kind: isOneOf('host-anchor-round-cas-reservation'),
  reservationId: isRationaleId,
  anchorId: isRationaleId,
  anchorDigest: isDigest,
  actionDigest: isDigest,
  batchDigest: isDigest,
  round: isOneOf(1),
  expectedAnchorVersion: isOneOf(0),
  committedAnchorVersion: isOneOf(1),
  ticketId: isRationaleId,
  nonce: isRationaleId,
  reservedAt: isTime,
};

/**
 * `isOneCall` must stay ahead of the casts, which rely on it. With an anchor created at 100 that
 * expires at 200, `reservedAt` may be 100 to 199 and not later than `now`. `allowExpired` is
 * passed on to the anchor's own check and does not widen that window.
 */
export const isValidHostAnchorRoundReservationReceipt = (
  receipt: unknown,
  anchor: unknown,
  action: unknown,
  batch: unknown,
  now: number,
  allowExpired = false,
): receipt is HostAnchorRoundReservationReceipt =>
  hasShape(receipt, RECEIPT) &&
  isOneCall(anchor, action, batch, now, allowExpired) &&
  receipt.anchorId === (anchor as RequestAnchor).anchorId &&
  receipt.anchorDigest === digestOf(anchor) &&
  receipt.actionDigest === (action as ActionIdentity).actionDigest &&
  receipt.batchDigest === (batch as TriggeringBatchDisposition).batchDigest &&
  receipt.reservedAt >= (anchor as RequestAnchor).createdAt &&
  receipt.reservedAt < (anchor as RequestAnchor).expiresAt &&
  receipt.reservedAt <= now;

const isOneCall = (anchor: unknown, action: unknown, batch: unknown, now: number, allowExpired: boolean): boolean =>
  isValidRequestAnchor(anchor, now, allowExpired) &&
  isValidActionIdentity(action) &&
  isValidTriggeringBatchDisposition(batch) &&
  action.anchorId === anchor.anchorId;
