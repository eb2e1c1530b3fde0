/*
 * Decides when pages are pictured and who gets the result. Cards want a picture that is renewed,
 * requests want a single one, and both feed one loop: #schedule sets a timer, #capture picks a
 * target and awaits the api, #deliver or #answer hands out the outcome, and #schedule runs again.
 * One timer and one running capture at most exist at a time, and capture starts are spaced by
 * SPACING_MS. Pictures are cached per tab and document generation; hiding the window empties the
 * cache, ends waiting requests and makes a running capture worthless.
 */
import { type BrowserPreviewImage, parseBrowserPreviewImage } from '../../../../shared/browser-workspace.ts';
import type { BrowserWorkspaceApi } from './browser-workspace-store.ts';

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    tabThumbnails: TabThumbnailScheduler;
  }
}

export interface ThumbnailTarget {
  tabId: string;
  documentGeneration: number;
}

interface Card {
  element: Element;
  target: ThumbnailTarget;
  onPreview: (preview: BrowserPreviewImage) => void;
  /**
   * Time in milliseconds from which the card is due; 0 means at once.
   */
  nextAt: number;
}

interface Request {
  target: ThumbnailTarget;
  at: number;
  promise: Promise<BrowserPreviewImage | undefined>;
  resolve: (preview: BrowserPreviewImage | undefined) => void;
}

/**
 * Bounds both the waiting requests and the cached pictures.
 */
const MAX_KEPT = 16;
/** The main process refuses pictures that follow each other faster than 1500 ms. */
const SPACING_MS = 1600;
/** A shown page is pictured again after it, and an older picture is none. */
const REFRESH_MS = 10_000;

/**
 * Encoding the pair as JSON keeps keys distinct whatever the tabId contains: tab 'a' in generation
 * 1 gives ["a",1].
 */
const keyOf = ({ tabId, documentGeneration }: ThumbnailTarget) => JSON.stringify([tabId, documentGeneration]);

// To picture a page costs it a moment. So only what somebody sees is pictured, one page at a time, and never in a hurry.
export class TabThumbnailScheduler {
  readonly #api: Pick<BrowserWorkspaceApi, 'preview'>;
  readonly #cards = new Set<Card>();
  readonly #requests = new Set<Request>();
  readonly #cache = new Map<string, { preview: BrowserPreviewImage; at: number }>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Key of the page being pictured, undefined when idle. It blocks #schedule and protects the
   * matching request from being dropped.
   */
  #running: string | undefined;
  #nextCaptureAt = 0;
  /** Another one for each time that the window was hidden: what was pictured before shows nothing of now. */
  #epoch = {};
  #stopWatching: (() => void) | undefined;

  constructor(api: Pick<BrowserWorkspaceApi, 'preview'>) {
    this.#api = api;
  }

  /** Keeps the picture of an element that is on screen up to date. */
  readonly register = (element: Element, target: ThumbnailTarget, onPreview: Card['onPreview']): (() => void) => {
    const card: Card = { element, target, onPreview, nextAt: 0 };
    this.#cards.add(card);
    this.#watch();
    // A fresh picture taken for somebody else is passed on right here, before register returns,
    // and the next one is due 10 seconds after it was taken, not after now.
    const known = this.#fresh(keyOf(target));
    if (known && this.#isShown(card)) {
      card.nextAt = known.at + REFRESH_MS;
      onPreview(known.preview);
    }
    this.#schedule();
    return () => this.#unregister(card);
  };

