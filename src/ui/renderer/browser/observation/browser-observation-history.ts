/*
 * Keeps a bounded list of recent agent events for each observed target and answers which one to
 * show for a tab. accept checks a batch, stores what is new, tells the subscribers once and then
 * acknowledges each touched target. Targets leave through a clearing event, through the limit on
 * their number or through dispose, and their ids are remembered for a while so that late events
 * are refused. latest and all only read from the stored histories.
 */
import type { BrowserActionRecord } from '../../../../shared/browser-observation.ts';
import { Emitter } from '../../../../shared/event.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import { OBSERVATION_LIMITS, type ObservationAck, type ObservationEvent } from '../../../../shared/observation.ts';
import { isPositiveSafeInteger } from '../../../../shared/safe-integer.ts';

export type BrowserActionEvent = ObservationEvent & { readonly kind: 'action'; readonly after: BrowserActionRecord };
export type BrowserStatusEvent = ObservationEvent & { readonly kind: 'status'; readonly after: { code: string } };
export type BrowserEvent = BrowserActionEvent | BrowserStatusEvent;

type Acknowledge = (ack: ObservationAck) => Promise<{ ok: boolean }>;

/**
 * Changed in place, so #confirm can tell by identity whether a target still has the same history.
 * seq is the highest number taken so far, and 0 before the first event.
 */
interface History {
  readonly sessionId: string;
  readonly hostSessionId: string | undefined;
  events: readonly BrowserEvent[];
  seq: number;
}

const { browserHistoryEvents: MAX_EVENTS, maxViews: MAX_TARGETS } = OBSERVATION_LIMITS;

// What agents did last in the tabs of this window. The main process sends no more than is acknowledged here.
export class BrowserObservationHistory {
  readonly #acknowledge: Acknowledge;
  readonly #changed = new Emitter<void>();
  readonly #histories = new Map<string, History>();
  /** Late events of what was let go must not bring it back. */
  readonly #retired = new Set<string>();
  #isDisposed = false;
  /**
   * The last result of all, kept until #tell clears it, so that readers get the same array as long
   * as nothing has changed.
   */
  #all: readonly BrowserEvent[] | undefined;

  readonly subscribe = this.#changed.event;

  constructor(acknowledge: Acknowledge) {
    this.#acknowledge = acknowledge;
  }

