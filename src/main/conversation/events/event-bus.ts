/*
 * Numbers the events of each session, hands them to subscribers and keeps the latest ones for
 * readers that come back. Publishing stores the frozen event first, then evicts sessions beyond
 * the limit, and delivers last, so a listener that calls back into the bus finds it up to date. An
 * evicted session leaves its last cursor behind as a tombstone, and tombstones are limited as
 * well. Whatever is forgotten shows up as a required snapshot and not as a silent gap.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { isNonNegativeSafeInteger, requirePositiveInteger } from '../../../shared/safe-integer.ts';
import { createLogger } from '../../logging/logger.ts';
import { frozenCopy } from './frozen-copy.ts';

// Readers of a conversation come and go. Each event has a cursor, and a reader that returns with the last one it saw
// either catches up or learns that it missed something and must look at the whole again.
export interface ConversationEvent<Payload> {
  readonly version: 1;
  readonly eventId: string;
  readonly sessionId: string;
  readonly cursor: number;
  readonly channel: string;
  readonly turnId?: string;
  readonly emittedAt: number;
  readonly payload: Payload;
}

export interface ConversationEventBusOptions {
  replayLimitPerSession?: number;
  maxTrackedSessions?: number;
  now?: () => number;
}

export interface PublishRequest<Payload> {
  sessionId: string;
  channel: string;
  turnId?: string;
  payload: Payload;
  /** false: delivered and counted, but not kept for readers that come later. */
  replay?: boolean;
}

export interface SubscribeOptions {
  sessionId?: string;
  afterCursor?: number;
  replay?: 'none' | 'available';
}

export interface EventReplay<Payload> {
  sessionId: string;
  afterCursor: number | null;
  oldestRetainedCursor: number | null;
  latestCursor: number;
  /**
   * Stays false when no afterCursor was given, even if older events are gone: such a reader made
   * no claim that could be wrong.
   */
  snapshotRequired: boolean;
  events: ConversationEvent<Payload>[];
}

interface TrackedSession<Payload> {
  latestCursor: number;
  /** The newest event that the ring does not hold: who has not seen it cannot catch up. */
  lostCursor: number;
  ring: ConversationEvent<Payload>[];
}

interface Subscriber<Payload> {
  readonly listener: (event: ConversationEvent<Payload>) => void;
  readonly sessionId: string | undefined;
  isActive: boolean;
  isDelivering: boolean;
  /**
   * Events queued for this reader and not yet handed to its listener, oldest first.
   */
  pending: ConversationEvent<Payload>[];
}

const log = createLogger('conversation-events');

export class ConversationEventBus<Payload = unknown> {
  readonly #replayLimit: number;
  readonly #maxSessions: number;
  readonly #now: () => number;
  // Both in order of last use, the latest at the end.
  readonly #sessions = new Map<string, TrackedSession<Payload>>();
  /**
   * The last cursor of sessions that were evicted. An id is in this map or in `#sessions`, not in
   * both.
   */
  readonly #tombstones = new Map<string, number>();
  readonly #subscribers = new Set<Subscriber<Payload>>();
  #published = 0;
  /**
   * Never goes back to false: once one tombstone is dropped, an unknown id may be a forgotten
   * session as well as a new one.
   */
  #forgotSessions = false;

