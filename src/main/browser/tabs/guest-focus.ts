// An agent that types needs a page with the keyboard focus, and the user wants his back. Pages of the main process's own
// need none: their input goes to them alone. For others the window lends its focus and gives it back afterwards.
import type { BrowserTabOpRequest } from '../../../shared/browser-surface.ts';
import { createLogger } from '../../logging/logger.ts';
import type { TabRecord } from './tab-record.ts';
import type { AttachedGuest, TabTable } from './tab-table.ts';

const log = createLogger('browser-tabs');
/**
 * Bounds each single wait, not the whole loan. A window that does not answer counts as a refusal;
 * a missing native focus is an error.
 */
const FOCUS_MS = 5_000;

export interface GuestFocusNeeds {
  readonly tabs: TabTable;
  readonly nextRequestId: () => string;
  readonly isAwake: (guestId: number) => boolean;
}

/**
 * Proof that the window has lent its focus for a guest. It names the lease that borrowed, so that
 * another one cannot return it, and the capture request to which the return refers.
 */
interface FocusReceipt {
  readonly windowId: number;
  readonly tabId: string;
  readonly leaseId: string;
  readonly receiptId: string;
}

/**
 * A loan goes from `focus`, which captures the window's focus and moves it to the guest, to
 * `release`, which has it restored. In between a receipt stands for it. Parked pages in the
 * background get only a note of their lease, since they work without the window's focus.
 */
export class GuestFocus {
  readonly #needs: GuestFocusNeeds;
  /**
   * By request id. Settling removes the entry, so an answer that comes after the timeout finds
   * nothing.
   */
  readonly #pending = new Map<string, { windowId: number; settle: (restored: boolean) => void }>();
  readonly #receipts = new Map<number, FocusReceipt>();
  /** Leases under which an agent works in a page that stays in the background. */
  readonly #scoped = new Map<number, string>();

  constructor(needs: GuestFocusNeeds) {
    this.#needs = needs;
  }

  /** A page without a place on the screen that is an agent's: the keyboard is never there. */
  isParkedAgentPage = (guestId: number): boolean => {
    const { tabs } = this.#needs;
    // A lease is enough when the tab has no owner, so a parked tab without an owner counts while
    // an agent controls it.
    return tabs.attached.get(guestId)?.isParked === true && tabs.holding(guestId).some((tab) => tab.owner ?? tab.lease);
  };

