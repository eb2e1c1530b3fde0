/*
 * Answers what a window asks of the browser and keeps the windows informed. Requests change the
 * store, a page or the sites' rules; most changes end in an announcement, which gathers what
 * happens within a short time and then sends one full state to the window. Guests are observed
 * from their start to their end, which feeds the history, restores zoom and drops what belonged to
 * a document that is gone. A window's entry is made when first needed, and only windows with an
 * entry get announcements until they are disposed.
 */
import type { Download } from '../../../desktop/types.ts';
import {
  type BrowserBookmarkRequest,
  type BrowserCaptureRequest,
  type BrowserFindRequest,
  type BrowserSitePermissionRequest,
  type BrowserTabTarget,
  type BrowserWorkspaceOperation,
  type BrowserWorkspaceRequest,
  type BrowserWorkspaceState,
  type BrowserWorkspaceTab,
  type BrowserWorkspaceValue,
  type BrowserZoomRequest,
  BROWSER_WORKSPACE_LIMITS,
  browserWorkspaceUrl,
  MAX_BROWSER_WORKSPACE_TABS,
} from '../../../shared/browser-workspace.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { Emitter } from '../../../shared/event.ts';
import type { BrowserGuest } from '../contracts.ts';
import { DownloadList } from './download-list.ts';
import { type LiveTabs, requireLiveTab } from './live-tab.ts';
import { findInPage, stopFindInPage } from './page-find.ts';
import { SiteAccess, siteOf } from './site-access.ts';
import type { SitePermissionNeeds } from './site-permissions.ts';
import { BrowserWorkspaceCapture } from './tab-capture.ts';
import { BrowserWorkspacePreview } from './tab-preview.ts';
import type { BrowserWorkspaceStore } from './workspace-store.ts';

export interface BrowserWorkspaceNeeds extends LiveTabs {
  readonly store: BrowserWorkspaceStore;
  readonly listTabs: (windowId: number) => readonly Omit<BrowserWorkspaceTab, 'zoomFactor'>[];
  readonly permissionContext: SitePermissionNeeds['currentContext'];
  readonly promptPermission: SitePermissionNeeds['prompt'];
  readonly fullscreenAvailable: (windowId: number) => boolean;
  readonly copyImage: (png: Buffer) => Promise<void>;
  readonly forgetNotifications: (origin: string) => Promise<void>;
  readonly onError: (error: unknown) => void;
}

/** What a window may ask for, by the names of its requests. */
type Operations = {
  /**
   * Since the class implements this, an operation added to the shared list does not compile until
   * it has a method here.
   */
  readonly [O in BrowserWorkspaceOperation]: (
    windowId: number,
    request: BrowserWorkspaceRequest<O>,
  ) => Promise<BrowserWorkspaceValue<O>>;
};

interface WindowWorkspace {
  readonly downloads: DownloadList;
  /**
   * Set while a state is due to go out, so that further changes join it.
   */
  announcement?: NodeJS.Timeout;
}

/** Pages change their title and address in bursts, and a state holds the whole library. */
const ANNOUNCE_MS = 50;

/** Pages pass through addresses at which nobody stays, some without end. */
const STAY_MS = 1000;

/** The user's side of the browser: his library, and what each window shows and downloads. */
export class BrowserWorkspaceService implements Operations {
  /** Agents leave the pictures of their pages here. */
  readonly previews: BrowserWorkspacePreview;
  readonly #needs: BrowserWorkspaceNeeds;
  readonly #captures: BrowserWorkspaceCapture;
  readonly #sites: SiteAccess;
  readonly #windows = new Map<number, WindowWorkspace>();
  /**
   * The site access holds this same set, so guests added or removed here change there too.
   */
  readonly #guests = new Set<BrowserGuest>();
  /**
   * Zoom factors by site, kept in memory only.
   */
  readonly #zooms = new Map<string, number>();
  readonly #changed = new Emitter<{ windowId: number; state: BrowserWorkspaceState }>();
  readonly onChanged = this.#changed.event;
  /**
   * One count for all windows, so the numbers that one window sees rise but may have gaps.
   */
  #revision = 0;
  #searches = 0;