  constructor({ replayLimitPerSession = 256, maxTrackedSessions = 256, now = Date.now }: ConversationEventBusOptions) {
    // Zero is allowed and means that no event is kept, so each one counts as lost for later
    // readers.
    if (!isNonNegativeSafeInteger(replayLimitPerSession)) {
      throw new RangeError('replayLimitPerSession must be a non-negative safe integer.');
    }
    this.#replayLimit = replayLimitPerSession;
    this.#maxSessions = requirePositiveInteger(
      maxTrackedSessions,
      'maxTrackedSessions must be a positive safe integer.',
    );
    this.#now = now;
  }

  publish(request: PublishRequest<Payload>): ConversationEvent<Payload> {
    const { sessionId, channel, turnId, payload, replay = true } = request;
    requireName(sessionId, 'sessionId');
    requireName(channel, 'channel');
    if (turnId !== undefined) requireName(turnId, 'turnId');
    // The checks, the clock and the copy of the payload all come before the first change of state,
    // so a publish that throws uses up no cursor.
    const emittedAt = this.#now();
    if (!Number.isFinite(emittedAt)) throw new RangeError('Conversation event clock must return a finite number.');

    const session = this.#sessions.get(sessionId) ?? this.#returningSession(sessionId);
    const cursor = session.latestCursor + 1;
    const event: ConversationEvent<Payload> = definedFields({
      version: 1,
      eventId: `${sessionId}:${cursor}`,
      sessionId,
      cursor,
      channel,
      turnId,
      emittedAt,
      payload: frozenCopy(payload),
    });
    Object.freeze(event);
    session.latestCursor = cursor;
    this.#keep(session, event, replay);
    this.#tombstones.delete(sessionId);
    touch(this.#sessions, sessionId, session);
    this.#published += 1;
    this.#evict(sessionId);

    // A reader without a sessionId matches every session. The list is fixed here, so a listener
    // that subscribes someone during delivery does not add to it.
    const readers = [...this.#subscribers].filter((reader) => (reader.sessionId ?? sessionId) === sessionId);
    // All queues are filled before any listener runs. Otherwise, if the first reader answered
    // event 1 by publishing event 2, the second reader would get 2 before 1.
    for (const reader of readers) reader.pending.push(event);
    for (const reader of readers) deliver(reader);
    return event;
  }

  /** No session's cursor exceeds the number of all events, so whoever returns from oblivion starts above its old ones. */
  #returningSession(sessionId: string): TrackedSession<Payload> {
    // A tombstone of 2 makes the next cursor 3. With the tombstone gone and 8 events published in
    // all, the next is 9. The ring starts empty and the lost cursor equals the latest, so older
    // readers have to take a snapshot.
    const latestCursor = this.#tombstones.get(sessionId) ?? (this.#forgotSessions ? this.#published : 0);
    return { latestCursor, lostCursor: latestCursor, ring: [] };
  }

  #keep(session: TrackedSession<Payload>, event: ConversationEvent<Payload>, replay: boolean): void {
    if (replay && this.#replayLimit > 0) {
      session.ring.push(event);
      if (session.ring.length > this.#replayLimit) {
        // The maximum matters when an unkept event is newer than the one that drops out: with a
        // limit of 2, events 1, 3 and 4 kept and 2 not, dropping 1 must leave the lost cursor at
        // 2.
        session.lostCursor = Math.max(session.lostCursor, session.ring.shift()!.cursor);
      }
    } else {
      session.lostCursor = event.cursor;
    }
  }

  read(sessionId: string, { afterCursor }: { afterCursor?: number } = {}): EventReplay<Payload> {
    requireName(sessionId, 'sessionId');
    if (afterCursor !== undefined && !isNonNegativeSafeInteger(afterCursor)) {
      throw new TypeError('afterCursor must be a non-negative safe integer.');
    }
    const session = this.#sessions.get(sessionId);
    const tombstone = this.#tombstones.get(sessionId);
    // Reading counts as use and moves the session, or its tombstone, away from eviction.
    if (session) touch(this.#sessions, sessionId, session);
    else if (tombstone !== undefined) touch(this.#tombstones, sessionId, tombstone);

    const latestCursor = session?.latestCursor ?? tombstone ?? 0;
    // For an evicted session everything up to its latest cursor is lost, so just a reader that
    // stands exactly there has missed nothing.
    const lostCursor = session?.lostCursor ?? latestCursor;
    const isForgotten = !session && tombstone === undefined && this.#forgotSessions;
    const ring = session?.ring ?? [];
    // A cursor above the latest was not given out by this count, so it calls for a snapshot too.
    // The events still held are returned even then.
    return {
      sessionId,
      afterCursor: afterCursor ?? null,
      oldestRetainedCursor: ring[0]?.cursor ?? null,
      latestCursor,
      snapshotRequired:
        afterCursor !== undefined && (afterCursor > latestCursor || afterCursor < lostCursor || isForgotten),
      events: ring.filter((event) => event.cursor > (afterCursor ?? 0)),
    };
  }

  subscribe(
    listener: (event: ConversationEvent<Payload>) => void,
    { sessionId, afterCursor, replay }: SubscribeOptions = {},
  ): { replay?: EventReplay<Payload>; unsubscribe: () => void } {
    if (typeof listener !== 'function') throw new TypeError('Conversation event listener must be a function.');
    if (replay !== undefined && replay !== 'none' && replay !== 'available') {
      throw new TypeError("Conversation event replay must be 'none' or 'available'.");
    }
    if (sessionId === undefined && afterCursor !== undefined) throw new TypeError('afterCursor requires a sessionId.');
    if (sessionId === undefined && replay === 'available') throw new TypeError('Replay requires a sessionId.');

    // Reading and adding the reader happen in one synchronous stretch, so no event falls between
    // the replay and live delivery. The result goes back to the caller whenever a session is
    // named, whether or not the listener gets the events too.
    const missed = sessionId === undefined ? undefined : this.read(sessionId, { afterCursor });
    // Copied because delivery shifts events off this array, which would empty the replay that the
    // caller receives.
    const pending = replay === 'available' && missed ? [...missed.events] : [];
    const reader: Subscriber<Payload> = { listener, sessionId, isActive: true, isDelivering: false, pending };
    this.#subscribers.add(reader);
    // Kept events reach the listener before this method returns, thus before the caller holds
    // `unsubscribe`.
    deliver(reader);
    return definedFields({ replay: missed, unsubscribe: () => this.#unsubscribe(reader) });
  }

  #unsubscribe(reader: Subscriber<Payload>): void {
    // A second call does nothing. Clearing the flag below also stops a delivery that is under way.
    if (!this.#subscribers.delete(reader)) return;
    reader.isActive = false;
    reader.pending = [];
    // The session may have stayed beyond the limit just because this reader followed it.
    this.#evict();
  }

  subscriberCount(): number {
    return this.#subscribers.size;
  }

  /** A session that somebody follows stays, even beyond the limit. */
  #evict(justPublished?: string): void {
    if (this.#sessions.size <= this.#maxSessions && this.#tombstones.size <= this.#maxSessions) return;
    const followed = new Set([...this.#subscribers].map((reader) => reader.sessionId));
    while (this.#sessions.size > this.#maxSessions) {
      // The session just published to is spared, or it would be dropped at once when all the
      // others are followed.
      const oldest = [...this.#sessions].find(([id]) => id !== justPublished && !followed.has(id));
      if (!oldest) break;
      this.#sessions.delete(oldest[0]);
      touch(this.#tombstones, oldest[0], oldest[1].latestCursor);
    }
    while (this.#tombstones.size > this.#maxSessions) {
      const oldest = [...this.#tombstones.keys()].find((id) => !followed.has(id));
      if (oldest === undefined) break;
      this.#tombstones.delete(oldest);
      this.#forgotSessions = true;
    }
  }
}

function requireName(value: unknown, name: string): void {
  if (typeof value !== 'string' || value === '') throw new TypeError(`${name} must be a non-empty text.`);
}

function touch<V>(map: Map<string, V>, key: string, value: V): void {
  // Setting an existing key would leave it at its old place in the map, so it has to be deleted
  // first to move to the end.
  map.delete(key);
  map.set(key, value);
}

// An event that is published by a listener waits here until that listener is done, so each reader sees them in order.
function deliver<Payload>(reader: Subscriber<Payload>): void {
  if (reader.isDelivering) return;
  reader.isDelivering = true;
  while (reader.isActive && reader.pending.length > 0) {
    try {
      // Taken off the queue before the call, so an event whose listener throws is not delivered to
      // it again.
      reader.listener(reader.pending.shift()!);
    } catch (error) {
      log.error({ error }, 'A reader of conversation events failed'); // the turn and the other readers go on
    }
  }
  reader.isDelivering = false;
}
