/*
 * Keeps the file reviews of terminals up to date by asking the bridge at a fixed interval. While a
 * view watches, its own loop asks and passes snapshots both to the view and to the review store.
 * When the last view leaves, a timer per tab takes over and feeds the store alone. The pollers map
 * holds the current poller of each tab, and a lease moves a tab between the two modes.
 */
import type { AnswerOf } from '../../../contract/channel-map.ts';
import type { CHANNELS } from '../../../contract/channels.ts';
import type { TerminalFileReviewSnapshot } from '../../../contract/types/terminal.ts';
import { sameTerminalSession, type TerminalSessionRef } from '../../../shared/terminal-session.ts';
import type { TerminalFileReviews } from './terminal-file-reviews.ts';

const POLL_MS = 1500;

/** What the bridge offers of terminals, as far as it matters here. */
export interface FileReviewBridge {
  listFileReviews: (session: TerminalSessionRef) => Promise<AnswerOf<typeof CHANNELS.terminal.fileReviews>>;
}

interface PollingNeeds {
  reviews: Pick<TerminalFileReviews, 'recordSnapshot' | 'recordFailure' | 'forget'>;
  isOpen: (tabId: string) => boolean;
}

interface Poller {
  bridge: FileReviewBridge;
  session: TerminalSessionRef;
  /** How many views show the terminal. */
  views: number;
  /**
   * Runs only while no view shows the terminal.
   */
  timer?: ReturnType<typeof setInterval>;
}

declare module '../shell/window-services.ts' {
  interface WindowServices {
    fileReviewPolling: FileReviewPolling;
  }
}

// Asks again and again which files the commands of a terminal used: for the view that shows the terminal, and on its own
// while none does, until the terminal is closed.
export class FileReviewPolling {
  readonly #needs: PollingNeeds;
  readonly #pollers = new Map<string, Poller>();

  constructor(needs: PollingNeeds) {
    this.#needs = needs;
  }

  /** Answers how to ask at once, and how to leave. */
  watch(bridge: FileReviewBridge, session: TerminalSessionRef, onSnapshot: (now: TerminalFileReviewSnapshot) => void) {
    const { reviews } = this.#needs;
    const release = this.#lease(bridge, session);
    let isOver = false;
    let asking: Promise<void> | undefined;
    let isAskedAgain = false;

    // Refreshes that arrive during a question merge into one flag, so any number of them causes a
    // single further round.
    const ask = async () => {
      do {
        isAskedAgain = false;
        const answer = await bridge.listFileReviews(session).catch(() => undefined);
        // The view may have left during the wait, and then neither it nor the store may get the
        // answer.
        if (isOver) return;
        if (answer?.ok) {
          onSnapshot(answer.snapshot);
          reviews.recordSnapshot(session.tabId, answer.snapshot);
        } else {
          reviews.recordFailure(session.tabId);
        }
      } while (isAskedAgain);
      // Nothing is awaited between the loop's test and this line, so no refresh can set the flag
      // unnoticed.
      asking = undefined;
    };
    const refresh = () => {
      if (asking) isAskedAgain = true;
      else asking = ask();
    };
    refresh();
    const timer = setInterval(refresh, POLL_MS);
    // To be called once per watch, since each call lowers the view count.
    const stop = () => {
      isOver = true;
      clearInterval(timer);
      release();
    };
    return { refresh, stop };
  }

  /**
   * A different bridge or session under the same tab gets a new poller. The release of the old one
   * then fails the #isCurrent test and starts no timer.
   */
  #lease(bridge: FileReviewBridge, session: TerminalSessionRef): () => void {
    const { tabId } = session;
    const known = this.#pollers.get(tabId);
    clearInterval(known?.timer);
    const isSame = known?.bridge === bridge && sameTerminalSession(known.session, session);
    const poller: Poller = isSame ? known : { bridge, session, views: 0 };
    this.#pollers.set(tabId, poller);
    poller.views += 1;
    return () => {
      poller.views -= 1;
      if (poller.views === 0 && this.#isCurrent(poller)) this.#pollAlone(poller);
    };
  }

  #pollAlone(poller: Poller): void {
    const { bridge, session } = poller;
    const { tabId } = session;
    const { reviews, isOpen } = this.#needs;
    let isAsking = false;
    poller.timer = setInterval(async () => {
      // Whether the tab is open is asked only here, so a terminal is forgotten at a tick after its
      // last view has left.
      if (!isOpen(tabId)) {
        clearInterval(poller.timer);
        this.#pollers.delete(tabId);
        reviews.forget(tabId);
        return;
      }
      // The interval does not wait for the answer, so ticks during a slow question are skipped.
      if (isAsking) return;
      isAsking = true;
      const answer = await bridge.listFileReviews(session).catch(() => undefined);
      isAsking = false;
      // A rejected call changes nothing here, while in watch it counts as a failure. The answer is
      // also dropped if a view has returned or another poller has taken the tab.
      if (!answer || poller.views > 0 || !this.#isCurrent(poller)) return;
      if (answer.ok) reviews.recordSnapshot(tabId, answer.snapshot);
      else reviews.recordFailure(tabId);
    }, POLL_MS);
  }

  #isCurrent(poller: Poller): boolean {
    return this.#pollers.get(poller.session.tabId) === poller;
  }
}