  async focus(guestId: number): Promise<void> {
    const { tabs, nextRequestId } = this.#needs;
    const tab = tabs.holding(guestId).find(({ isLive }) => isLive);
    const attached = tabs.attached.get(guestId);
    if (!tab || !attached) throw new Error('no live browser focus target');
    if (!tab.lease || tab.controlMode === 'human-paused') throw new Error('browser focus requires active control');
    // Kept from before the waits: if the lease changes meanwhile, the clean-up must still name the
    // one that borrowed.
    const leaseId = tab.lease.id;
    const isBackground = this.#worksInBackground(tab, attached);
    const assertCurrent = this.#currencyOf(tab, attached, isBackground);

    // Stands before the early returns, so a page that already has the focus is refused too when
    // its window is hidden.
    assertCurrent();
    const isParked = this.isParkedAgentPage(guestId);
    // A parked page goes on even when focused, because the keyboard has to leave it first.
    if (attached.isIndependent || (attached.isFocused && !isParked)) return;
    if (tab.rendererTabId === null) return this.#focusPopup(tab, attached, assertCurrent);
    if (isParked && attached.isFocused) this.restoreParked(guestId);
    if (isParked && isBackground) return void this.#scoped.set(guestId, leaseId);

    this.#scoped.delete(guestId);
    if (this.#receipts.has(guestId)) throw new Error('browser focus is already borrowed');
    const { windowId, rendererTabId: tabId } = tab;
    const receiptId = nextRequestId();
    // Stored before the window is asked. If the capture is denied or times out, the release below
    // finds the receipt and still has the focus restored.
    this.#receipts.set(guestId, { windowId, tabId, leaseId, receiptId });
    try {
      const isCaptured = await this.#ask(windowId, { requestId: receiptId, op: 'capture-focus', tabId });
      if (!isCaptured) throw new Error('browser focus capture was denied');
      assertCurrent();
      if (!tabs.link.sendTabOp(windowId, { requestId: nextRequestId(), op: 'focus', tabId }))
        throw new Error('no browser renderer can focus this guest');
      // Sending the request proves only that it went out; the guest's own event shows that the
      // focus has arrived.
      await this.#focused(attached, tab.actions.signal);
      assertCurrent();
    } catch (error) {
      await this.release(guestId, leaseId);
      throw error;
    }
  }

  /**
   * With a receipt it asks the window to restore and waits for the answer. Without one it does so
   * only for a parked page with a noted lease, and otherwise sends the request without waiting. No
   * lease id means whichever lease there is.
   */
  async release(guestId: number, leaseId?: string): Promise<void> {
    const { tabs, nextRequestId } = this.#needs;
    const isScoped = leaseId !== undefined && this.#scoped.get(guestId) === leaseId;
    if (tabs.attached.get(guestId)?.isIndependent) return this.endScoped(guestId, leaseId);
    const isParked = this.isParkedAgentPage(guestId);
    const receipt = this.#receipts.get(guestId);
    if (receipt) {
      if (leaseId !== undefined && leaseId !== receipt.leaseId) return;
      // Removed before the wait, so that a second release meanwhile cannot use the same receipt.
      this.#receipts.delete(guestId);
      // When the user has taken over the page, the focus may stay there. A parked page is
      // excepted, as nobody can see what is typed into it.
      const isUsers = tabs.holding(guestId).some(({ controlMode }) => controlMode === 'human-paused');
      const { windowId, tabId, receiptId } = receipt;
      const restored = await this.#ask(windowId, {
        ...{ requestId: nextRequestId(), op: 'restore-focus', tabId, receiptId },
        ...(!isParked && isUsers && { preserveFocus: true }),
      });
      if (!restored) throw new Error('browser focus restoration was not observed');
      return;
    }
    // In the background nothing was borrowed, so there is nothing to return. The note stays until
    // `endScoped`.
    if (isScoped && !isParked) return;
    const tab = tabs.holding(guestId)[0];
    if (!tab || tab.rendererTabId === null || (leaseId !== undefined && tab.lease?.id !== leaseId)) return;
    const request = { requestId: nextRequestId(), op: 'restore-focus', tabId: tab.rendererTabId } as const;
    if (!isScoped) return void tabs.link.sendTabOp(tab.windowId, request);
    if (!(await this.#ask(tab.windowId, request))) throw new Error('parked browser focus restoration was not observed');
  }

  restoreParked(guestId: number): void {
    const { tabs } = this.#needs;
    const tab = tabs.holding(guestId).find(({ isLive }) => isLive);
    if (!tab || !this.isParkedAgentPage(guestId) || tabs.attached.get(guestId)?.isIndependent) return;
    // Only a clear false stops here: a link that cannot tell is treated as focused.
    if (tabs.link.isWindowFocused?.(tab.windowId) === false) return;
    // Takes the receipt's own lease id, so the release does not fail on a lease that has changed
    // since. Nobody waits for it; a failure is only logged.
    this.release(guestId, this.#receipts.get(guestId)?.leaseId).catch((error: unknown) =>
      log.warn({ err: error }, 'Could not restore parked guest focus'),
    );
  }

  complete(windowId: number, requestId: string, restored: boolean): void {
    const pending = this.#pending.get(requestId);
    // An answer counts only from the window that was asked; the request stays pending otherwise.
    if (pending?.windowId === windowId) pending.settle(restored);
  }

  endScoped(guestId: number, leaseId?: string): void {
    if (leaseId === undefined || this.#scoped.get(guestId) === leaseId) this.#scoped.delete(guestId);
  }

  /**
   * Drops the loan without a request to the window, unlike `release`.
   */
  forgetGuest(guestId: number): void {
    this.#scoped.delete(guestId);
    this.#receipts.delete(guestId);
  }

  releaseWindow(windowId: number): void {
    // Those who wait for this window get a refusal at once instead of after five seconds. The list
    // is copied because settling deletes from the map.
    for (const { windowId: of, settle } of [...this.#pending.values()]) if (of === windowId) settle(false);
  }

  #worksInBackground({ guest, rendererTabId, owner, lease, opener }: TabRecord, attached: AttachedGuest): boolean {
    if (rendererTabId === null || !owner || !guest) return false;
    // The lease must belong to the session that owns the tab. An agent that works in another
    // session's tab needs the page to be shown.
    const isOwners = lease?.actor.sessionId === owner.sessionId;
    return attached.isIndependent || (opener === 'agent' && isOwners && this.#needs.isAwake(guest.id));
  }

  /** Throws once anything is not any more what it was when the agent began. */
  #currencyOf(tab: TabRecord, { guest }: AttachedGuest, isBackground: boolean): () => void {
    const { tabs } = this.#needs;
    const { documentId, controlGeneration, lease, windowId } = tab;
    // The signal is fixed here as well. Once the tab renews its actions, the old signal is aborted
    // and the check throws, even if the lease is still the same.
    const { signal } = tab.actions;
    return () => {
      signal.throwIfAborted();
      const isSame =
        tabs.own(tab) === tab &&
        tab.guest === guest &&
        !guest.destroyed &&
        tab.lease === lease &&
        tab.documentId === documentId &&
        tab.controlGeneration === controlGeneration;
      if (!isSame) throw new Error('the browser focus target changed');
      if (tabs.link.isWindowVisible?.(windowId) === false)
        throw new Error('browser input window is hidden or unavailable');
      // Popups have no tab in the renderer and background pages are not on view, so neither is
      // asked to be the active surface.
      if (tab.rendererTabId !== null && !isBackground && !tabs.isShown(tab))
        throw new Error('the browser focus target is not the active visible surface');
    };
  }

  async #focusPopup(tab: TabRecord, attached: AttachedGuest, assertCurrent: () => void): Promise<void> {
    const { tabs } = this.#needs;
    const native = tabs.native(tab.handle);
    if (!native) throw new Error('native browser focus is unavailable');
    const isSelected = await within(native.select(), tab.actions.signal);
    assertCurrent();
    // Both are required: the selection must succeed, and the guest must be known to have the
    // focus. Only then is the popup recorded as shown.
    if (!isSelected || !attached.isFocused) throw new Error('native browser focus was not observed');
    tabs.showPopup(tab);
  }

  #focused(attached: AttachedGuest, signal: AbortSignal): Promise<void> {
    // The event may have come before the listener; waiting for another would run into the timeout.
    if (attached.isFocused) return Promise.resolve();
    const focused = Promise.withResolvers<void>();
    const leave = attached.guest.on('focus', () => focused.resolve());
    return within(focused.promise, signal).finally(leave);
  }

  #ask(windowId: number, request: BrowserTabOpRequest): Promise<boolean> {
    const { link } = this.#needs.tabs;
    let sent = request;
    // An unfocused window has no focus to move. Without a receipt the restoration counts as done
    // unsent; with one it is sent, so that the window can settle the loan, but told to leave the
    // focus alone.
    if (request.op === 'restore-focus' && link.isWindowFocused?.(windowId) === false) {
      if (request.receiptId === undefined) return Promise.resolve(true);
      sent = { ...request, preserveFocus: true };
    }
    return new Promise((resolve) => {
      const settle = (restored: boolean) => {
        clearTimeout(timer);
        this.#pending.delete(request.requestId);
        resolve(restored);
      };
      const timer = setTimeout(() => settle(false), FOCUS_MS);
      // Entered before sending, because an answer may come while the request is still being sent.
      this.#pending.set(request.requestId, { windowId, settle });
      if (!link.sendTabOp(windowId, sent)) settle(false);
    });
  }
}

/** Until the time for a focus is over, or control has changed. */
async function within<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  // Only ever rejects, so a result can come from the work alone. The work itself is not stopped
  // when the race is lost.
  const ended = Promise.withResolvers<never>();
  const abort = () => ended.reject(signal.reason as Error);
  const timer = setTimeout(() => ended.reject(new Error('native browser focus timed out')), FOCUS_MS);
  signal.addEventListener('abort', abort, { once: true });
  try {
    return await Promise.race([work, ended.promise]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', abort);
  }
}
