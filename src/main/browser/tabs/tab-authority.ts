// Decides which page is which tab, whose the tab is and who acts in it. The user's documents, the agents' tools and what
// happens in the pages all meet here; the parts of it each keep one side of that.
import type { BrowserBindError, BrowserBindRequest, BrowserBindResult } from '../../../shared/browser-surface.ts';
import type { BrowserGuest, BrowserTabAuthority, BrowserTabLink, NativeTabHandle } from '../contracts.ts';
import { InputArbitration } from './input-arbitration.ts';
import { PopupAuthorities } from './popup-authorities.ts';
import { TabControl, type TabControlNeeds } from './tab-control.ts';
import { TabOperations } from './tab-operations.ts';
import { type TabRecord, windowTabKey } from './tab-record.ts';
import { TabTable } from './tab-table.ts';
import { type TabBindingPersistence, WorkspaceBindings } from './workspace-bindings.ts';

export interface TabAuthorityNeeds extends Partial<Pick<TabControlNeeds, 'currentTurn'>> {
  readonly link: BrowserTabLink;
  readonly persistence?: TabBindingPersistence;
}

/**
 * The parts share one TabTable, which knows the attached pages and the tabs that hold them.
 * Whatever touches several parts at once is a function below, because the order of the steps
 * matters there; most other calls go straight to one part.
 */
