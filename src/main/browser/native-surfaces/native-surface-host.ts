/*
 * Keeps one native page for a tab of a window and carries out what the window's document asks of
 * it. A create request makes the page hidden, binds it to its tab and returns an epoch; later
 * requests name the page, and placements the epoch too, and are answered as stale when these no
 * longer fit. Because most work waits for something, an entry is checked again after waiting.
 * Changes in the page are published with a rising revision, and pointer input goes through a
 * NativePointer that sees shown pages alone. Closing, a destroyed page, a new window document or a
 * closed window all end in the same retirement.
 */
import type { AppWindow, NativeView, PageContents } from '../../../desktop/types.ts';
import { BROWSER_PARTITION } from '../../../shared/browser-partition.ts';
import type { BrowserNativeInputState } from '../../../shared/browser-native-input.ts';
import {
  type BrowserNativeSurfaceRequest,
  type BrowserNativeSurfaceResult,
  type BrowserNativeSurfaceState,
  parseBrowserNativeSurfaceRequest,
  type SurfaceBounds,
} from '../../../shared/browser-native-surface.ts';
import type { BrowserBindRequest, BrowserBindResult } from '../../../shared/browser-surface.ts';
import { validateExternalUrl } from '../../../shared/external-url.ts';
import { createLogger } from '../../logging/logger.ts';
import { cursorState } from './native-cursor.ts';
import { NativePointer } from './native-pointer.ts';

const log = createLogger('browser');

export interface BrowserNativeSurfaceDeps {
  windowForId: (windowId: number) => AppWindow | undefined;
  authorizeCreate: (windowId: number, tabId: string, requestId?: string) => boolean;
  /** Makes the page one of the web browser: from then on it is watched, and known to whoever decides about tabs. */
  attach: (page: PageContents, window: AppWindow) => void;
  bind: (windowId: number, request: BrowserBindRequest) => BrowserBindResult;
  /** Explicit when the user has pressed or turned something there. */
  userFocus: (pageId: number, explicit?: boolean) => void;
  userNavigate: (windowId: number, tabId: string) => void;
  inputStateChanged: (windowId: number, state: BrowserNativeInputState) => void;
  changed: (windowId: number, state: BrowserNativeSurfaceState | null, tabId: string) => void;
}

type PresentRequest = BrowserNativeSurfaceRequest & { action: 'present' };
type PageRequest = Exclude<BrowserNativeSurfaceRequest, { action: 'create' }>;

/** The page of one tab of an agent. */
export interface NativeSurfaceEntry {
  readonly key: string;
  readonly owner: AppWindow;
  readonly windowId: number;
  readonly tabId: string;
  /** Rises when the page has to be asked for anew: what was said of it before does not hold any more. */
  epoch: number;
  revision: number;
  /** Of the last placement that was accepted. */
  sequence: number;
  /**
   * Shared by all create requests that arrive while the page is being made; it rejects for all of
   * them if that fails.
   */
  ready: Promise<void>;
  view?: NativeView;
  /**
   * Set once the tab has accepted the page. Until then nothing is published and no pointer input
   * finds it.
   */
  bound: boolean;
  attached: boolean;
  retired: boolean;
  /**
   * Turns false at the first navigation of the main frame that starts after binding.
   */
  initialNavigation: boolean;
  favicon: string | null;
  isFocused: boolean;
  /**
   * Kept while the window is minimized, although the page is hidden then, so that restoring can
   * put it back.
   */
  placement: PresentRequest | null;
  readonly stops: (() => void)[];
}

type Surface = NativeSurfaceEntry & { view: NativeView };

const UNAVAILABLE = { ok: false, error: 'native-surface-unavailable' } as const;
const STALE = { ok: false, error: 'stale-surface' } as const;
const BAD_REQUEST = { ok: false, error: 'bad-request' } as const;

