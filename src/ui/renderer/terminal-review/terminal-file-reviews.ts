/*
 * Holds one review entry per terminal tab and tells React when one changes. Writers go through
 * update, which merges a change into the entry and puts a new map in place; useTerminalFileReview
 * reads a single tab's entry from it. Reveal requests travel the same way, as numbered tokens that
 * a view takes before acting on them.
 */
import { useCallback, useSyncExternalStore } from 'react';
import type { TerminalFileReviewSnapshot } from '../../../contract/types/terminal.ts';
import { Emitter } from '../../../shared/event.ts';
import { useWindowService } from '../shell/window-services.ts';

export interface FileReviewReveal {
  /** New for each request, also for the same file. */
  token: number;
  path?: string;
}

export interface TerminalFileReviewEntry {
  snapshot: TerminalFileReviewSnapshot | null;
  /** How many files the terminal's commands used that an agent had written. */
  changed: number;
  refreshFailed: boolean;
  reveal: FileReviewReveal | null;
}

/**
 * The count is left out because update derives it from the snapshot, so the two cannot disagree.
 */
type EntryChange = Partial<Omit<TerminalFileReviewEntry, 'changed'>>;

declare module '../shell/window-services.ts' {
  interface WindowServices {
    terminalFileReviews: TerminalFileReviews;
  }
}

// What is known, for each terminal of the window, of the agents' files that its commands used.
export class TerminalFileReviews {
  readonly #changed = new Emitter<void>();
  /**
   * Replaced as a whole and not changed in place, so a new identity marks a new state.
   */
  #entries: ReadonlyMap<string, TerminalFileReviewEntry> = new Map();
  #lastToken = 0;
  #lastTaken = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ReadonlyMap<string, TerminalFileReviewEntry> => this.#entries;

  get = (tabId: string): TerminalFileReviewEntry | undefined => this.#entries.get(tabId);

  update = (tabId: string, change: EntryChange): void => {
    const before = this.get(tabId);
    // Later spreads win: defaults, then the entry so far, then the change. A failed refresh
    // therefore keeps the last snapshot.
    const { snapshot, refreshFailed, reveal } = {
      snapshot: null,
      refreshFailed: false,
      reveal: null,
      ...before,
      ...change,
    };
    // Compared by identity: the same values again raise no event and cause no new render.
    if (before?.snapshot === snapshot && before.refreshFailed === refreshFailed && before.reveal === reveal) {
      return;
    }
    const changed = snapshot?.files.length ?? 0;
    this.#replace(new Map(this.#entries).set(tabId, { snapshot, changed, refreshFailed, reveal }));
  };

  recordSnapshot = (tabId: string, snapshot: TerminalFileReviewSnapshot): void =>
    this.update(tabId, { snapshot, refreshFailed: false });

  recordFailure = (tabId: string): void => this.update(tabId, { refreshFailed: true });

  requestReveal = (tabId: string, path?: string): void => {
    this.#lastToken += 1;
    this.update(tabId, { reveal: { token: this.#lastToken, ...(path !== undefined && { path }) } });
  };

  /** True once for each request, however many views could show it. */
  takeReveal = (token: number): boolean => {
    // Tokens rise across all tabs, so the highest one taken is enough to turn down a repeat: 3
    // passes after 2, a second 3 does not.
    const isNew = token > this.#lastTaken;
    if (isNew) this.#lastTaken = token;
    return isNew;
  };

  forget = (tabId: string): void => {
    const entries = new Map(this.#entries);
    if (entries.delete(tabId)) this.#replace(entries);
  };

  #replace(entries: ReadonlyMap<string, TerminalFileReviewEntry>): void {
    this.#entries = entries;
    this.#changed.fire();
  }
}

export function useTerminalFileReview(tabId: string): TerminalFileReviewEntry | undefined {
  const reviews = useWindowService('terminalFileReviews');
  // Other tabs' updates leave this entry object as it was, so they do not render this reader
  // again.
  const read = useCallback(() => reviews.get(tabId), [reviews, tabId]);
  return useSyncExternalStore(reviews.subscribe, read);
}
