/*
 * Numbers the changes published for a target, queues them and hands them in batches to the
 * target's onEvents. publish fills queued, #schedule arms a timer, #send moves a batch from queued
 * to inFlight, and acknowledge empties inFlight and schedules again, so a window that stops
 * acknowledging stops the flow once the in-flight limit is reached. An adapter for a source must
 * be registered before a target that names it. A target whose isCurrent turns false is dropped
 * when publish or #send next comes to it.
 */
import { utf8Length } from '../../shared/utf8-length.ts';
import {
  OBSERVATION_LIMITS as limits,
  type ObservationEvent,
  type ObservationTarget,
  type ObservedChange,
} from '../../shared/observation.ts';

// Carries to the windows what agents do to what they show. Each target has a queue of its own, and a window that shows
// less than it is sent gets one note that something is missing instead of an endless backlog.

const MAX_SNAPSHOT_BYTES = 4_194_304;

type Source = ObservationEvent['source'];

export interface ObservationAdapter {
  readonly source: Source;
  dispose(): void;
}

export class ObservationCapacityError extends Error {
  override name = 'ObservationCapacityError';
}

interface Queued {
  readonly event: ObservationEvent;
  readonly bytes: number;
}

/**
 * The counters keep acknowledged <= sent <= nextSeq. queued holds events not yet handed over, in
 * ascending seq and all above sent; inFlight holds those handed over and not yet acknowledged.
 */
interface TargetState {
  readonly target: ObservationTarget;
  readonly sessionId: string;
  readonly source: Source;
  readonly isCurrent: () => boolean;
  readonly onEvents: (events: ObservationEvent[]) => void;
  nextSeq: number;
  acknowledged: number;
  sent: number;
  queued: Queued[];
  inFlight: ObservationEvent[];
  timer: NodeJS.Timeout | undefined;
}

export type NewTarget = Pick<TargetState, 'target' | 'sessionId' | 'source' | 'isCurrent' | 'onEvents'>;

export class ObservationDaemon {
  readonly #adapters = new Map<Source, ObservationAdapter>();
  readonly #targets = new Map<string, TargetState>();
  #disposed = false;

  registerAdapter(adapter: ObservationAdapter): void {
    if (this.#disposed || this.#adapters.has(adapter.source)) {
      throw new Error('Observation adapter already registered.');
    }
    this.#adapters.set(adapter.source, adapter);
  }

  hasCapacity(): boolean {
    return this.#targets.size < limits.maxViews;
  }