// The tabs of agents go on working whether or not anybody looks. Their pages are made here, and lie over the window where
// its document has left room. Each message names the page and its epoch, so that nothing late is ever applied to it.
export class BrowserNativeSurfaceHost implements Disposable {
  readonly #deps: BrowserNativeSurfaceDeps;
  readonly #surfaces = new Map<string, NativeSurfaceEntry>();
  /**
   * By window id, the function that ends the listening to that window.
   */
  readonly #owners = new Map<number, () => void>();
  readonly #pointer: NativePointer;
  /**
   * Counted for the whole host, so a page made after another was closed in the same tab never gets
   * an old epoch.
   */
  #nextEpoch = 0;
  #nextRevision = 0;
  #disposed = false;

  constructor(deps: BrowserNativeSurfaceDeps) {
    this.#deps = deps;
    this.#pointer = new NativePointer({
      find: (windowId, tabId) => {
        const entry = this.#surfaces.get(keyOf(windowId, tabId));
        return entry && this.#isCurrent(entry) && entry.bound && entry.attached && entry.owner.visible
          ? entry
          : undefined;
      },
      userFocus: deps.userFocus,
      tell: deps.inputStateChanged,
    });
  }

  async request(windowId: number, payload: unknown): Promise<BrowserNativeSurfaceResult> {
    const request = parseBrowserNativeSurfaceRequest(payload);
    if (!request) return BAD_REQUEST;
    if (this.#disposed) return UNAVAILABLE;
    try {
      if (request.action === 'create') return await this.#create(windowId, request.tabId, request.requestId);
      return await this.#handle(this.#surfaces.get(keyOf(windowId, request.tabId)), request);
    } catch (error) {
      log.debug({ err: error, action: request.action }, 'a browser page did not do what the window asked of it');
      return UNAVAILABLE;
    }
  }

  /** Whether the page has received it. */
  input(windowId: number, payload: unknown): boolean {
    return !this.#disposed && this.#pointer.take(windowId, payload);
  }

  state(entry: Surface): BrowserNativeSurfaceState {
    const { tabId, epoch, revision, favicon, attached, view } = entry;
    const { contents } = view;
    return {
      tabId,
      webContentsId: contents.id,
      epoch,
      revision,
      url: contents.url().replace(/^about:blank#.*/, 'about:blank'), // by that name it was made
      title: contents.title(),
      favicon,
      loading: contents.loading(),
      canGoBack: contents.canGoBack(),
      canGoForward: contents.canGoForward(),
      visible: attached,
    };
  }

  dispose(): void {
    // Set before the pages are retired, so a request that arrives from now on is refused.
    this.#disposed = true;
    for (const entry of this.#surfaces.values()) this.#retire(entry);
  }

  [Symbol.dispose](): void {
    this.dispose();
  }

  async #handle(entry: NativeSurfaceEntry | undefined, request: PageRequest): Promise<BrowserNativeSurfaceResult> {
    // The id is compared as well as the tab, since the tab may have received a new page since the
    // request was sent.
    if (!entry || !this.#isCurrent(entry) || entry.view?.contents.id !== request.webContentsId) return STALE;
    // Closing does not wait for ready, so a page can be closed while it is still being set up.
    if (request.action === 'close') {
      this.#retire(entry);
      return { ok: true, surface: null };
    }
    await entry.ready;
    // The page may have been retired during the wait. The same check follows the action, because
    // loading waits too.
    if (!this.#isCurrent(entry)) return STALE;
    const refusal = await this.#perform(entry as Surface, request);
    if (refusal) return refusal;
    return this.#isCurrent(entry) ? { ok: true, surface: this.state(entry as Surface) } : STALE;
  }

  async #perform(entry: Surface, request: PageRequest): Promise<BrowserNativeSurfaceResult | undefined> {
    const { userFocus } = this.#deps;
    const { contents } = entry.view;
    switch (request.action) {
      case 'present':
        // Placements may arrive out of order: after sequence 5 was accepted, 4 is stale. The
        // number is stored after a successful placement, so a failed one does not use it up.
        if (request.epoch !== entry.epoch || request.sequence <= entry.sequence) return STALE;
        if (!this.#place(entry, request)) return UNAVAILABLE;
        entry.sequence = request.sequence;
        return undefined;
      case 'focus':
        // Keyboard focus is given only to a page that is on screen in the window the user is
        // working in.
        if (!entry.attached || !entry.owner.visible || !entry.owner.focused) return UNAVAILABLE;
        userFocus(contents.id, true);
        contents.focus();
        return undefined;
      case 'devtools':
        userFocus(contents.id, true);
        contents.openDeveloperTools();
        return undefined;
      case 'navigate':
        return this.#navigate(entry, request.url);
      case 'back':
        // Without history to go back to, nothing moves, but the state is still published and the
        // request succeeds.
        if (contents.canGoBack()) this.#step(entry, 'back');
        break;
      case 'forward':
        if (contents.canGoForward()) this.#step(entry, 'forward');
        break;
      case 'reload':
        this.#step(entry, 'reload');
        break;
      // #handle has already answered this action; the case completes the switch for the type.
      case 'close':
        return undefined;
    }
    this.#publish(entry);
    return undefined;
  }

  #step(entry: Surface, way: 'back' | 'forward' | 'reload'): void {
    this.#deps.userNavigate(entry.windowId, entry.tabId);
    entry.view.contents[way]();
  }

  async #navigate(entry: Surface, url: string): Promise<BrowserNativeSurfaceResult | undefined> {
    // The blank page is let through by name; any other address must pass the check for external
    // ones, and its checked form is what gets loaded.
    const checked = url === 'about:blank' ? { ok: true as const, url } : validateExternalUrl(url);
    if (!checked.ok) return BAD_REQUEST;
    this.#deps.userNavigate(entry.windowId, entry.tabId);
    await entry.view.contents.load(checked.url);
    if (!this.#isCurrent(entry)) return STALE;
    this.#publish(entry);
    return undefined;
  }

  async #create(windowId: number, tabId: string, requestId?: string): Promise<BrowserNativeSurfaceResult> {
    const owner = this.#deps.windowForId(windowId);
    if (!owner || owner.destroyed || !this.#deps.authorizeCreate(windowId, tabId, requestId)) return UNAVAILABLE;
    const key = keyOf(windowId, tabId);
    let entry = this.#surfaces.get(key);
    // An entry can outlast its page or window for a moment. It is cleared away first, so the tab
    // gets a new page.
    if (entry && !this.#isCurrent(entry)) {
      this.#retire(entry);
      entry = undefined;
    }
    // A repeated create keeps the page but takes a new epoch. Two at once get 1 and 2 and wait for
    // the same ready; the first then finds 2 on the entry and is answered as stale.
    const epoch = ++this.#nextEpoch;
    if (entry) {
      Object.assign(entry, { epoch, sequence: 0 });
      // The page is hidden until the new epoch brings a placement, whose sequence may start at 1
      // again. An entry not yet bound has never been shown.
      if (entry.bound && !this.#place(entry as Surface, null, false)) return UNAVAILABLE;
    } else {
      entry = {
        key,
        owner,
        windowId,
        tabId,
        epoch,
        revision: 0,
        sequence: 0,
        ready: Promise.resolve(),
        bound: false,
        attached: false,
        retired: false,
        initialNavigation: true,
        favicon: null,
        isFocused: false,
        placement: null,
        stops: [],
      };
      // Must come before #initialize, whose checks look the entry up here; a second create also
      // finds it here instead of making another page.
      this.#surfaces.set(key, entry);
      this.#observeOwner(owner);
      entry.ready = this.#initialize(entry, requestId);
    }
    await entry.ready;
    if (!this.#isCurrent(entry) || entry.epoch !== epoch) return STALE;
    this.#publish(entry);
    return { ok: true, surface: this.state(entry as Surface), initialNavigation: entry.initialNavigation };
  }

  async #initialize(entry: NativeSurfaceEntry, requestId?: string): Promise<void> {
    try {
      const view = await entry.owner.createView(BROWSER_PARTITION, { isPointerTransparent: true });
      entry.view = view;
      const ended = () => new Error('Native page creation ended');
      // The window may have closed, or its document changed, while the view was being made.
      if (!this.#isCurrent(entry)) throw ended();
      this.#deps.attach(view.contents, entry.owner);
      // Attaching runs code outside this class, which may have ended the page.
      if (!this.#isCurrent(entry)) throw ended();
      this.#follow(entry as Surface);
      // Bound as parked, because the page has no place in the window yet.
      const request = { tabId: entry.tabId, webContentsId: view.contents.id, parked: true };
      const answer = this.#deps.bind(entry.windowId, { ...request, ...(requestId && { requestId }) });
      if (!answer.ok) throw new Error('Native page binding failed');
      entry.bound = true;
    } catch (error) {
      // If the entry was retired while the view was being made, there was no view to close then,
      // and #retire returns at once now. Without this call that view would stay open.
      entry.view?.close();
      this.#retire(entry);
      throw error;
    }
  }

  #follow(entry: Surface): void {
    const { contents } = entry.view;
    const publish = () => this.#publish(entry);
    const isShown = () => this.#isCurrent(entry) && entry.attached && entry.owner.visible;
    entry.stops.push(
      contents.on('did-start-loading', publish),
      contents.on('did-stop-loading', publish),
      contents.on('did-navigate', publish),
      contents.on('did-navigate-in-page', publish),
      contents.on('history-changed', publish),
      contents.on('page-title-updated', publish),
      contents.on('page-favicon-updated', ({ favicons }) => {
        entry.favicon = favicons[0] ?? null;
        publish();
      }),
      contents.on('did-start-navigation', ({ isMainFrame }) => {
        if (!isMainFrame) return;
        // The icon belonged to the page being left; null holds until the new one reports its own.
        entry.favicon = null;
        if (entry.bound) entry.initialNavigation = false;
        publish();
      }),
      contents.on('focus', () => {
        entry.isFocused = true;
        // Reported without the explicit flag, since focus may also have been moved by a program.
        if (isShown() && entry.owner.focused) this.#deps.userFocus(contents.id);
      }),
      contents.on('blur', () => (entry.isFocused = false)),
      contents.on('cursor-changed', ({ cursor }) => {
        // Working out the cursor may take time. The epoch is copied now and compared afterwards,
        // so a cursor from before a renewed create is dropped.
        const identity = { tabId: entry.tabId, webContentsId: contents.id, epoch: entry.epoch };
        void cursorState(identity, cursor, contents).then((state) => {
          if (isShown() && state.epoch === entry.epoch) this.#deps.inputStateChanged(entry.windowId, state);
        });
      }),
      contents.on('destroyed', () => this.#retire(entry, false)),
    );
  }

  /** False when the page could not be put there. Without a place it is hidden, and goes on working. */
  #place(entry: Surface, request: PresentRequest | null, restoreFocus = true): boolean {
    const { owner, view, windowId, tabId } = entry;
    // The answer alone is not enough, since binding may itself lead to the page being retired.
    const bind = (parked: boolean) =>
      this.#deps.bind(windowId, { tabId, webContentsId: view.contents.id, parked }).ok && this.#isCurrent(entry);
    if (!request?.bounds || !owner.visible) {
      // Read before the page is hidden, as hiding may take the focus away and reset the flag. The
      // focus then returns to the window's document instead of getting lost.
      const hadFocus = restoreFocus && entry.attached && entry.isFocused && owner.focused;
      if (!bind(true)) return false;
      this.#detach(entry);
      if (hadFocus && owner.focused) owner.contents.focus();
    } else {
      const { bounds, clipBounds = bounds, borderRadius = 0 } = request;
      view.place(wholePixels(bounds), wholePixels(clipBounds), Math.round(borderRadius));
      // Set before binding, so that #detach really takes the view off again if the binding fails
      // or retires the page.
      entry.attached = true;
      if (!bind(false)) {
        this.#detach(entry);
        return false;
      }
    }
    // A request with bounds is kept even if the window was not visible and the page got parked;
    // the restore handler then shows it.
    entry.placement = request;
    this.#publish(entry);
    return true;
  }

  #detach(entry: NativeSurfaceEntry): void {
    // Comes before the early return, so a gesture on this page is cancelled in either case.
    this.#pointer.drop(entry);
    if (!entry.attached) return;
    entry.attached = false;
    entry.view?.place(null);
  }

  #observeOwner(owner: AppWindow): void {
    if (this.#owners.has(owner.id)) return;
    // Copies the matching entries into an array, so the loops below can retire them while they
    // run.
    const own = () => [...this.#surfaces.values()].filter((entry) => entry.windowId === owner.id);
    const bound = () => own().filter((entry): entry is Surface => entry.bound);
    const stops = [
      owner.on('minimize', () => {
        for (const entry of bound()) {
          // #place overwrites the placement with null, so it is saved here and put back for the
          // restore.
          const { placement } = entry;
          this.#place(entry, null, false);
          entry.placement = placement;
        }
      }),
      owner.on('restore', () => {
        for (const entry of bound()) if (entry.placement) this.#place(entry, entry.placement);
      }),
      owner.on('blur', () => this.#pointer.clearGesture(owner.id)),
      // The pages lie in the window's document and end with it. The next one counts its messages anew.
      owner.contents.on('did-navigate', () => {
        for (const entry of own()) this.#retire(entry);
        this.#pointer.forget(owner.id);
      }),
      owner.on('closed', () => {
        for (const entry of own()) this.#retire(entry);
      }),
    ];
    this.#owners.set(owner.id, () => {
      for (const stop of stops) stop();
      this.#pointer.forget(owner.id);
    });
  }

  #retire(entry: NativeSurfaceEntry, closePage = true): void {
    if (entry.retired) return;
    // Set before anything else runs, so that calls coming back here through the callbacks below
    // stop at the first line.
    entry.retired = true;
    // Compared first, so that a newer entry under the same key is left in place.
    if (this.#surfaces.get(entry.key) === entry) this.#surfaces.delete(entry.key);
    this.#detach(entry);
    for (const stop of entry.stops) stop();
    // Listeners are already removed, so closing does not report back here. After a destroyed event
    // there is no page left to close.
    if (closePage && entry.view && !entry.view.contents.destroyed) entry.view.close();
    this.#deps.changed(entry.windowId, null, entry.tabId);
    // The window is watched while it has pages; with the last one gone, its listeners and pointer
    // state go too.
    if ([...this.#surfaces.values()].some(({ windowId }) => windowId === entry.windowId)) return;
    this.#owners.get(entry.windowId)?.();
    this.#owners.delete(entry.windowId);
  }

  #publish(entry: NativeSurfaceEntry): void {
    if (!entry.bound || !this.#isCurrent(entry)) return;
    entry.revision = ++this.#nextRevision;
    this.#deps.changed(entry.windowId, this.state(entry as Surface), entry.tabId);
  }

  #isCurrent(entry: NativeSurfaceEntry): boolean {
    const { retired, key, view, owner, windowId } = entry;
    if (retired || this.#surfaces.get(key) !== entry || view?.contents.destroyed || owner.destroyed) return false;
    // The id must still lead to the same window object, not merely to some window.
    return this.#deps.windowForId(windowId) === owner;
  }
}

/**
 * A number contains no space, so the first space ends the window id and two different pairs cannot
 * share a key.
 */
const keyOf = (windowId: number, tabId: string) => `${windowId} ${tabId}`;

/**
 * Sizes stay at least one pixel: a width of 0.3 rounds to 0 and becomes 1.
 */
const wholePixels = ({ x, y, width, height }: SurfaceBounds): SurfaceBounds => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.max(1, Math.round(width)),
  height: Math.max(1, Math.round(height)),
});