  /** One picture, or nothing when there is none to be had. */
  readonly request = (target: ThumbnailTarget): Promise<BrowserPreviewImage | undefined> => {
    if (!isVisible()) return Promise.resolve(undefined);
    const key = keyOf(target);
    const known = this.#fresh(key)?.preview;
    if (known) return Promise.resolve(known);
    // At most one request per key exists, so callers who want the same page share a promise.
    const same = [...this.#requests].find((other) => keyOf(other.target) === key);
    if (same) return same.promise;
    const { promise, resolve } = Promise.withResolvers<BrowserPreviewImage | undefined>();
    this.#requests.add({ target, at: Date.now(), promise, resolve });
    this.#watch();
    if (this.#requests.size > MAX_KEPT) {
      // A match surely exists: of 17 requests with distinct keys, at most one is running.
      const oldest = [...this.#requests].find((other) => keyOf(other.target) !== this.#running)!;
      this.#requests.delete(oldest);
      oldest.resolve(undefined);
    }
    // The pending timer may be set for a card that is due seconds from now, while a request is due
    // immediately.
    this.#cancelTimer();
    this.#schedule();
    return promise;
  };

  #isShown = (card: Card) => isVisible() && this.#cards.has(card) && card.element.isConnected;

  /**
   * Returns the cached picture while it is younger than REFRESH_MS, and otherwise removes it.
   */
  #fresh(key: string) {
    const known = this.#cache.get(key);
    if (!known || Date.now() - known.at < REFRESH_MS) return known;
    this.#cache.delete(key);
    return undefined;
  }

  #schedule(): void {
    if (this.#timer !== undefined || this.#running !== undefined || !isVisible()) return;
    // Cards whose element left the document are dropped here, even if their owner has not
    // unregistered them.
    for (const card of this.#cards) if (!card.element.isConnected) this.#unregister(card);
    if (this.#cards.size + this.#requests.size === 0) return;
    const now = Date.now();
    const due = this.#requests.size > 0 ? now : Math.min(...[...this.#cards].map(({ nextAt }) => nextAt));
    // Waits for whichever is later, the need or the spacing. With a request at 5000 and
    // #nextCaptureAt at 5600, the delay is 600 ms.
    const delay = Math.max(due, this.#nextCaptureAt) - now;
    this.#timer = setTimeout(
      () => {
        this.#timer = undefined;
        void this.#capture();
      },
      Math.max(0, delay),
    );
  }

  async #capture(): Promise<void> {
    const now = Date.now();
    const due = [...this.#cards].filter((card) => this.#isShown(card) && card.nextAt <= now);
    const soonest = due.toSorted((a, b) => a.nextAt - b.nextAt)[0];
    const [request] = this.#requests;
    // The longer waiting side goes first. A new card has nextAt 0 and so precedes any request; a
    // card due at 7000 yields to a request made at 6000.
    const card = soonest && (!request || soonest.nextAt <= request.at) ? soonest : undefined;
    const target = card?.target ?? request?.target;
    if (!target || !isVisible()) return this.#schedule();
    const key = keyOf(target);
    const known = this.#fresh(key);
    if (known) {
      this.#deliver(key, known);
      return this.#schedule();
    }

    // Remembered before the await, so that hiding the window meanwhile can be noticed even if it
    // is visible again by then.
    const epoch = this.#epoch;
    this.#running = key;
    this.#nextCaptureAt = now + SPACING_MS;
    // Set before the outcome is known, so a page that cannot be pictured is not tried again for
    // this card until 10 seconds later.
    if (card) card.nextAt = now + REFRESH_MS;
    const preview = await this.#picture(target);
    const isWanted = this.#isAsked(key) || (card && this.#isShown(card));
    if (preview && epoch === this.#epoch && isVisible() && isWanted) {
      const pictured = { preview, at: Date.now() };
      this.#cache.set(key, pictured);
      // A Map iterates in insertion order, so the earliest entries go until 16 are left.
      for (const oldest of this.#cache.keys()) if (this.#cache.size > MAX_KEPT) this.#cache.delete(oldest);
      this.#deliver(key, pictured);
    } else this.#answer(key, undefined);
    this.#running = undefined;
    this.#stopWatchingIfIdle();
    return this.#schedule();
  }

  /**
   * Turns a rejected call, a refusal, a picture of another document and an unparsable value alike
   * into undefined, so #capture needs no error handling and gets to clear #running.
   */
  async #picture(target: ThumbnailTarget): Promise<BrowserPreviewImage | undefined> {
    const answer = await this.#api.preview(target).catch(() => undefined);
    if (!answer?.ok || keyOf(answer.value) !== keyOf(target)) return undefined;
    return parseBrowserPreviewImage(answer.value) ?? undefined;
  }

  #isAsked = (key: string) => [...this.#requests].some(({ target }) => keyOf(target) === key);

  #deliver(key: string, { preview, at }: { preview: BrowserPreviewImage; at: number }): void {
    for (const card of this.#cards) {
      if (keyOf(card.target) !== key || !this.#isShown(card)) continue;
      card.nextAt = at + REFRESH_MS;
      card.onPreview(preview);
    }
    this.#answer(key, preview);
  }

  #answer(key: string, preview: BrowserPreviewImage | undefined): void {
    for (const request of this.#requests) {
      if (keyOf(request.target) !== key) continue;
      this.#requests.delete(request);
      request.resolve(preview);
    }
  }

  #unregister(card: Card): void {
    // Makes a second call harmless, since both the owner and #schedule may remove the same card.
    if (!this.#cards.delete(card)) return;
    const key = keyOf(card.target);
    // The cached picture stays while another card or request wants the same page.
    const isShared = this.#isAsked(key) || [...this.#cards].some(({ target }) => keyOf(target) === key);
    if (!isShared) this.#cache.delete(key);
    if (this.#cards.size + this.#requests.size === 0) this.#forget();
    this.#stopWatchingIfIdle();
  }

  #watch(): void {
    if (this.#stopWatching) return;
    document.addEventListener('visibilitychange', this.#followVisibility);
    this.#stopWatching = () => document.removeEventListener('visibilitychange', this.#followVisibility);
  }

  #stopWatchingIfIdle(): void {
    if (this.#cards.size + this.#requests.size > 0) return;
    this.#stopWatching?.();
    this.#stopWatching = undefined;
  }

  #followVisibility = (): void => {
    if (isVisible()) return this.#schedule();
    this.#forget();
    // Makes each card due as soon as the window is visible again, as its picture is out of date by
    // then.
    for (const card of this.#cards) card.nextAt = 0;
  };

  /**
   * Waiting callers get undefined so that their promises do not hang. #running and #nextCaptureAt
   * stay untouched, so a capture under way still blocks the next one and the spacing holds.
   */
  #forget(): void {
    this.#epoch = {};
    this.#cache.clear();
    this.#cancelTimer();
    for (const { resolve } of this.#requests) resolve(undefined);
    this.#requests.clear();
  }

  #cancelTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

const isVisible = () => document.visibilityState === 'visible';
