import { isOwnAddress } from '../../../desktop/origins.ts';
import type { AppWindow, Download, OpenRequest, PageContents } from '../../../desktop/types.ts';
import { BROWSER_PARTITION } from '../../../shared/browser-partition.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { Emitter } from '../../../shared/event.ts';
import { registerEditableContextMenu } from '../../menus/editable-context-menu.ts';
import { appWindowById, appWindows, onAppWindowOpened } from '../../windows/app-windows.ts';
import type { BrowserTabAuthority } from '../contracts.ts';
import type { BrowserWorkspaceService } from '../workspace/workspace-service.ts';
import { mayShow } from './browser-addresses.ts';
import { BrowserPopups } from './browser-popups.ts';
import { BrowserDownloadGate } from './download-gate.ts';

export interface BrowserGuestNeeds {
  readonly tabs: BrowserTabAuthority;
  readonly workspace: BrowserWorkspaceService;
}

/** As in any browser. */
const PRESS_HOLDS_MS = 5000;

/** What becomes of each page of the web browser, from the moment when it is there until it is gone. */
export class BrowserGuests implements Disposable {
  readonly #needs: BrowserGuestNeeds;
  readonly #owners = new Map<number, AppWindow>();
  readonly #followed = new WeakSet<AppWindow>();
  readonly #lastPresses = new Map<number, number>();
  readonly #gate = new BrowserDownloadGate();
  readonly #popups: BrowserPopups;
  readonly #stopFollowing: () => void;
  readonly #downloading = new Emitter<{ guest: PageContents; download: Download }>();
  readonly onDownload = this.#downloading.event;

  constructor(needs: BrowserGuestNeeds) {
    this.#needs = needs;
    for (const window of appWindows()) this.#followWindow(window);
    this.#stopFollowing = onAppWindowOpened((window) => this.#followWindow(window));
    this.#popups = new BrowserPopups({ tabs: needs.tabs, wire: (popup, owner) => this.wireBrowserGuest(popup, owner) });
  }

  [Symbol.dispose](): void {
    this.#stopFollowing();
  }

  /** `independent`: the main process made the page, and lays it over the window. */
  wireBrowserGuest(guest: PageContents, owner: AppWindow, independent = false): void {
    const known = this.#owners.get(guest.id);
    if (known === owner) return;
    if (known || guest.destroyed || owner.destroyed || appWindowById(owner.id) !== owner)
      throw new CodedError('browser-guest-owner-mismatch');
    this.#owners.set(guest.id, owner);
    this.#followOwner(owner);
    const { tabs, workspace } = this.#needs;
    const { id } = guest;

    guest.setWindowOpenHandler((request) => this.#decideOpening(guest, owner, request));
    guest.on('did-open-popup', (popup) => this.#popups.open(guest, popup.view, owner));
    for (const event of ['will-navigate', 'will-redirect'] as const) {
      guest.on(event, (navigation) => {
        // Frames may show what the browser lets them, but for addresses of our own.
        const isAllowed = navigation.isMainFrame ? mayShow(navigation.url) : !isOwnAddress(navigation.url);
        if (!isAllowed) navigation.preventDefault();
      });
    }

    tabs.guestAttached(guest, owner.id, independent);
    // Those in the window's document have theirs from the window.
    if (independent)
      registerEditableContextMenu(guest, owner, { allowsNativeContextMenu: () => tabs.allowsNativeContextMenu(id) });
    guest.on('input-event', (input) => {
      if (input.type === 'pointerdown' || input.type === 'keydown') this.#lastPresses.set(id, Date.now());
      tabs.userInput(id, input);
    });
    guest.on('did-start-navigation', ({ url, isMainFrame, isInPage }) => {
      if (isMainFrame && !isInPage) tabs.navigationStarted(id, url);
    });
    guest.on('did-navigate', () => {
      tabs.documentChanged(id);
      tabs.metadataChanged(id);
    });
    guest.on('did-navigate-in-page', ({ isMainFrame }) => isMainFrame && tabs.metadataChanged(id));
    guest.on('page-title-updated', () => tabs.metadataChanged(id));
    workspace.observeGuest(owner.id, guest);
    guest.on('destroyed', () => {
      this.#owners.delete(id);
      this.#lastPresses.delete(id);
      this.#gate.dialogClosed(id);
      tabs.guestDestroyed(id);
    });
  }

  /** Whether the download goes on. */
  admitDownload(download: Download): boolean {
    const { contents: guest } = download;
    const owner = guest && this.#owners.get(guest.id);
    if (!owner || !this.#gate.admits(download, guest)) return false;
    this.#needs.workspace.followDownload(owner.id, download);
    this.#downloading.fire({ guest, download });
    return true;
  }

  #followWindow(window: AppWindow): void {
    window.on('did-attach-guest', ({ contents, partition }) => {
      if (partition === BROWSER_PARTITION) this.wireBrowserGuest(contents, window);
    });
  }

  #followOwner(owner: AppWindow): void {
    if (this.#followed.has(owner)) return;
    this.#followed.add(owner);
    const { workspace } = this.#needs;
    owner.on('minimize', () => workspace.invalidateWindow(owner.id));
    owner.on('focus', () => {
      for (const [guestId, window] of this.#owners) if (window === owner) this.#gate.dialogClosed(guestId);
    });
    owner.on('closed', () => workspace.disposeWindow(owner.id));
  }

  // A page that opens a small window wants to hear from it, as sign-in pages do: it gets one. Everything else is a tab like
  // any other.
  #decideOpening(guest: PageContents, owner: AppWindow, { url, disposition }: OpenRequest): 'deny' | 'adopt' {
    // The browser leaves it to us to keep pages from opening others by themselves. One press opens one.
    const since = Date.now() - (this.#lastPresses.get(guest.id) ?? -Infinity);
    this.#lastPresses.delete(guest.id);
    if (since > PRESS_HOLDS_MS) return 'deny';
    if (this.#needs.tabs.offerPopup(guest.id, url, false) || !mayShow(url) || owner.destroyed) return 'deny';
    if (!disposition.endsWith('tab')) return 'adopt';
    this.#needs.tabs.openBeside(guest.id, url, disposition.includes('foreground'));
    return 'deny';
  }
}
