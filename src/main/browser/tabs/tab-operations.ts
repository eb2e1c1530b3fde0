// What is asked of a window's document for its tabs: to open, show and close them. Each request ends once, whatever comes
// first: the page, a refusal, the time limit, the caller or the end of the window.
import type { BrowserTabOpRequest } from '../../../shared/browser-surface.ts';
import type { BrowserSessionActor, BrowserTabOp, BrowserTabOpError, BrowserTabOpResult } from '../contracts.ts';
import { copyActor, type TabControl } from './tab-control.ts';
import type { TabRecord } from './tab-record.ts';
import type { TabTable } from './tab-table.ts';

const DEFAULT_TIMEOUT_MS = 20_000;
const NO_TAB = 'this conversation has no browser tab; open one with browser_tab_new';

/**
 * One request that still waits for its answer. It is built in #await with a settle function that
 * works once, so whoever finds the entry may call settle without asking whether another got there
 * first.
 */
export interface PendingTabOp {
  readonly windowId: number;
  readonly request: BrowserTabOp;
  readonly actor: BrowserSessionActor | undefined;
  /** A page that answers it came later than this one. */
  readonly attachmentSequence: number;
  readonly settle: (result: BrowserTabOpResult) => void;
}

export interface TabOperationNeeds {
  readonly tabs: TabTable;
  readonly control: TabControl;
  readonly conversationSurface: (windowId: number, sessionId: string) => { kind: string; tabId: string } | undefined;
  readonly guestDestroyed: (guestId: number) => void;
}

type TabOpOptions = { signal?: AbortSignal | undefined; timeoutMs?: number };

const failed = (error: BrowserTabOpError): BrowserTabOpResult => ({ ok: false, error });

export class TabOperations {
  readonly #needs: TabOperationNeeds;
  /**
   * By request id. An entry leaves the map at the moment it is settled, so being in here is the
   * same as still waiting.
   */
  readonly #pending = new Map<string, PendingTabOp>();
  /** What each conversation has chosen among its own tabs. */
  readonly #selected = new Map<string, string>();
  /**
   * Guests whose tab was last sent a wake that the link accepted.
   */
  readonly #awake = new Set<number>();
  #lastRequest = 0;

  constructor(needs: TabOperationNeeds) {
    this.#needs = needs;
  }

  /**
   * Both kinds draw on one counter, so the numbers don't repeat but may skip within a kind:
   * browser-op-1 can be followed by browser-layout-2 and then browser-op-3.
   */
  nextRequestId = (kind: 'op' | 'layout'): string => `browser-${kind}-${++this.#lastRequest}`;
  isAwake = (guestId: number): boolean => this.#awake.has(guestId);

  /**
   * Finds the request for a new tab that an arriving page claims to answer. An id of another
   * window, or of a select or close, gives undefined just like an unknown one.
   */
  pendingNew(windowId: number, requestId: string | undefined): PendingTabOp | undefined {
    const pending = requestId === undefined ? undefined : this.#pending.get(requestId);
    return pending?.windowId === windowId && pending.request.op === 'new' ? pending : undefined;
  }

  /**
   * Goes from the cheapest answer to the slowest: abort, missing tab, what #answerAtOnce can
   * decide, the native popup, and last the window's document. Failures come back as a result with
   * ok false. Without an actor the access checks are skipped.
   */
  async request(windowId: number, given: BrowserTabOp, options: TabOpOptions = {}): Promise<BrowserTabOpResult> {
    const actor = given.actor && copyActor(given.actor);
    // A signal that has already aborted fires no further event, so the listener in #await would
    // not hear of it and the caller would wait for the time limit.
    if (options.signal?.aborted) return failed('aborted');
    const tab = given.op === 'new' ? undefined : this.#needs.tabs.live(given.tabId, windowId);
    if (given.op !== 'new') {
      if (!tab) return failed('no-such-tab');
      const answer = actor && this.#answerAtOnce(tab, given.op, actor);
      if (answer) return answer;
    }

    const requestId = this.nextRequestId('op');
    // The entry is in #pending when this returns, since a promise runs its executor at once. An
    // answer that comes while the request is still being sent therefore finds it.
    const result = this.#await(requestId, { windowId, request: given, actor }, options);
    const settle = (answer: BrowserTabOpResult) => this.#pending.get(requestId)?.settle(answer);
    // The window's document has no id for a popup, so its native handle does the work.
    if (given.op !== 'new' && tab?.rendererTabId === null) {
      if (given.op === 'close') this.#closePopup(tab, settle);
      else void this.#selectPopup(tab, actor).then(settle);
      return result;
    }
    const sent = this.#needs.tabs.link.sendTabOp(windowId, wireRequest(requestId, given, actor, tab));
    if (!sent) settle(failed('no-window-renderer'));
    // A tab that is on screen already may bring no change that would settle its select, so this is
    // looked at right away. If the send failed, the entry is gone and nothing happens here.
    this.settleShown(windowId);
    return result;
  }

  /** The window can't do it. */
  refuse(windowId: number, requestId: string): void {
    const pending = this.#pending.get(requestId);
    if (pending?.windowId === windowId) pending.settle(failed('refused'));
  }