  readonly accept = (events: readonly unknown[]): void => {
    if (this.#isDisposed) return;
    // Several events of one target need just one acknowledgement, which carries the newest seq.
    const touched = new Set<string>();
    let isChanged = false;
    for (const event of events) {
      if (!isBrowserEvent(event) || !this.#take(event)) continue;
      isChanged = true;
      touched.add(event.target.id);
    }
    if (!isChanged) return;
    this.#tell();
    for (const targetId of touched) {
      // The target may be gone again by now, cleared or pushed out within the same batch.
      const history = this.#histories.get(targetId);
      if (history) void this.#confirm(targetId, history);
    }
  };

  /** What is to be said of a tab: the last thing that an agent did in it, or why nothing can be told. */
  readonly latest = (rendererTabId: string, sessionId?: string): BrowserEvent | undefined => {
    const candidates = [...this.#histories.values()].flatMap((history) => {
      // A session can be asked for by either of its two ids.
      const isAsked = sessionId !== undefined && sessionsOf(history).includes(sessionId);
      if (sessionId !== undefined && !isAsked) return [];
      const action = history.events.findLast(
        (event) => event.kind === 'action' && event.after.rendererTabId === rendererTabId,
      );
      const last = history.events.at(-1);
      // A status names no tab. It counts only if the session was asked for or an agent has acted
      // in this tab. With an action at seq 5 and a last status at 6, the status wins. Equal
      // numbers count as well, because the mark that #confirm adds repeats the seq of the event
      // before it.
      const tellsMore = last?.kind === 'status' && (isAsked || action) && last.seq >= (action?.seq ?? 0);
      return (tellsMore ? last : action) ?? [];
    });
    return candidates.toSorted(byTime).at(-1);
  };

  /** For every tab that an agent has acted in. */
  readonly all = (): readonly BrowserEvent[] => {
    const tabIds = [...this.#histories.values()].flatMap(({ events }) =>
      events.flatMap((event) => (event.kind === 'action' ? (event.after.rendererTabId ?? []) : [])),
    );
    // Each id comes from a stored action, so latest finds at least that one.
    this.#all ??= [...new Set(tabIds)].map((tabId) => this.latest(tabId)!);
    return this.#all;
  };

  readonly dispose = (): void => {
    if (this.#isDisposed) return;
    // Set first, so that acknowledgements still under way no longer add an error mark.
    this.#isDisposed = true;
    for (const targetId of [...this.#histories.keys()]) this.#release(targetId);
    this.#tell();
  };

  #take(event: BrowserEvent): boolean {
    const { target, sessionId, seq } = event;
    const known = this.#histories.get(target.id);
    // A known target must keep both session ids, and its numbers must rise. After seq 7, another 7
    // or a 5 is dropped, while 8 or 10 is taken; gaps are allowed.
    const isForeign =
      known && (known.sessionId !== sessionId || known.hostSessionId !== target.hostSessionId || known.seq >= seq);
    if (this.#retired.has(target.id) || isForeign) return false;
    // The session has ended at the sender, so the target is dropped without a release message.
    if (event.kind === 'status' && event.after.code === 'session-cleared') {
      this.#retire(target.id);
      return true;
    }
    const history = known ?? { sessionId, hostSessionId: target.hostSessionId, events: [], seq: 0 };
    history.events = [...history.events, event].slice(-MAX_EVENTS);
    history.seq = seq;
    this.#histories.set(target.id, history);
    // A Map keeps the order of insertion, and setting a known key does not move it. The target
    // that was added first goes.
    if (this.#histories.size > MAX_TARGETS) this.#release([...this.#histories.keys()][0]!);
    return true;
  }

  /**
   * If the acknowledgement fails, the history gets a mark that says so. This is skipped when newer
   * events have come or the target was let go, since the answer then concerns an outdated state.
   */
  async #confirm(targetId: string, history: History): Promise<void> {
    const { sessionId, seq } = history;
    const answer = await this.#acknowledge({ action: 'rendered', targetId, sessionId, seq }).catch(() => undefined);
    const isCurrent = !this.#isDisposed && this.#histories.get(targetId) === history && history.seq === seq;
    const last = history.events.at(-1);
    if (answer?.ok || !isCurrent || !last) return;
    // The mark copies seq and time from the last event, and history.seq stays as it is, so the
    // next real event is still accepted.
    const mark: BrowserStatusEvent = { ...last, kind: 'status', before: null, after: { code: 'observation-error' } };
    history.events = [...history.events, mark].slice(-MAX_EVENTS);
    this.#tell();
  }

  #release(targetId: string): void {
    // Read before #retire, which deletes the history.
    const { sessionId, seq } = this.#histories.get(targetId)!;
    this.#retire(targetId);
    this.#acknowledge({ action: 'release', targetId, sessionId, seq }).then(
      ({ ok }) => ok || console.warn('Browser observation release was refused.'),
      (error: unknown) => console.warn('Browser observation release failed.', error),
    );
  }

  #retire(targetId: string): void {
    this.#histories.delete(targetId);
    this.#retired.add(targetId);
    // Only the most recent ids are remembered; the oldest makes room, so the set cannot grow
    // without end.
    if (this.#retired.size > MAX_TARGETS) this.#retired.delete([...this.#retired][0]!);
  }

  #tell(): void {
    // Cleared before the event fires, or listeners that call all would get the old list.
    this.#all = undefined;
    this.#changed.fire();
  }
}

function isBrowserEvent(value: unknown): value is BrowserEvent {
  if (!isRecord(value) || value.source !== 'browser' || value.actor !== 'agent') return false;
  // The sequence must be positive, so a first event always exceeds the 0 that a new history starts
  // with.
  const { seq, ts, kind, target, after } = value;
  const isKnown = kind === 'action' || kind === 'status';
  return isKnown && isRecord(target) && isRecord(after) && isPositiveSafeInteger(seq) && Number.isFinite(ts);
}

const sessionsOf = ({ sessionId, hostSessionId }: History) => [sessionId, hostSessionId];

/**
 * Orders by time, then by sequence, then by target id, so that the choice does not depend on the
 * order of the map.
 */
const byTime = (a: BrowserEvent, b: BrowserEvent) =>
  a.ts - b.ts || a.seq - b.seq || (a.target.id > b.target.id ? 1 : -1);
