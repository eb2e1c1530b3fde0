/*
 * Subscribes to the terminal events of one session and offers the newest command list as a store
 * that React can read. Events that come before the subscription is answered wait in a queue; the
 * answer names the target and its seq, and from then on only newer events for that target count.
 * After each batch the highest seq is acknowledged. A failure replaces the command list with an
 * error. The hook at the end ties connecting and releasing to the life of a component.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import { utf8Length } from '../../../../shared/utf8-length.ts';

// Follows the commands that the agent runs in the session's terminals. The main process keeps a view open for as long as
// each state that it sent is acknowledged, and until the view is released.
export interface ObservedCommand {
  id: string;
  toolUseId: string;
  sandbox?: { mode: SandboxMode; detail?: string };
}

export type SandboxMode = 'isolated' | 'unconfined' | 'disposable';
export type ObservationError = 'unavailable' | 'resync-required';

export interface TerminalObservationState {
  commands: readonly ObservedCommand[];
  error?: ObservationError;
}

type Answer = { ok: boolean; error?: string; observation?: unknown };

export interface ObservationBridge {
  onAgentObservation: (handler: (events: unknown[]) => void) => () => void;
  acknowledgeObservation: (request: unknown) => Promise<Answer>;
}

interface Binding {
  targetId: string;
  sessionId: string;
  seq: number;
}

interface ObservationEvent {
  target: { id: string };
  seq: number;
  kind: string;
  after: { commands?: ObservedCommand[]; code?: string } | null;
}

const LIMITS = { commands: 32, queuedEvents: 16, queuedBytes: 1_048_576 };
const nothing: TerminalObservationState = { commands: [] };

export class TerminalObservation {
  readonly #bridge: ObservationBridge;
  readonly #sessionId: string;
  readonly #changed = new Emitter<void>();
  /**
   * Newest event for each target id. It is filled only while there is no binding, since the target
   * that counts is not known before the answer.
   */
  readonly #queue = new Map<string, ObservationEvent>();
  #state = nothing;
  #binding: Binding | undefined;
  #lastSeq = 0;
  /**
   * Starts at -1 so that the seq of the binding itself is acknowledged too, even when no event was
   * queued.
   */
  #acknowledgedSeq = -1;
  #stopListening: (() => void) | undefined;
  #wasRefused = false;
  /** Which of the connections is the current one. Answers to an earlier one come too late. */
  #connection = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): TerminalObservationState => this.#state;

  constructor(bridge: ObservationBridge, sessionId: string) {
    this.#bridge = bridge;
    this.#sessionId = sessionId;
  }

  /** Listens first: what happens before the answer arrives is kept. */
  connect(): void {
    // Each answer carries the number of its own connection, so a late one can be told from the
    // current one.
    const connection = ++this.#connection;
    this.#wasRefused = false;
    this.#stopListening = this.#bridge.onAgentObservation((events) => this.#receive(events));
    this.#bridge.acknowledgeObservation({ action: 'subscribe-terminal', sessionId: this.#sessionId }).then(
      (answer) => this.#bind(answer, connection),
      () => this.#bind({ ok: false }, connection),
    );
  }

  /** A session that was not known yet may be, once its conversation has moved on. */
  conversationMovedOn(): void {
    if (this.#wasRefused) this.connect();
  }

  dispose(): void {
    // Makes an answer that is still on its way stale; #bind then releases the view it brings
    // instead of using it.
    this.#connection += 1;
    this.#disconnect();
    if (this.#binding) this.#release(this.#binding);
    this.#binding = undefined;
    this.#state = nothing;
  }

  #disconnect(): void {
    this.#stopListening?.();
    this.#stopListening = undefined;
    this.#queue.clear();
  }

  #bind(answer: Answer, connection: number): void {
    const binding = isBinding(answer.observation, this.#sessionId) ? answer.observation : undefined;
    if (connection !== this.#connection) {
      // Nobody uses this view any more, yet it was opened, so it has to be given back.
      if (answer.ok && binding) this.#release(binding);
    } else if (!answer.ok && answer.error === 'unauthorized') {
      // No error is published for a refusal. Listening stops, and conversationMovedOn may start a
      // new connection.
      this.#disconnect();
      this.#wasRefused = true;
    } else if (!answer.ok || !binding) {
      this.#publish({ commands: [], error: 'unavailable' });
    } else {
      this.#binding = binding;
      // Must be set before the queue is applied: with a binding at seq 3, a queued event with seq
      // 3 or lower is skipped and one with seq 4 is taken.
      this.#lastSeq = binding.seq;
      this.#acknowledgedSeq = -1;
      this.#apply([...this.#queue.values()]);
      this.#queue.clear();
    }
  }

  #receive(batch: unknown[]): void {
    const events = batch.filter((event) => isOurs(event, this.#sessionId));
    if (events.length === 0) return;
    if (this.#binding) this.#apply(events);
    else this.#keep(events);
  }

  #keep(events: ObservationEvent[]): void {
    for (const event of events) {
      const queued = this.#queue.get(event.target.id);
      if (!queued || queued.seq < event.seq) this.#queue.set(event.target.id, event);
    }
    const { queuedEvents, queuedBytes } = LIMITS;
    const queue = [...this.#queue.values()];
    // Both limits are checked after the merge, so repeated events for one target count once. Size
    // is that of the whole queue as JSON in UTF-8 bytes.
    if (queue.length <= queuedEvents && utf8Length(JSON.stringify(queue)) <= queuedBytes) return;
    this.#queue.clear();
    this.#publish({ commands: [], error: 'resync-required' });
  }

  /**
   * Needs a binding. A batch is folded into one state, so subscribers are told at most once for
   * it, and only the last seq is acknowledged.
   */
  #apply(events: ObservationEvent[]): void {
    const { targetId } = this.#binding!;
    let next = this.#state;
    for (const { target, seq, kind, after } of events) {
      if (target.id !== targetId || seq <= this.#lastSeq) continue;
      this.#lastSeq = seq;
      // A snapshot replaces the whole list and clears an earlier error. With more than 32 commands
      // the last ones in the list stay.
      if (kind === 'snapshot') next = { commands: (after?.commands ?? []).slice(-LIMITS.commands) };
      else next = { commands: [], error: after?.code === 'resync-required' ? 'resync-required' : 'unavailable' };
    }
    if (next !== this.#state) this.#publish(next);
    this.#acknowledge();
  }

  #acknowledge(): void {
    // A batch with nothing new leaves the seq as it was, and no second acknowledgement is sent.
    if (this.#acknowledgedSeq === this.#lastSeq) return;
    this.#acknowledgedSeq = this.#lastSeq;
    const binding = this.#binding!;
    const fail = () => {
      // The failure may arrive after dispose or after a new binding; it must not overwrite the
      // state of then.
      if (this.#binding === binding) this.#publish({ commands: [], error: 'unavailable' });
    };
    this.#send('rendered', { ...binding, seq: this.#lastSeq }).then(({ ok }) => ok || fail(), fail);
  }

  #release(binding: Binding): void {
    const fail = () => console.warn('Terminal observation release failed.');
    // A release refused as unauthorized is not worth a warning. Other failures are logged only, as
    // the view is already gone.
    this.#send('release', binding).then(({ ok, error }) => ok || error === 'unauthorized' || fail(), fail);
  }

  #send(action: 'rendered' | 'release', { targetId, sessionId, seq }: Binding): Promise<Answer> {
    return this.#bridge.acknowledgeObservation({ action, targetId, sessionId, seq });
  }

  #publish(state: TerminalObservationState): void {
    this.#state = state;
    this.#changed.fire();
  }
}

const isBinding = (value: unknown, sessionId: string): value is Binding =>
  isRecord(value) &&
  value.sessionId === sessionId &&
  typeof value.targetId === 'string' &&
  typeof value.seq === 'number';

const isOurs = (event: unknown, sessionId: string): event is ObservationEvent =>
  isRecord(event) &&
  event.source === 'terminal' &&
  event.actor === 'agent' &&
  event.sessionId === sessionId &&
  typeof event.seq === 'number' &&
  isRecord(event.target);

const observationBridge = () => (globalThis as { qor?: { preview?: ObservationBridge } }).qor?.preview;
/**
 * A constant function, so that React does not subscribe anew at each render while there is nothing
 * to observe.
 */
const unchanging = () => () => {};

export function useTerminalAgentObservation(
  sessionId: string | undefined,
  enabled: boolean,
  entryCount: number,
): TerminalObservationState {
  // A new session or a change of enabled makes a new object; the effect below disposes the old one
  // before it connects the new one.
  const observation = useMemo(() => {
    const bridge = observationBridge();
    return enabled && sessionId && bridge ? new TerminalObservation(bridge, sessionId) : undefined;
  }, [sessionId, enabled]);
  useEffect(() => {
    observation?.connect();
    return () => observation?.dispose();
  }, [observation]);
  // Also runs on mount, where it does nothing because no refusal has been noted yet.
  useEffect(() => observation?.conversationMovedOn(), [observation, entryCount]);
  // Without an observation the same empty object is returned each time. React compares snapshots
  // by identity and would render again for a fresh one.
  return useSyncExternalStore(observation?.subscribe ?? unchanging, observation?.getSnapshot ?? (() => nothing));
}