export function createTabAuthority({
  link,
  persistence,
  currentTurn = () => undefined,
}: TabAuthorityNeeds): BrowserTabAuthority {
  const tabs = new TabTable(link);
  const bindings = new WorkspaceBindings({
    persistence,
    publish: (windowId) => link.sendBindings(windowId, bindings.state(windowId)),
    bindingInUse: (key) => tabs.embedded(key)?.binding,
  });
  const popups = new PopupAuthorities();
  const control = new TabControl({ tabs, popups, currentTurn });
  const operations: TabOperations = new TabOperations({
    ...{ tabs, control },
    conversationSurface: (windowId, sessionId) => bindings.conversationSurface(windowId, sessionId),
    guestDestroyed,
  });
  // Runs when input turns out to be the user's. The false is handToUser: pressing a key pauses the
  // agent but does not hand the tab over.
  const input = new InputArbitration(tabs, (guestId) => {
    for (const tab of tabs.holding(guestId)) control.pause(tab, false);
  });

  // The window's document says which page a tab shows. Each refusal comes before a tab is changed,
  // so a refused bind leaves the tabs as they were. After that the page is taken from its other
  // holders, put into this tab, and a waiting request for a new tab is settled, in this order.
  function bindTab(windowId: number, request: BrowserBindRequest): BrowserBindResult {
    const { tabId, webContentsId, parked, requestId } = request;
    // The stored bindings have to be in place before isRetired and get are asked below.
    bindings.restore(windowId);
    const attached = tabs.attached.get(webContentsId);
    if (!attached || attached.guest.destroyed) return refused('guest-not-live');
    const { guest } = attached;
    const holders = tabs.holding(webContentsId);
    // A tab without a renderer id is a popup's, and its page cannot move into a tab of the layout.
    const isPopups = holders.some(({ rendererTabId }) => rendererTabId === null);
    if (attached.windowId !== windowId || isPopups || bindings.isRetired(windowId, tabId))
      return refused('guest-not-hosted');

    const key = windowTabKey(windowId, tabId);
    const known = tabs.embedded(key);
    const operation = operations.pendingNew(windowId, requestId);
    if (operation?.request.op === 'new') {
      const owner = known?.owner ?? bindings.get(windowId, tabId)?.owner;
      const isOther = (operation.request.inTabId ?? tabId) !== tabId;
      // An agent's new tab needs a page attached after the request: with an attachmentSequence of
      // 7, a page of sequence 7 was there before and 8 is new. Otherwise a page that the user
      // already had could be passed off as the agent's.
      const wasThere = attached.sequence <= operation.attachmentSequence;
      if (wasThere || isOther || owner || known?.guest || holders.length > 0) return refused('guest-not-hosted');
      if (guest.url() === '') return refused('guest-not-live');
      // A page that has already gone somewhere is accepted only where the user has taken the tab;
      // if the tab is still the user's below, the request ends as aborted.
      if (guest.url() !== 'about:blank' && !control.isUserOwned(key)) return refused('guest-not-hosted');
    }

    const binding = bindings.ensure(windowId, { kind: 'browser', tabId });
    const tab = known ?? tabs.add({ windowId, guest: null, binding });
    // A page has one tab at a time. A former holder loses its control first and then the page, and
    // its documentId rises so that one noted earlier no longer matches.
    for (const holder of holders) {
      if (holder === tab) continue;
      control.dropPage(holder, "the tab's page moved");
      holder.documentId++;
      holder.guest = null;
      tabs.broadcast(holder.windowId);
    }
    // Binding the same page again comes past here, and keeps the documentId and the control in
    // force.
    if (tab.guest !== guest) {
      control.dropPage(tab, "the tab's page was replaced");
      tab.documentId++;
      tab.guest = guest;
    }
    if (operation?.request.op === 'new') {
      // Given before the request is settled, so whoever awaits it finds the tab already in its
      // agent's hands.
      control.give(tab, operation.actor, operation.request.url);
      bindings.changed(windowId);
      const isTaken = control.isUserOwned(key);
      operation.settle(isTaken ? { ok: false, error: 'aborted' } : { ok: true, tabId: tab.handle });
    }
    operations.settleShown(windowId);
    tabs.broadcast(windowId);
    if (parked && (tab.owner ?? tab.lease)) operations.returnFocus(tab);
    return { ok: true };
  }

  // A second report for the same page stops at the delete, which is then false. A tab of the
  // layout stays in the table without a page and can be bound again, while a popup's tab goes with
  // its page.
  function guestDestroyed(guestId: number): void {
    operations.forgetGuest(guestId);
    if (!tabs.attached.delete(guestId)) return;
    for (const tab of tabs.holding(guestId)) {
      control.dropPage(tab, "the tab's page was closed");
      tab.guest = null;
      if (tab.rendererTabId === null) forget(tab);
      operations.settleClosed(tab.handle);
      tabs.broadcast(tab.windowId);
    }
  }

  // The table comes last, so that control and operations can still find the tab in it while they
  // let go.
  function forget(tab: TabRecord): void {
    control.forget(tab);
    operations.forgetTab(tab);
    tabs.remove(tab);
  }

  // Serves both the start of a navigation and the new document, so one navigation can raise
  // documentId twice. The number tells that the document is another one, not how many there were.
  function newDocument(guestId: number): void {
    for (const tab of tabs.holding(guestId)) {
      tab.documentId++;
      tab.renewActions('the tab shows another document');
    }
  }

  // Makes a tab for a window that a page opened by itself. Null means that none was made: the
  // opener has no live tab, or the popup is destroyed, has a tab already or is attached to another
  // window.
  function registerPopup(openerGuestId: number, popup: BrowserGuest, native: NativeTabHandle): string | null {
    const opener = tabs.holding(openerGuestId).find(({ isLive }) => isLive);
    if (!opener || popup.destroyed || tabs.holding(popup.id).length > 0) return null;
    const { windowId, handle, controlMode, lease, owner } = opener;
    // A popup attached earlier keeps its window and has to match; one not yet attached joins the
    // opener's.
    if ((tabs.attached.get(popup.id) ?? tabs.attach(popup, windowId, false)).windowId !== windowId) return null;
    // The popup goes to an agent only while one is active in the opener, and the lease's actor
    // comes before the owner. In another mode it gets no owner from the opener.
    const heir = controlMode === 'agent-active' ? (lease?.actor ?? owner) : null;
    const tab = tabs.add({ windowId, guest: popup, opener: { tabId: handle, owner: heir } }, native);
    tabs.broadcast(windowId);
    return tab.handle;
  }

  // Tabs go first, while their pages are still attached, then the pages, then what control,
  // operations and bindings keep for the window. The broadcast comes last and so shows the emptied
  // state.
  function releaseWindow(windowId: number): void {
    for (const tab of tabs.ofWindow(windowId)) {
      // Fetched before forget removes the tab and closed after it, so a report that the closing
      // sets off finds no tab holding the page.
      const native = tabs.native(tab.handle);
      control.dropPage(tab, 'the browser window was closed');
      forget(tab);
      native?.close();
    }
    for (const [guestId, attached] of tabs.attached) {
      if (attached.windowId !== windowId) continue;
      tabs.attached.delete(guestId);
      operations.forgetGuest(guestId);
    }
    const prefix = windowTabKey(windowId, '');
    control.releaseWindow((key) => key.startsWith(prefix));
    tabs.showSurface(windowId, null);
    operations.releaseWindow(windowId);
    bindings.releaseWindow(windowId);
    tabs.broadcast(windowId);
  }

  // Says whether the window may make a page for this tab. Without a request id the tab's binding
  // decides: an open browser surface whose owner is not null. With an id it is the pending
  // request, and when none is pending, an owned tab whose present page was attached as
  // independent.
  function authorizeNativeSurface(windowId: number, tabId: string, requestId?: string): boolean {
    bindings.restore(windowId);
    if (bindings.isRetired(windowId, tabId)) return false;
    const key = windowTabKey(windowId, tabId);
    const tab = tabs.embedded(key);
    const binding = bindings.get(windowId, tabId);
    if (requestId === undefined)
      return binding?.surface.kind === 'browser' && !binding.closed && binding.owner !== null;
    const operation = operations.pendingNew(windowId, requestId);
    // The window makes the page of an agent's tab anew.
    if (!operation) return tab?.owner != null && tabs.attached.get(tab.guest?.id ?? -1)?.isIndependent === true;
    const { request, actor } = operation;
    // A request without inTabId fits whichever tab the window chose.
    const isForTab = request.op === 'new' && (request.inTabId ?? tabId) === tabId;
    return (
      isForTab && actor !== undefined && !control.isUserOwned(key) && !tab?.guest && !tab?.owner && !binding?.owner
    );
  }

  // A tab of the layout gives undefined, so the pause and resume meant for popups cannot reach it.
  const popupOf = (windowId: number, handle: string) => {
    const tab = tabs.live(handle, windowId);
    return tab?.rendererTabId === null ? tab : undefined;
  };

  return {
    guestAttached: (guest, windowId, independent = false) => void tabs.attach(guest, windowId, independent),
    bindTab,
    guestDestroyed,
    documentChanged: newDocument,
    navigationStarted: newDocument,
    metadataChanged(guestId) {
      const windowId = tabs.attached.get(guestId)?.windowId;
      if (windowId !== undefined) tabs.broadcast(windowId);
    },
    registerPopup,
    isLive: (tab) => tabs.own(tab)?.isLive === true,
    liveTabInWindow: tabs.live.bind(tabs),
    liveRendererTab(windowId, rendererTabId) {
      const tab = tabs.embedded(windowTabKey(windowId, rendererTabId));
      return tab?.isLive ? tab : undefined;
    },
    // bindTab takes a page from its other holders and registerPopup refuses one that is held, so
    // the first holder is the only one.
    tabOfGuest: (guestId) => tabs.holding(guestId)[0],
    controlState: (windowId) => tabs.controlState(windowId),
    // The surface is noted first, because the requests settled next depend on what the window
    // shows.
    setActiveSurface(windowId, surface) {
      tabs.showSurface(windowId, surface);
      operations.settleShown(windowId);
    },
    releaseWindow,

    assertActorAccess: (tab, actor) => void control.assertAccess(tab, actor),
    acquireControl: (tab, actor) => control.acquire(tab, actor),
    releaseControl: (handle, leaseId) => control.release(handle, leaseId),
    endTurnControl: (sessionId, turnId, releaseOwnedTabs = true) =>
      control.endTurn(sessionId, turnId, releaseOwnedTabs),
    pauseRecord: (tab, handToUser) => control.pause(tab, handToUser),
    resumeRecord: (tab) => control.resume(tab),
    // False both when the handle is no popup of this window and when the pause itself returns
    // false.
    pausePopup(windowId, handle) {
      const tab = popupOf(windowId, handle);
      return tab !== undefined && control.pause(tab, false);
    },
    resumePopup: (windowId, handle) => control.resume(popupOf(windowId, handle)),
    requestTabOp: (windowId, request, options) => operations.request(windowId, request, options),
    openBeside: (...opening) => operations.openBeside(...opening),
    refuseTabOp: (windowId, requestId) => operations.refuse(windowId, requestId),
    defaultBrowserTab: (...conversation) => operations.defaultTab(...conversation),
    setAgentTabAwake: (guestId, awake) => operations.setAwake(guestId, awake),
    listTabs: (windowId) => tabs.list(tabs.ofWindow(windowId)),
    // Children are taken one step down only: a grandchild's tab names its own parent, not this
    // session, and stays out.
    listSessionTabs: (windowId, { sessionId }, includeDirectChildren = false) =>
      tabs.list(
        tabs.ofWindow(windowId).filter(({ owner }) => {
          const isChilds = includeDirectChildren && owner?.directParentSessionId === sessionId;
          return owner?.sessionId === sessionId || isChilds;
        }),
      ),
    grantBrowserPopupAuthority: (context) => popups.grant(context),
    offerPopup: (...opening) => popups.offer(...opening),
    awaitBrowserPopups: (guestId, leaseId) => popups.settled(guestId, leaseId),

    userInput: (guestId, event) => input.take(guestId, event),
    watchMouse: (guestId) => input.watchMouse(guestId),
    watchWheel: (guestId) => input.watchWheel(guestId),
    // Needs an open mouse watch, and comes before each press and release. The announcement lapses
    // after ten seconds, or with the watch if that is sooner.
    armMouse: (guestId, type) => input.arm(guestId, type),
    // An agent's press may be one with the right button, and a popup has a menu of its own.
    allowsNativeContextMenu: (guestId) =>
      tabs.holding(guestId).every(({ rendererTabId, lease }) => rendererTabId !== null && !lease),

    prepareLayoutBindings(windowId, layout) {
      const prepared = bindings.prepareLayout(windowId, layout);
      // Asked after prepareLayout, which may change the bindings looked up here. A tab goes only
      // if it has neither a live page nor a binding; popups are passed over, as they have no place
      // in the layout.
      const closed = tabs.ofWindow(windowId).filter(({ isLive, rendererTabId }) => {
        return !isLive && rendererTabId !== null && !bindings.get(windowId, rendererTabId);
      });
      closed.forEach(forget);
      if (closed.length > 0) tabs.broadcast(windowId);
      return prepared;
    },
    // Restores first, so a window that asks before it has bound a tab still gets its stored
    // bindings.
    bindingState(windowId) {
      bindings.restore(windowId);
      return bindings.state(windowId);
    },
    authorizeNativeSurface,
    bindConversationSurface: (sessionId, target) => bindings.bindConversation(sessionId, target),
    releasePaneConversation: (...pane) => bindings.releaseConversation(...pane),
    conversationSurface: (windowId, sessionId) => bindings.conversationSurface(windowId, sessionId),
    paneConversation(windowId, rendererTabId) {
      bindings.restore(windowId);
      return bindings.get(windowId, rendererTabId)?.paneSessionId;
    },
    trackBindingWrite: (write) => bindings.track(write),
    flushBindingWrites: () => bindings.flush(),
  };
}

const refused = (error: BrowserBindError): BrowserBindResult => ({ ok: false, error });
