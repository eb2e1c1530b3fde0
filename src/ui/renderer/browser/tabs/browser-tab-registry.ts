import type { BrowserNativeSurfaceState } from '../../../../shared/browser-native-surface.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { GuestControls } from '../../../../shared/guest-element.ts';

/** The page of a tab as an element of this document. */
export type GuestWebView = HTMLElement & GuestControls;

/** A tab whose page this window keeps, wherever it is shown. */
export interface WebSurfaceEntry {
  readonly tabId: string;
  readonly url: string;
  /** The request of the main process that the page answers: an agent asked for the tab. */
  readonly bindRequestId?: string;
  /** Who makes the page: this window, or the main process. Not known until the main process has named its own. */
  readonly host?: 'webview' | 'native';
}

/** What shows the page of a tab. */
export type SurfaceHandle =
  | { readonly kind: 'webview'; readonly element: GuestWebView }
  | { readonly kind: 'native'; readonly state: BrowserNativeSurfaceState };

/** What the page of a tab says of itself. */
export interface TabPage {
  readonly url?: string;
  readonly title?: string;
  readonly faviconDataUrl?: string;
}

const NO_PAGE: TabPage = Object.freeze({});

// The web pages that are open in this window. The views that show tabs say which ones they keep open; a page lives as long
// as anybody does, and moves between them without loading again.
export class BrowserTabRegistry {
  readonly #changed = new Emitter<void>();
  readonly #pruned = new Emitter<string>();
  readonly #moved = new Emitter<void>();
  readonly #claims = new Map<object, readonly string[]>();
  readonly #handles = new Map<string, SurfaceHandle>();
  readonly #slots = new Map<string, HTMLElement>();
  readonly #awake = new Set<string>();
  readonly #observed = new Map<string, number>();
  #surfaces: readonly WebSurfaceEntry[] = [];
  #pages: ReadonlyMap<string, TabPage> = new Map();
  #isPruning = false;

  readonly subscribe = this.#changed.event;
  readonly getSurfaces = (): readonly WebSurfaceEntry[] => this.#surfaces;
  /** Once for each tab that nobody keeps open any longer, while its records are still there. */
  readonly onPruned = this.#pruned.event;
  /** The places of the pages have to be measured anew. */
  readonly onMoved = this.#moved.event;

  readonly getPages = (): ReadonlyMap<string, TabPage> => this.#pages;

  page = (tabId: string): TabPage => this.#pages.get(tabId) ?? NO_PAGE;
  handle = (tabId: string): SurfaceHandle | undefined => this.#handles.get(tabId);
  slot = (tabId: string): HTMLElement | undefined => this.#slots.get(tabId);

  guest = (tabId: string): GuestWebView | undefined => {
    const handle = this.#handles.get(tabId);
    return handle?.kind === 'webview' ? handle.element : undefined;
  };

  /** Where the page is now, which may be far from where it was opened. */
  currentUrl = (tabId: string): string | undefined => this.page(tabId).url;

  /** The page goes on working while the tab is not shown. */
  worksHidden = (tabId: string): boolean => this.#awake.has(tabId) || this.#observed.has(tabId);

  scheduleSurfaceSync = (): void => this.#moved.fire();

  /** The owner keeps exactly these tabs open. */
  holdTabs = (owner: object, tabIds: readonly string[]): void => {
    this.#claims.set(owner, tabIds);
    this.pruneUnclaimedTabs();
  };