  /**
   * Opens a tab next to the one that holds this page. Nothing is put into #pending, so true means
   * that the link took the message, not that a tab exists. A page without a tab, or a popup whose
   * opener is itself a popup, gives false.
   */
  openBeside(guestId: number, url: string, active: boolean): boolean {
    const { tabs } = this.#needs;
    const [page] = tabs.holding(guestId);
    const tab = page?.openerTabId ? tabs.get(page.openerTabId) : page; // a popup has no place of its own
    if (!tab?.rendererTabId) return false;
    const besideTabId = tab.rendererTabId;
    return tabs.link.sendTabOp(tab.windowId, {
      requestId: this.nextRequestId('op'),
      op: 'new',
      url,
      active,
      besideTabId,
    });
  }

  /** Of tabs that the user sees by now. */
  settleShown(windowId: number): void {
    for (const { windowId: of, request, settle } of [...this.#pending.values()]) {
      if (of !== windowId || request.op !== 'select') continue;
      // Looked up anew, because the tab may have lost its page since the request was made.
      const tab = this.#needs.tabs.live(request.tabId, windowId);
      if (tab?.rendererTabId && this.#needs.tabs.isShown(tab)) settle({ ok: true, tabId: tab.handle });
    }
  }

  /**
   * Answers all closes that wait for this tab, so two callers that asked for the same one both
   * succeed.
   */
  settleClosed(handle: string): void {
    for (const { request, settle } of [...this.#pending.values()])
      if (request.op === 'close' && request.tabId === handle) settle({ ok: true, tabId: handle });
  }

  /**
   * Picks the tab for a call that names none. When the owner is a different session from the chat,
   * just the owner's own tabs count: its choice, else its newest. Otherwise a surface bound to the
   * chat decides alone, even if that ends in an error, and only an unbound chat gets to the tab on
   * screen.
   */
  defaultTab(
    windowId: number,
    sessionId: string,
    ownerSessionId = sessionId,
  ): { ok: true; handle: string } | { ok: false; error: string } {
    const { tabs, conversationSurface } = this.#needs;
    const own = tabs.ofWindow(windowId).filter((tab) => tab.isLive && tab.owner?.sessionId === ownerSessionId);
    // Searched among the live own tabs, so a choice whose page has died or whose owner has changed
    // counts for nothing.
    const selected = own.find(({ handle }) => handle === this.#selected.get(selectionKey(windowId, ownerSessionId)));
    const answer = (tab: TabRecord | undefined, error = NO_TAB) =>
      tab ? ({ ok: true, handle: tab.handle } as const) : ({ ok: false, error } as const);
    if (ownerSessionId !== sessionId) return answer(selected ?? own.at(-1));

    const surface = conversationSurface(windowId, sessionId);
    if (surface?.kind === 'terminal')
      return answer(
        undefined,
        'this chat is bound to a terminal, not a page; pass a tabId from browser_tabs to act on a page',
      );
    if (surface) {
      const bound = tabs.ofWindow(windowId).find((tab) => tab.isLive && tab.rendererTabId === surface.tabId);
      return answer(bound, 'the page this chat is bound to is closed or has not loaded; nothing was done');
    }
    const shown = tabs.ofWindow(windowId).find((tab) => tab.isLive && tab.rendererTabId && tabs.isShown(tab));
    const isFree = !shown?.owner || shown.owner.sessionId === ownerSessionId;
    // With tab-1 and tab-2 its own, nothing chosen and an ownerless tab-3 on screen, the answer is
    // tab-3. If tab-3 belongs to another session, it is tab-2, the last one added.
    return answer(selected ?? (isFree ? shown : undefined) ?? own.at(-1));
  }

  setAwake(guestId: number, awake: boolean): boolean {
    const { tabs } = this.#needs;
    const tab = tabs.holding(guestId)[0];
    if (!tab?.isLive || tab.rendererTabId === null) return false;
    const isAgents = tabs.attached.get(guestId)?.isIndependent || tab.opener === 'agent';
    // Sleep is open to any live tab of the document, but wake needs a page of an agent, an owner
    // and a user who has not paused it.
    if (awake && (!isAgents || !tab.owner || tab.controlMode === 'human-paused')) return false;
    const op = awake ? 'wake' : 'sleep';
    const request = { requestId: this.nextRequestId('layout'), op, tabId: tab.rendererTabId } as const;
    const isSent = tabs.link.sendTabOp(tab.windowId, request);
    // A wake that could not be sent does not count as awake, while a sleep clears the mark even if
    // the send failed.
    if (isSent && awake) this.#awake.add(guestId);
    else this.#awake.delete(guestId);
    return isSent;
  }

  /** The page of an agent has left the screen, and the user goes on where he was before. */
  returnFocus({ windowId, rendererTabId: tabId }: TabRecord): void {
    const { link } = this.#needs.tabs;
    // Compared with false on purpose: a link that cannot tell whether the window has the focus is
    // treated as if it had.
    if (tabId === null || link.isWindowFocused?.(windowId) === false) return;
    link.sendTabOp(windowId, { requestId: this.nextRequestId('layout'), op: 'restore-focus', tabId });
  }

  forgetGuest(guestId: number): void {
    this.#awake.delete(guestId);
  }

  forgetTab({ handle }: TabRecord): void {
    for (const [key, selected] of this.#selected) if (selected === handle) this.#selected.delete(key);
  }

  releaseWindow(windowId: number): void {
    for (const { windowId: of, settle } of [...this.#pending.values()])
      if (of === windowId) settle(failed('no-window-renderer'));
  }

  /** An agent needs no window to choose among its own tabs, and cannot close one that is the user's. */
  #answerAtOnce(tab: TabRecord, op: 'select' | 'close', actor: BrowserSessionActor): BrowserTabOpResult | undefined {
    const { control } = this.#needs;
    const { handle, owner, lease } = tab;
    // Access comes first, so an actor without it learns neither the owner nor the mode. Further
    // down, undefined means that the request has to go on to the window or the popup.
    if (!this.#mayAct(tab, actor)) return failed('not-authorized');
    if (op === 'select') {
      if (tab.rendererTabId === null || owner?.sessionId !== actor.sessionId) return undefined;
      // Only defaultTab reads this choice. The screen does not change, so an agent can switch tabs
      // while the user looks at something else.
      this.#selected.set(selectionKey(tab.windowId, actor.sessionId), handle);
      return { ok: true, tabId: handle };
    }
    // A tab without an owner stays open: the agent's lease is given back, and retained tells the
    // caller that the page is still there.
    if (!owner) {
      if (lease) control.release(handle, lease.id);
      return { ok: true, tabId: handle, retained: true };
    }
    return tab.controlMode === 'human-paused' ? failed('control-paused') : undefined;
  }

  #mayAct(tab: TabRecord, actor: BrowserSessionActor): boolean {
    try {
      this.#needs.control.assertAccess(tab, actor);
      return true;
    } catch {
      return false;
    }
  }

  #await(
    requestId: string,
    operation: Pick<PendingTabOp, 'windowId' | 'request' | 'actor'>,
    { signal, timeoutMs = DEFAULT_TIMEOUT_MS }: TabOpOptions,
  ): Promise<BrowserTabOpResult> {
    return new Promise((resolve) => {
      const settle = (result: BrowserTabOpResult) => {
        // The first caller removes the entry and goes on. Later ones, such as a timeout after an
        // abort, stop here.
        if (!this.#pending.delete(requestId)) return;
        clearTimeout(timer);
        signal?.removeEventListener('abort', abort);
        resolve(result);
      };
      const abort = () => settle(failed('aborted'));
      const timer = setTimeout(() => settle(failed('timeout')), timeoutMs);
      signal?.addEventListener('abort', abort, { once: true });
      // If 7 pages have been attached so far, 7 is noted, and a page that answers must have
      // sequence 8 or higher.
      this.#pending.set(requestId, { ...operation, attachmentSequence: this.#needs.tabs.attachments, settle });
    });
  }

  async #selectPopup(tab: TabRecord, actor: BrowserSessionActor | undefined): Promise<BrowserTabOpResult> {
    const { tabs } = this.#needs;
    const isSelected = await tabs
      .native(tab.handle)
      ?.select()
      .catch(() => false);
    // The popup may have closed while select was running, and without a native handle isSelected
    // is undefined, which fails here too.
    if (!isSelected || !tabs.live(tab.handle, tab.windowId)) return failed('native-operation-failed');
    // Access is asked again, since control may have changed hands during the wait.
    if (actor && !this.#mayAct(tab, actor)) return failed('not-authorized');
    tabs.showPopup(tab);
    return { ok: true, tabId: tab.handle };
  }

  #closePopup({ handle, guest }: TabRecord, settle: (result: BrowserTabOpResult) => void): void {
    const native = this.#needs.tabs.native(handle);
    try {
      if (!native) return settle(failed('native-operation-failed'));
      native.close();
      // A page that is gone at once is reported here. Otherwise the request stays pending until
      // settleClosed, the time limit or an abort ends it.
      if (guest?.destroyed) this.#needs.guestDestroyed(guest.id);
    } catch {
      settle(failed('native-operation-failed'));
    }
  }
}

/**
 * The NUL ends the number, so window 1 with session 23 and window 12 with session 3 get different
 * keys.
 */
const selectionKey = (windowId: number, sessionId: string) => `${windowId}\0${sessionId}`;

// A new tab is empty at first: the agent's address is loaded only once the user has consented to its site.
function wireRequest(
  requestId: string,
  request: BrowserTabOp,
  actor: BrowserSessionActor | undefined,
  tab: TabRecord | undefined,
): BrowserTabOpRequest {
  // Callers name a tab by its handle, but the window knows it by its renderer id.
  if (request.op !== 'new') return { requestId, op: request.op, tabId: tab?.rendererTabId ?? request.tabId };
  const { active = false, sessionId, inTabId } = request;
  return {
    ...{ requestId, op: 'new', url: 'about:blank', active },
    ...(sessionId && { sessionId, ownerSessionId: actor?.sessionId ?? sessionId, ...(inTabId && { inTabId }) }),
  };
}
