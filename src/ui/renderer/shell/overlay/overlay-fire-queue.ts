/*
 * Holds the waiting cards of a window in one snapshot, together with which cards are expanded and
 * which columns show which conversation. The mutating methods build new collections and pass them
 * to `#change`, which swaps the snapshot and then notifies; the hook subscribes React components
 * to that. A fired card is first compared with the queued ones, to see whether it is outdated or
 * replaces some, and is then inserted by time.
 */
import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import type { OverlayItem, OverlaySource } from '../../../../shared/overlay-item.ts';
import { useWindowService } from '../window-services.ts';

export interface ThumbnailSession {
  token: object;
  sessionId: string;
}

export interface OverlayQueueSnapshot {
  queue: readonly OverlayItem[];
  expandedCardIds: ReadonlySet<string>;
  thumbnailSessions: readonly ThumbnailSession[];
}

declare module '../window-services.ts' {
  interface WindowServices {
    overlayQueue: OverlayFireQueue;
  }
}

// The cards that wait for the user, in the order in which they came. One queue serves all panes of the window.
export class OverlayFireQueue {
  readonly #changed = new Emitter<void>();
  #snapshot: OverlayQueueSnapshot = { queue: [], expandedCardIds: new Set(), thumbnailSessions: [] };

  readonly subscribe = this.#changed.event;

  readonly getSnapshot = (): OverlayQueueSnapshot => this.#snapshot;

  /**
   * An arrow field, because callers pass it on without its object, as in
   * `api.onOverlayShow(queue.addFire)`.
   */
  addFire = (item: OverlayItem): void => {
    const { queue } = this.#snapshot;
    const relations = queue.map((queued) => relationOf(item.source, queued.source));
    if (relations.includes('outdated')) return;
    const kept = queue.filter((_, index) => relations[index] !== 'replaces');
    // Finds the first card that is strictly newer, so equal times keep their order of arrival.
    // With minutes 1, 3 and 5 queued, another card of minute 3 goes in at index 2; -1 means that
    // it goes last.
    const at = kept.findIndex((queued) => timeOf(queued) > timeOf(item));
    this.#change({ queue: kept.toSpliced(at < 0 ? kept.length : at, 0, item) });
  };

  dismiss = (id: string): void => {
    const { queue } = this.#snapshot;
    if (!queue.some((item) => item.id === id)) return;
    // Forgets the expansion as well, or a later card with the same id, such as the routine's next
    // run, would come up expanded.
    this.setCardExpanded(id, false);
    this.#change({ queue: queue.filter((item) => item.id !== id) });
  };

  setRunningRoutines = (running: ReadonlySet<string>): void => {
    const isRunning = ({ source }: OverlayItem) => source.kind === 'routine' && running.has(source.routineId);
    const stale = (item: OverlayItem) => item.source.kind === 'routine' && item.running !== isRunning(item);
    const { queue } = this.#snapshot;
    // Returning early keeps the same array, so nothing renders when no mark differs.
    if (!queue.some(stale)) return;
    this.#change({ queue: queue.map((item) => (stale(item) ? { ...item, running: !item.running } : item)) });
  };

  setCardExpanded = (id: string, expanded: boolean): void => {
    const ids = new Set(this.#snapshot.expandedCardIds);
    if (ids.has(id) === expanded) return;
    if (expanded) ids.add(id);
    else ids.delete(id);
    this.#change({ expandedCardIds: ids });
  };

  /** The column draws the routine cards of its conversation itself, until it is released. */
  registerThumbnailSession = (token: object, sessionId: string): (() => void) => {
    // Tokens are compared by identity, and the release reads the snapshot of its own moment, so
    // columns that registered meanwhile stay.
    this.#change({ thumbnailSessions: [...this.#snapshot.thumbnailSessions, { token, sessionId }] });
    return () =>
      this.#change({ thumbnailSessions: this.#snapshot.thumbnailSessions.filter((other) => other.token !== token) });
  };

  #change(change: Partial<OverlayQueueSnapshot>): void {
    // Needs a new object each time: `useSyncExternalStore` compares snapshots by identity and
    // would miss a change made in place.
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}

function relationOf(fired: OverlaySource, queued: OverlaySource): 'replaces' | 'outdated' | 'none' {
  const replacesIf = (same: boolean) => (same ? 'replaces' : 'none');
  if (fired.kind === 'routine' && queued.kind === 'routine' && fired.routineId === queued.routineId) {
    const [time, before] = [Date.parse(fired.firedAt), Date.parse(queued.firedAt)];
    // Equal times count as a replacement, so a result can take the place of its own running card.
    // A fired time that does not parse loses; a queued one that does not parse makes the
    // comparison false and is replaced.
    return Number.isNaN(time) || time < before ? 'outdated' : 'replaces';
  }
  if (fired.kind === 'alert' && queued.kind === 'alert') return replacesIf(fired.alertId === queued.alertId);
  if (fired.kind === 'plugin' && queued.kind === 'plugin') {
    return replacesIf(fired.pluginId === queued.pluginId && fired.eventId === queued.eventId);
  }
  if (fired.kind === 'proposal' && queued.kind === 'proposal') {
    return replacesIf(fired.pluginId === queued.pluginId && fired.proposalId === queued.proposalId);
  }
  // Messages of apps end here too, so they pile up rather than replace each other.
  return 'none';
}

// The newest card comes last, which is where a pane jumps to.
function timeOf({ source, createdAt }: OverlayItem): number {
  const time = Date.parse(source.kind === 'routine' ? source.firedAt : createdAt);
  return Number.isNaN(time) ? Infinity : time;
}

/** A column beside the chat draws a routine's card when it shows the conversation that the card belongs to. */
export function thumbnailColumnOf(item: OverlayItem, columns: readonly ThumbnailSession[]): object | undefined {
  if (item.source.kind !== 'routine') return undefined;
  const of = (id: string | undefined) => columns.find(({ sessionId }) => sessionId === id)?.token;
  // The origin is tried first; an absent id matches no column.
  return of(item.originSessionId) ?? of(item.routineSessionId);
}

export function useOverlayFireQueue(): OverlayQueueSnapshot {
  const queue = useWindowService('overlayQueue');
  return useSyncExternalStore(queue.subscribe, queue.getSnapshot);
}
