/*
 * Records the places a window has shown and steps back and forward through them. Reports come in
 * through visit, which adds a place, fills one in or ignores a repeat; goBack and goForward move
 * the index and then call the navigate callback, whose own report must not be recorded again.
 * Every later change of the list or the index goes through one step that rebuilds the snapshot
 * before it tells the subscribers.
 */
import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { projectRootKey } from '../../../../shared/project-names.ts';
import type { SettingsTab } from '../../../../shared/settings/settings-tabs.ts';
import { useWindowService } from '../../shell/window-services.ts';

/** Somewhere in the window that the user can go back to. */
export interface Place {
  view: string;
  settingsTab?: SettingsTab | undefined;
  projectRoot?: string | undefined;
}

export interface ViewHistorySnapshot {
  here: Place;
  canGoBack: boolean;
  canGoForward: boolean;
  backTo: Place | null;
  forwardTo: Place | null;
  depth: number;
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    viewHistory: ViewHistory;
  }
}

const MAX_PLACES = 50;

const isSamePlace = (a: Place, b: Place): boolean =>
  a.view === b.view &&
  a.settingsTab === b.settingsTab &&
  projectRootKey(a.projectRoot) === projectRootKey(b.projectRoot);

// The places that the user visited, as a browser keeps its pages.
export class ViewHistory {
  readonly #navigate: (place: Place) => void;
  readonly #changed = new Emitter<void>();
  #places: readonly Place[];
  #index = 0;
  /**
   * The last place reported. It can differ from the place at the index while a move is under way.
   */
  #current: Place;
  #resetKey: unknown;
  #moving = false;
  /**
   * Kept until the next change, since useSyncExternalStore needs the same object back while
   * nothing has changed.
   */
  #snapshot: ViewHistorySnapshot;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ViewHistorySnapshot => this.#snapshot;

  constructor(current: Place, navigate: (place: Place) => void, resetKey: unknown = 0) {
    this.#navigate = navigate;
    this.#places = [current];
    this.#current = current;
    this.#resetKey = resetKey;
    this.#snapshot = this.#derive();
  }

  /** Where the window is now. With a new reset key, a history of one place begins anew there. */
  visit = (place: Place, resetKey = this.#resetKey): void => {
    const begins = resetKey !== this.#resetKey;
    // Compared with the last report, so a repeat of the old place just after goBack is not added
    // as a new one.
    if (isSamePlace(place, this.#current) && !begins) return;
    this.#current = place;
    this.#resetKey = resetKey;
    if (this.#moving) return;
    const here = this.#places[this.#index]!;
    if (isSamePlace(here, place)) return;
    // Only the project root was still unknown: it is filled in on the spot, and the places ahead
    // stay.
    if (!here.projectRoot && isSamePlace({ ...here, projectRoot: place.projectRoot }, place)) {
      this.#change(this.#places.with(this.#index, place), this.#index);
    } else if (begins && this.#places.length === 1) {
      this.#change([place], 0);
    } else {
      // A visit from the middle drops what lies ahead: at B in A, B, C, a visit to D leaves A, B,
      // D. A 51st place pushes out the oldest.
      const places = [...this.#places.slice(0, this.#index + 1), place].slice(-MAX_PLACES);
      this.#change(places, places.length - 1);
    }
  };

  goBack = (): void => this.#go(-1);
  goForward = (): void => this.#go(1);

  #go(step: number): void {
    const place = this.#places[this.#index + step];
    if (!place) return;
    // The index moves first, so a report that follows from navigate finds its place already here.
    this.#change(this.#places, this.#index + step);
    this.#moving = true;
    try {
      this.#navigate(place);
    } finally {
      // Cleared even if navigate throws, or later visits would go unrecorded.
      this.#moving = false;
    }
  }

  #change(places: readonly Place[], index: number): void {
    this.#places = places;
    this.#index = index;
    this.#snapshot = this.#derive();
    this.#changed.fire();
  }

  #derive(): ViewHistorySnapshot {
    const backTo = this.#places[this.#index - 1] ?? null;
    const forwardTo = this.#places[this.#index + 1] ?? null;
    return {
      here: this.#places[this.#index]!,
      backTo,
      forwardTo,
      canGoBack: backTo !== null,
      canGoForward: forwardTo !== null,
      depth: this.#places.length,
    };
  }
}

export function useViewHistory() {
  const store = useWindowService('viewHistory');
  const snapshot = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { goBack, goForward } = store;
  return { ...snapshot, goBack, goForward };
}