  registerTarget({ target, ...facts }: NewTarget): void {
    if (this.#disposed || this.#targets.has(target.id)) throw new Error('Observation target already registered.');
    if (!this.#adapters.has(facts.source)) throw new Error('Observation source is not registered.');
    // Checked last, so this error class tells the caller that nothing but the number of targets
    // stood in the way.
    if (!this.hasCapacity()) throw new ObservationCapacityError();
    // eventOf raises nextSeq before using it, so the first event has number 1, and acknowledging 0
    // is valid from the start.
    const counters = { nextSeq: 0, acknowledged: 0, sent: 0, timer: undefined };
    this.#targets.set(target.id, { target: { ...target }, ...facts, ...counters, queued: [], inFlight: [] });
  }

  /** The number of the event. Nothing when nobody follows the target any more. */
  publish(targetId: string, change: ObservedChange): number | undefined {
    const state = this.#live(targetId);
    if (!state) return undefined;
    // Measured before eventOf runs: a refused snapshot uses up no number and leaves the queue as
    // it was.
    if (change.kind === 'snapshot' && utf8Length(JSON.stringify(change.after)) > MAX_SNAPSHOT_BYTES) {
      throw new Error('Observation snapshot limit exceeded.');
    }
    const event = eventOf(state, change);
    const replaced = supersededBy(event);
    // The newer event goes to the end instead of taking the old place. With element A as 1 and B
    // as 2 queued, a new A becomes 3 and the queue is 2, 3. Number 1 is never sent, so a window
    // must expect gaps.
    state.queued = state.queued.filter(({ event: earlier }) => !replaced(earlier));
    state.queued.push(queuedOf(event));
    const bytes = state.queued.reduce((sum, queued) => sum + queued.bytes, 0);
    // On overflow the queue shrinks to its latest snapshot, if it has one, and a fresh note; an
    // earlier resync note goes with the rest. The number returned below may then belong to an
    // event that was just dropped, which retains can tell.
    if (state.queued.length > limits.maxQueuedEvents || bytes > limits.maxQueuedElementBytes) {
      const snapshot = state.queued.findLast(({ event: { kind } }) => kind === 'snapshot');
      const note = eventOf(state, { kind: 'status', before: null, after: { code: 'resync-required' } });
      state.queued = [...(snapshot ? [snapshot] : []), queuedOf(note)];
    }
    this.#schedule(state);
    return event.seq;
  }

  /** What the window has shown up to there, and makes room for more. */
  acknowledge(targetId: string, seq: number): ObservationEvent[] {
    const state = this.#targets.get(targetId);
    if (!state || !Number.isSafeInteger(seq) || seq < 0 || seq > state.sent) {
      throw new Error('Invalid observation acknowledgement.');
    }
    // A repeated or late acknowledgement is no error. Acknowledging covers everything up to seq:
    // with 1, 3 and 4 in flight, 3 returns 1 and 3 and leaves 4.
    if (seq <= state.acknowledged) return [];
    state.acknowledged = seq;
    const shown = state.inFlight.filter((event) => event.seq <= seq);
    state.inFlight = state.inFlight.filter((event) => event.seq > seq);
    this.#schedule(state);
    return shown;
  }

  retains(targetId: string, seq: number): boolean {
    const { queued = [], inFlight = [] } = this.#targets.get(targetId) ?? {};
    return [...queued.map(({ event }) => event), ...inFlight].some((event) => event.seq === seq);
  }

  discardPending(targetId: string): void {
    const state = this.#targets.get(targetId);
    if (!state) return;
    clearTimeout(state.timer);
    // Raising acknowledged to sent lets a late acknowledgement of discarded events return nothing
    // instead of throwing. The timer must be unset as well, since #schedule takes a set one for a
    // pending send.
    Object.assign(state, { timer: undefined, queued: [], inFlight: [], acknowledged: state.sent });
  }

  release(targetId: string): void {
    this.discardPending(targetId);
    this.#targets.delete(targetId);
  }

  /** The window hears that it is over. */
  endTarget(targetId: string): void {
    const state = this.#targets.get(targetId);
    if (!state) return;
    this.discardPending(targetId);
    // Sent directly, past queue and limits, because release would clear a timer before it fired.
    // The target goes even when onEvents throws, and the error still reaches the caller.
    try {
      state.onEvents([eventOf(state, { kind: 'status', before: null, after: { code: 'session-cleared' } })]);
    } finally {
      this.release(targetId);
    }
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    // Targets go before adapters, so an adapter that publishes while it is being disposed finds no
    // target and gets undefined.
    for (const id of this.#targets.keys()) this.release(id);
    for (const adapter of this.#adapters.values()) adapter.dispose();
    this.#adapters.clear();
  }

  #live(targetId: string): TargetState | undefined {
    const state = this.#targets.get(targetId);
    if (state?.isCurrent()) return state;
    this.release(targetId);
    return undefined;
  }

  #schedule(state: TargetState): void {
    const [first] = state.queued;
    const isSnapshotShown = state.inFlight.some(({ kind }) => kind === 'snapshot');
    const mustWait =
      state.inFlight.length >= limits.maxInFlightEvents || (first?.event.kind === 'snapshot' && isSnapshotShown);
    if (state.timer || !first || mustWait) return;
    // The zero delay gathers what is published in one synchronous run, which gives newer events
    // the chance to replace queued ones. unref keeps a waiting send from holding the process open.
    state.timer = setTimeout(() => this.#send(state), 0).unref();
  }

  #send(state: TargetState): void {
    state.timer = undefined;
    const { id } = state.target;
    if (this.#targets.get(id) !== state || !this.#live(id)) return;
    let count = Math.min(limits.batchEvents, limits.maxInFlightEvents - state.inFlight.length);
    // A window draws one whole state at a time.
    const nextSnapshot = state.queued.findIndex(({ event }) => event.kind === 'snapshot');
    // With element 5, snapshot 6 and element 7 queued and a snapshot in flight, nextSnapshot is 1
    // and just 5 goes out. One cut is enough, as supersededBy leaves at most one snapshot in the
    // queue.
    if (nextSnapshot !== -1 && state.inFlight.some(({ kind }) => kind === 'snapshot'))
      count = Math.min(count, nextSnapshot);
    const batch = state.queued.splice(0, count).map(({ event }) => event);
    const last = batch.at(-1);
    // Empty when a snapshot came to the head after the timer was armed. Nothing is armed again
    // here; the acknowledgement of the earlier snapshot does that.
    if (!last) return;
    state.inFlight.push(...batch);
    // Set before onEvents runs, so that the callback can acknowledge the batch at once without
    // being refused.
    state.sent = last.seq;
    try {
      state.onEvents(batch);
    } catch (error) {
      // A failure of a window that is gone is swallowed. Otherwise the error leaves a timer
      // callback and surfaces as an uncaught exception; the target is released in both cases.
      const wasCurrent = state.isCurrent();
      this.release(id);
      if (wasCurrent) throw error;
      return;
    }
    this.#schedule(state);
  }
}

function eventOf(state: TargetState, change: ObservedChange): ObservationEvent {
  const { source, sessionId, target } = state;
  state.nextSeq += 1;
  return { source, actor: 'agent', sessionId, target: { ...target }, seq: state.nextSeq, ts: Date.now(), ...change };
}

const queuedOf = (event: ObservationEvent): Queued => ({ event, bytes: utf8Length(JSON.stringify(event)) });

/** What need not be shown any more once this is. */
function supersededBy({ kind, element }: ObservationEvent): (earlier: ObservationEvent) => boolean {
  if (kind === 'snapshot') return (earlier) => earlier.kind === 'snapshot';
  if (kind !== 'element') return () => false;
  // Elements are compared by their JSON text, so the same properties in another order count as
  // another element.
  const name = JSON.stringify(element);
  return (earlier) => earlier.kind === 'element' && JSON.stringify(earlier.element) === name;
}
