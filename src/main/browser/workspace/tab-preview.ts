/*
 * Gives out small pictures of tabs, each bound to the document it was asked for. A call first
 * tries the live page, under limits on how many and how often; if the page cannot be drawn, a
 * remembered picture of the same document stands in. Successful pictures are remembered on the way
 * out, next to those that others leave through the same method. Turns, times and memory are kept
 * by window and end with it.
 */
import {
  type BrowserTabTarget,
  type BrowserWorkspacePreviewResult,
  parseBrowserPreviewImage,
} from '../../../shared/browser-workspace.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { pictureTab } from '../observation/picture-tab.ts';
import { type LiveTabs, PictureTurns, requireLiveTab } from './live-tab.ts';

const MIN_INTERVAL_MS = 1500;
const MAX_REMEMBERED = 16;

/** Small pictures for lists of tabs: taken anew, or those that agents left of the pages they worked on. */
export class BrowserWorkspacePreview {
  readonly #tabs: LiveTabs;
  readonly #now: () => number;
  readonly #picture: typeof pictureTab;
  readonly #turns = new PictureTurns();
  /**
   * By window, not by tab: a picture of one tab also holds back the next tab in that window.
   */
  readonly #lastAttempts = new Map<number, number>();
  /**
   * By window, then by tab id. The order of the inner map is the age of its pictures.
   */
  readonly #remembered = new Map<number, Map<string, BrowserWorkspacePreviewResult>>();
  readonly invalidateWindow = (windowId: number) => this.#turns.invalidateWindow(windowId);
  readonly invalidateGuest = (guestId: number) => this.#turns.invalidateGuest(guestId);

  constructor(tabs: LiveTabs, { now = () => performance.now(), picture = pictureTab } = {}) {
    this.#tabs = tabs;
    this.#now = now;
    this.#picture = picture;
  }

  async capture(windowId: number, target: BrowserTabTarget): Promise<BrowserWorkspacePreviewResult> {
    try {
      const preview = await this.captureLive(windowId, target);
      this.remember(windowId, preview); // its page draws nothing once another tab lies over it
      return preview;
    } catch (error) {
      // Looked up only after a failure, so a live picture comes before a remembered one.
      const remembered = this.#remembered.get(windowId)?.get(target.tabId);
      const current = this.#tabs.liveTab(windowId, target.tabId)?.documentGeneration;
      // Also true when the tab is no longer live, as it then has no current generation.
      if (remembered && remembered.documentGeneration !== current) this.#remembered.get(windowId)?.delete(target.tabId);
      else if (remembered?.documentGeneration === target.documentGeneration && isForLackOfPicture(error))
        return remembered;
      throw error;
    }
  }

  async captureLive(windowId: number, target: BrowserTabTarget): Promise<BrowserWorkspacePreviewResult> {
    const { tabId, documentGeneration } = target;
    const { guest } = requireLiveTab(this.#tabs, windowId, target);
    if (!this.#tabs.isWindowVisible(windowId)) {
      // Pictures still under way in this window are of no use now either.
      this.invalidateWindow(windowId);
      throw new CodedError('window-hidden');
    }
    if (guest.url() === '') throw new CodedError('capture-unavailable');
    if (this.#turns.isBusy(windowId)) throw new CodedError('capture-busy');
    if (this.#now() - (this.#lastAttempts.get(windowId) ?? -Infinity) < MIN_INTERVAL_MS)
      throw new CodedError('capture-throttled');
    // Noted before the work, so a failed attempt also starts the interval.
    this.#lastAttempts.set(windowId, this.#now());
    return this.#turns.take(windowId, guest.id, async (signal) => {
      // An error becomes a lack of image, so that the checks below run first and a changed
      // document is reported as stale.
      const image = await this.#picture(guest, signal).catch(() => undefined);
      const live = requireLiveTab(this.#tabs, windowId, target);
      if (signal.aborted || live.guest !== guest || !this.#tabs.isWindowVisible(windowId))
        throw new CodedError('stale-document');
      const preview = parseBrowserPreviewImage(image);
      if (!preview) throw new CodedError('capture-unavailable');
      return { tabId, documentGeneration, ...preview };
    });
  }

  remember(windowId: number, preview: BrowserWorkspacePreviewResult): void {
    const previews = this.#remembered.get(windowId) ?? new Map<string, BrowserWorkspacePreviewResult>();
    this.#remembered.set(windowId, previews);
    // Setting a key that a map already has would leave it in its old place.
    previews.delete(preview.tabId); // the newest stands last
    previews.set(preview.tabId, preview);
    // Each call adds at most one tab, so dropping one is enough: a 17th picture pushes out the
    // first.
    const [oldest] = previews.keys();
    if (previews.size > MAX_REMEMBERED && oldest !== undefined) previews.delete(oldest);
  }

  disposeWindow(windowId: number): void {
    this.invalidateWindow(windowId);
    this.#lastAttempts.delete(windowId);
    this.#remembered.delete(windowId);
  }
}

/**
 * A busy turn, a throttled call or a stale document is passed on as it is, even if a picture is
 * remembered.
 */
const isForLackOfPicture = (error: unknown): boolean =>
  error instanceof CodedError && (error.code === 'window-hidden' || error.code === 'capture-unavailable');
