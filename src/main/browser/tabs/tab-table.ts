// All tabs and the pages that windows have for them. What changes here is told to the window at once.
import type { ActiveWorkspaceSurface, BrowserTabControlState } from '../../../shared/browser-surface.ts';
import type {
  BrowserGuest,
  BrowserTabLink,
  BrowserTabListing,
  BrowserTabRecord,
  NativeTabHandle,
} from '../contracts.ts';
import { type NewTab, TabRecord } from './tab-record.ts';

/** A page that a window has, whether or not a tab shows it. */
export interface AttachedGuest {
  readonly guest: BrowserGuest;
  readonly windowId: number;
  /** In the order of arrival: tells a page that answers a request from one that was there before. */
  readonly sequence: number;
  /**
   * Makes the page count as an agent's in setAwake, even if the tab's opener is the user.
   */
  readonly isIndependent: boolean;
}

/**
 * Holds the records, the native handles of popups and what each window shows, and answers lookups
 * over them. The methods that change something send nothing themselves; a window learns of it with
 * the next broadcast.
 */
export class TabTable {
  readonly link: BrowserTabLink;
  /**
   * By guest id, and open to callers. Removing a tab does not touch it, since a page can be
   * attached without a tab.
   */
  readonly attached = new Map<number, AttachedGuest>();
  /**
   * Keeps the order in which tabs were added, and defaultTab relies on it when it takes the last
   * one as the newest.
   */
  readonly #tabs = new Map<string, TabRecord>();
  readonly #natives = new Map<string, NativeTabHandle>();
  readonly #revisions = new Map<number, number>();
  readonly #shown = new Map<number, ActiveWorkspaceSurface>();
  /** The popup that had the focus last. */
  readonly #popups = new Map<number, string>();
  /**
   * Counts up and is not set back, so the handle of a removed tab is not given to another one.
   */
  #lastHandle = 0;
  #lastAttachment = 0;

  constructor(link: BrowserTabLink) {
    this.link = link;
  }

  get attachments(): number {
    return this.#lastAttachment;
  }

  /**
   * A page that is attached again replaces its entry and gets a new, higher sequence, so it then
   * counts as having arrived later.
   */
  attach(guest: BrowserGuest, windowId: number, isIndependent: boolean): AttachedGuest {
    const attached = { guest, windowId, isIndependent, sequence: ++this.#lastAttachment };
    this.attached.set(guest.id, attached);
    return attached;
  }

  add(tab: Omit<NewTab, 'handle'>, native?: NativeTabHandle): TabRecord {
    const record = new TabRecord({ ...tab, handle: `tab-${++this.#lastHandle}` });
    this.#tabs.set(record.handle, record);
    if (native) this.#natives.set(record.handle, native);
    return record;
  }

  remove({ handle, windowId }: TabRecord): void {
    this.#tabs.delete(handle);
    this.#natives.delete(handle);
    // Another popup of the window may have the focus by now, and its entry has to stay.
    if (this.#popups.get(windowId) === handle) this.#popups.delete(windowId);
  }

  all = (): TabRecord[] => [...this.#tabs.values()];
  get = (handle: string): TabRecord | undefined => this.#tabs.get(handle);
  native = (handle: string): NativeTabHandle | undefined => this.#natives.get(handle);
  ofWindow = (windowId: number): TabRecord[] => this.all().filter((tab) => tab.windowId === windowId);
  /** Tabs that hold this page. There is more than one only while a page moves. */
  holding = (guestId: number): TabRecord[] => this.all().filter(({ guest }) => guest?.id === guestId);
  /**
   * A popup has no key, so it cannot match here.
   */
  embedded = (key: string): TabRecord | undefined => this.all().find((tab) => tab.key === key);

  /** What callers hold may have left the table since. */
  own(tab: BrowserTabRecord | undefined): TabRecord | undefined {
    const record = tab && this.#tabs.get(tab.handle);
    // Compared by identity: a copy, or a record that was removed, gives undefined even if its
    // handle looks right.
    return record === tab ? record : undefined;
  }

  /**
   * A handle from another window is treated like an unknown one, and so is a tab whose page is
   * gone.
   */
  live(handle: string, windowId: number): TabRecord | undefined {
    const tab = this.#tabs.get(handle);
    return tab?.windowId === windowId && tab.isLive ? tab : undefined;
  }

  showSurface(windowId: number, surface: ActiveWorkspaceSurface | null): void {
    // Turning to a surface of the window takes the focus from its popup. The other way round,
    // showPopup leaves the surface in place, so a popup and an embedded tab can both count as
    // shown.
    this.#popups.delete(windowId);
    if (surface) this.#shown.set(windowId, surface);
    else this.#shown.delete(windowId);
  }

  showPopup({ windowId, handle }: TabRecord): void {
    this.#popups.set(windowId, handle);
  }

  isShown({ windowId, handle, rendererTabId }: TabRecord): boolean {
    if (rendererTabId === null) return this.#popups.get(windowId) === handle;
    const shown = this.#shown.get(windowId);
    // While a terminal is the active surface, no embedded tab is shown.
    return shown?.kind === 'browser' && shown.tabId === rendererTabId;
  }

  /**
   * Leaves out tabs without a live page. controlState keeps them, with an empty url and title,
   * because the window still has a place for them.
   */
  list(tabs: readonly TabRecord[]): BrowserTabListing[] {
    return tabs
      .filter(({ isLive }) => isLive)
      .map((tab) => ({
        tabId: tab.handle,
        ...this.#describe(tab),
        openedBy: tab.opener,
        mode: tab.controlMode,
        kind: tab.targetKind,
        active: this.isShown(tab),
        ...(tab.owner && { ownerSessionId: tab.owner.sessionId }),
      }));
  }

  controlState(windowId: number): BrowserTabControlState {
    const tabs = this.ofWindow(windowId).map((tab) => ({
      tabId: tab.handle,
      rendererTabId: tab.rendererTabId,
      ...this.#describe(tab),
      mode: tab.controlMode,
      owner: tab.owner,
      lease: tab.lease,
      generation: tab.controlGeneration,
      kind: tab.targetKind,
      openerTabId: tab.openerTabId,
    }));
    return { revision: this.#revisions.get(windowId) ?? 0, tabs };
  }

  broadcast(windowId: number): void {
    // Raised before the state is built, so the state carries its own number: 0 stands for nothing
    // sent yet, and the first broadcast has 1.
    this.#revisions.set(windowId, (this.#revisions.get(windowId) ?? 0) + 1);
    this.link.sendControl(windowId, this.controlState(windowId));
  }

  #describe({ guest, handle }: TabRecord): { url: string; title: string } {
    if (!guest || guest.destroyed) return { url: '', title: '' };
    // An empty native title is kept, since only null or undefined falls through to the page's
    // title.
    return { url: guest.url(), title: this.#natives.get(handle)?.title?.() ?? guest.title() };
  }
}