  constructor(needs: BrowserWorkspaceNeeds) {
    this.#needs = needs;
    this.previews = new BrowserWorkspacePreview(needs);
    this.#captures = new BrowserWorkspaceCapture(needs);
    this.#sites = new SiteAccess({
      ...needs,
      guests: this.#guests,
      currentContext: needs.permissionContext,
      prompt: needs.promptPermission,
    });
  }

  async getState(windowId: number): Promise<BrowserWorkspaceState> {
    // Makes the entry if there is none, so a window that has asked once also gets the later
    // announcements.
    const { downloads } = this.#window(windowId);
    const library = await this.#needs.store.snapshot();
    return {
      ...library,
      revision: ++this.#revision,
      downloads: downloads.list(),
      tabs: this.#tabs(windowId),
      capabilities: { fullscreen: this.#needs.fullscreenAvailable(windowId) },
    };
  }

  async setBookmark(windowId: number, request: BrowserBookmarkRequest): Promise<BrowserWorkspaceState> {
    await this.#needs.store.setBookmark(request);
    return this.#afterChange(windowId);
  }

  async clearHistory(windowId: number): Promise<BrowserWorkspaceState> {
    await this.#needs.store.clearHistory();
    return this.#afterChange(windowId);
  }

  async setSitePermission(windowId: number, request: BrowserSitePermissionRequest): Promise<BrowserWorkspaceState> {
    const { guest } = requireLiveTab(this.#needs, windowId, request);
    const { origin, permission, decision } = request;
    // Sites that have a rule already are listed, and can be decided about anew without a visit.
    const { sitePermissions } = await this.#needs.store.snapshot();
    // The site is read after the wait for the store, so a tab that has moved on to another site
    // meanwhile is judged by where it is now.
    if (siteOf(guest) !== origin && !sitePermissions.some((rule) => rule.origin === origin))
      throw new CodedError('origin-mismatch');
    await this.#needs.store.setSitePermission({ origin, permission, decision });
    // Comes after the store: when the write fails, nothing else learns of the rule.
    this.#sites.ruleChanged({ origin, permission, decision });
    return this.#afterChange(windowId);
  }

  async find(windowId: number, request: BrowserFindRequest): Promise<{ requestId: number }> {
    const { guest } = requireLiveTab(this.#needs, windowId, request);
    // Counted over all windows, so no two searches share an id. A failed search uses up its
    // number.
    const requestId = ++this.#searches;
    await this.#act(findInPage(guest, request));
    return { requestId };
  }

  async stopFind(windowId: number, target: BrowserTabTarget): Promise<null> {
    // The tab is looked up before the work is handed over, so a missing tab keeps its own error
    // code and does not become a failed operation.
    await this.#act(stopFindInPage(requireLiveTab(this.#needs, windowId, target).guest));
    return null;
  }

  /** Holds for the site, in all its tabs and until Qor ends. */
  async zoom(windowId: number, request: BrowserZoomRequest): Promise<{ factor: number }> {
    const { guest } = requireLiveTab(this.#needs, windowId, request);
    const { factor } = request;
    const site = siteOf(guest);
    if (site) this.#zooms.set(site, factor);
    guest.setZoom(factor);
    // A page without a site changes alone, and its factor is not kept. Without the check for a
    // site, all such pages would count as one.
    for (const other of this.#guests) if (site && siteOf(other) === site) other.setZoom(factor);
    this.#announceAll();
    return { factor };
  }

  preview(windowId: number, target: BrowserTabTarget): Promise<BrowserWorkspaceValue<'preview'>> {
    return this.previews.capture(windowId, target);
  }

  capture(windowId: number, request: BrowserCaptureRequest): Promise<BrowserWorkspaceValue<'capture'>> {
    // No time limit is given here, so the capture's own applies.
    return this.#captures.capture(windowId, request);
  }

  /** Remembers where its pages lead, and keeps each in the size that the user gave the site. */
  observeGuest(windowId: number, guest: BrowserGuest): () => void {
    this.#guests.add(guest);
    // Makes the window's entry, without which changes in this guest would be announced to nobody.
    this.#window(windowId);
    const { store } = this.#needs;
    let staying: NodeJS.Timeout | undefined;
    let renaming: NodeJS.Timeout | undefined;
    // Makes the first navigation count as one after a long stay, so it is recorded at once.
    let arrivedAt = -Infinity;
    const restoreZoom = () => guest.setZoom(this.#zooms.get(siteOf(guest) ?? '') ?? 1);
    // Nobody waits for the history: success is announced to the windows, and failure goes to the
    // error handler.
    const record = (work: Promise<void>) => void work.then(() => this.#announceAll(), this.#tell);
    const nameVisit = () => record(store.updateHistoryTitle(guest.url(), guest.title()));
    const visitSoon = (url: string) => {
      clearTimeout(staying);
      // The title is read when the time is up, as it may not be there yet on arrival.
      staying = setTimeout(() => record(store.recordVisit(url, guest.title())), STAY_MS).unref();
    };
    // For a new document, the end of the guest and the end of the observation. A move within the
    // page does not come here, so what the user granted to the document stays.
    const leaveDocument = () => {
      clearTimeout(staying);
      clearTimeout(renaming);
      // Must be emptied as well as cleared, or no later title would start a timer again.
      renaming = undefined;
      this.#sites.documentGone(guest);
      this.#captures.invalidateGuest(guest.id);
      this.previews.invalidateGuest(guest.id);
    };
    const stops = [
      guest.on('did-navigate', ({ url }) => {
        // Has to come before the visit is planned, since it would otherwise cancel the new timer
        // with the old one.
        leaveDocument();
        restoreZoom();
        // With navigations at 0, 300 and 600 ms, the first is recorded at once, the second is
        // dropped when the third arrives, and the third is recorded at 1600 ms if nothing follows.
        const hasStayed = performance.now() - arrivedAt > STAY_MS;
        arrivedAt = performance.now();
        if (hasStayed) record(store.recordVisit(url, '')); // it names itself later
        else visitSoon(url);
      }),
      guest.on('did-navigate-in-page', ({ url, isMainFrame }) => {
        // Frames inside the page do not move the user, so they make no visits.
        if (isMainFrame) visitSoon(url);
      }),
      guest.on('did-finish-load', restoreZoom),
      guest.on('did-stop-loading', nameVisit),
      guest.on('page-title-updated', () => {
        // Later changes do not restart the timer, unlike with visits. A title that changes without
        // end is thus still saved, about once a second, with its latest text.
        renaming ??= setTimeout(() => {
          renaming = undefined;
          nameVisit();
        }, STAY_MS).unref(); // some pages count in their title
      }),
      guest.on('input-event', ({ fromAgent }) => fromAgent || this.#sites.mayAskAgain(guest)),
      guest.on('destroyed', () => {
        leaveDocument();
        this.#sites.mayAskAgain(guest);
        this.#guests.delete(guest);
        this.#announce(windowId);
      }),
    ];
    restoreZoom();
    return () => {
      leaveDocument();
      // Taken out of the set, so zoom changes and site rules no longer reach a guest that nobody
      // observes.
      this.#guests.delete(guest);
      for (const stop of stops) stop();
    };
  }

  /** It was hidden: pictures of its tabs would show nothing, or never come. */
  invalidateWindow(windowId: number): void {
    this.#captures.invalidateWindow(windowId);
    this.previews.invalidateWindow(windowId);
  }

  disposeWindow(windowId: number): void {
    this.invalidateWindow(windowId);
    this.previews.disposeWindow(windowId);
    // A timer left running would ask for a state, which makes the window's entry again.
    clearTimeout(this.#windows.get(windowId)?.announcement);
    this.#windows.delete(windowId);
  }

  /** The tabs of a window are others now. */
  tabsChanged(windowId: number): void {
    this.#announce(windowId);
  }

  followDownload(windowId: number, download: Download): void {
    // The list calls back when the download changes; announcing joins such calls, so progress does
    // not send a state each time.
    this.#window(windowId).downloads.follow(download, Date.now(), () => this.#announce(windowId));
    this.#announce(windowId);
  }

  requestPermission(guest: BrowserGuest, permission: string, url: string): Promise<boolean> {
    return this.#sites.request(guest, permission, url);
  }

  /**
   * A field and not a method, because it is passed on as a bare callback and needs its object.
   */
  readonly #tell = (error: unknown): void => {
    // The store has told of its file when that failed.
    if (!(error instanceof CodedError && error.code === 'storage-unavailable')) this.#needs.onError(error);
  };

  #window(windowId: number): WindowWorkspace {
    let workspace = this.#windows.get(windowId);
    if (!workspace) this.#windows.set(windowId, (workspace = { downloads: new DownloadList() }));
    return workspace;
  }

  /**
   * Addresses and titles come from pages, so they are checked and cut to the shared limits before
   * they go to a window. A tab that has lost its guest shows zoom 1.
   */
  #tabs(windowId: number): BrowserWorkspaceTab[] {
    return this.#needs
      .listTabs(windowId)
      .slice(0, MAX_BROWSER_WORKSPACE_TABS)
      .map((tab) => ({
        ...tab,
        url: browserWorkspaceUrl(tab.url) ?? 'about:blank', // a page that failed to load has an address of the browser's
        title: tab.title.slice(0, BROWSER_WORKSPACE_LIMITS.titleLength),
        zoomFactor: this.#needs.liveTab(windowId, tab.tabId)?.guest.zoom() ?? 1,
      }));
  }

  async #afterChange(windowId: number): Promise<BrowserWorkspaceState> {
    // The window that asked gets its state twice: as the answer, and with the others as an
    // announcement.
    this.#announceAll();
    return this.getState(windowId);
  }

  #announceAll(): void {
    for (const windowId of this.#windows.keys()) this.#announce(windowId);
  }

  #announce(windowId: number): void {
    const workspace = this.#windows.get(windowId);
    // A window without an entry is left alone, and a state already due will carry this change too.
    if (!workspace || workspace.announcement) return;
    workspace.announcement = setTimeout(() => {
      // Cleared before the state is read, so a change during the reading plans a new announcement
      // and is not lost.
      delete workspace.announcement;
      this.getState(windowId).then((state) => {
        // The window may have been disposed while the store was read.
        if (this.#windows.has(windowId)) this.#changed.fire({ windowId, state });
      }, this.#needs.onError);
    }, ANNOUNCE_MS).unref();
  }

  /**
   * Takes work that has already begun. The cause goes to the error handler, and the window learns
   * only that it failed.
   */
  async #act(work: Promise<void>): Promise<void> {
    try {
      await work;
    } catch (error) {
      this.#needs.onError(error);
      throw new CodedError('operation-failed');
    }
  }
}