  releaseOwner = (owner: object): void => {
    if (this.#claims.delete(owner)) this.pruneUnclaimedTabs();
  };

  /** Later, once for all changes: a tab that moves has no owner for a moment. */
  pruneUnclaimedTabs = (): void => {
    if (this.#isPruning) return;
    this.#isPruning = true;
    queueMicrotask(() => {
      this.#isPruning = false;
      this.#prune();
    });
  };

  /** A place in the window shows this tab. */
  register(entry: Omit<WebSurfaceEntry, 'host'>, hostOf: (entry: WebSurfaceEntry) => WebSurfaceEntry['host']): void {
    const known = this.#surfaces.find(({ tabId }) => tabId === entry.tabId);
    // Its place may say where the page has gone to by itself: it must not load again for that.
    const isThere = known !== undefined && entry.url === this.currentUrl(entry.tabId);
    const next: WebSurfaceEntry = { ...known, ...entry, ...(isThere && { url: known.url }) };
    const host = known?.host ?? hostOf(next);
    const isSame = known?.url === next.url && known.bindRequestId === next.bindRequestId && known.host === host;
    if (!isSame) {
      const whole = { ...next, ...(host && { host }) };
      this.#replace(
        known ? this.#surfaces.map((other) => (other === known ? whole : other)) : [...this.#surfaces, whole],
      );
    }
    this.pruneUnclaimedTabs();
  }

  /** For tabs that were opened before it was known who makes their pages. */
  settleHosts(hostOf: (entry: WebSurfaceEntry) => WebSurfaceEntry['host']): void {
    const settled = this.#surfaces.map((entry) => {
      const host = entry.host ?? hostOf(entry);
      return host === entry.host ? entry : { ...entry, ...(host && { host }) };
    });
    if (settled.some((entry, index) => entry !== this.#surfaces[index])) this.#replace(settled);
  }

  setHandle(tabId: string, handle: SurfaceHandle): void {
    this.#handles.set(tabId, handle);
    this.#changed.fire();
  }

  dropHandle(tabId: string): void {
    if (this.#handles.delete(tabId)) this.#changed.fire();
  }

  /** The element over which the page is to lie. The answer takes it back. */
  placeSlot(tabId: string, slot: HTMLElement): () => void {
    this.#slots.set(tabId, slot);
    this.scheduleSurfaceSync();
    return () => {
      if (this.#slots.get(tabId) !== slot) return;
      this.#slots.delete(tabId);
      this.scheduleSurfaceSync();
    };
  }

  /** `undefined` takes a value back. */
  describePage(tabId: string, change: { [Key in keyof TabPage]: TabPage[Key] | undefined }): void {
    const before = this.page(tabId);
    const changes = Object.entries(change) as [keyof TabPage, string | undefined][];
    if (changes.every(([key, value]) => before[key] === value)) return;
    const known = Object.entries({ ...before, ...change }).filter(([, value]) => value !== undefined);
    this.#pages = new Map(this.#pages).set(tabId, Object.fromEntries(known));
    this.#changed.fire();
  }

  setAwake(tabId: string, awake: boolean): void {
    if (awake === this.#awake.has(tabId)) return;
    if (awake) this.#awake.add(tabId);
    else this.#awake.delete(tabId);
    this.scheduleSurfaceSync();
  }

  /** Somebody watches the page without showing its tab. */
  observeHidden = (tabId: string): (() => void) => {
    this.#observed.set(tabId, (this.#observed.get(tabId) ?? 0) + 1);
    this.scheduleSurfaceSync();
    let ended = false;
    return () => {
      if (ended) return;
      ended = true;
      const left = (this.#observed.get(tabId) ?? 1) - 1;
      if (left > 0) this.#observed.set(tabId, left);
      else this.#observed.delete(tabId);
      this.scheduleSurfaceSync();
    };
  };

  #prune(): void {
    const claimed = new Set([...this.#claims.values()].flat());
    const gone = this.#surfaces.filter(({ tabId }) => !claimed.has(tabId));
    if (gone.length === 0) return;
    for (const { tabId } of gone) {
      this.#pruned.fire(tabId);
      this.#awake.delete(tabId);
      this.#observed.delete(tabId);
    }
    this.#pages = new Map([...this.#pages].filter(([tabId]) => claimed.has(tabId)));
    this.#replace(this.#surfaces.filter((entry) => !gone.includes(entry)));
  }

  #replace(surfaces: readonly WebSurfaceEntry[]): void {
    this.#surfaces = surfaces;
    this.#changed.fire();
  }
}
