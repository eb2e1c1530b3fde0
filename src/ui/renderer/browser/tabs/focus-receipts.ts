/*
 * Lends the keyboard focus to the page of an agent and brings it back afterwards. `capture` writes
 * a receipt of who had the focus, the `focusin` listener marks on it whether the user has gone
 * elsewhere since, and `restoreReceipt` uses it up. The same listener keeps a short list of places
 * that had the focus, which `restore` falls back on when the earlier holder can't take it.
 * `attach` has to run first, since without the listener neither the marks nor the list are kept.
 */
import { isPositiveSafeInteger } from '../../../../shared/safe-integer.ts';
import type { GuestWebView } from './browser-tab-registry.ts';
import { isFocusable } from './element-visibility.ts';

interface FocusReceipt {
  readonly guest: GuestWebView;
  readonly previous: HTMLElement;
  /** Of a page that had the focus: another one may live in its element by now. */
  readonly previousGuestId?: number;
  /** The user has put the focus elsewhere meanwhile. */
  moved: boolean;
  /**
   * Set once the focus has arrived in the guest. From then on even a return to `previous` counts
   * as a move by the user.
   */
  borrowed: boolean;
}

/**
 * Bounds the list, which holds strong references to elements, including some that may have left
 * the document.
 */
const REMEMBERED = 8;

export const isGuestWebView = (element: Element | null): element is GuestWebView => element?.localName === 'qor-guest';

// An agent that types needs the keyboard focus in its page. The receipt remembers who had it, so that the user goes on
// where he was, unless he has chosen another place since.
export class FocusReceipts {
  readonly #receipts = new Map<string, FocusReceipt>();
  /**
   * Oldest first and without duplicates; readers go through it from the end.
   */
  #recent: HTMLElement[] = [];
  /**
   * Goes up with every `focusin` on an HTML element, so a focus that moved and came back is still
   * noticed.
   */
  #focusRevision = 0;

  attach = (): (() => void) => {
    document.addEventListener('focusin', this.#onFocusIn, true);
    return () => document.removeEventListener('focusin', this.#onFocusIn, true);
  };

  visible = (element: Element): boolean => isFocusable(element);

  /**
   * Returns false, and keeps nothing, when there is no place to which the focus could be returned.
   */
  capture = (receiptId: string, guest: GuestWebView): boolean => {
    const previous = document.activeElement;
    // One loan at a time: a second receipt would name the first agent's page as the place to
    // return to.
    if (this.#receipts.size > 0 || !guest.isConnected) return false;
    if (!(previous instanceof HTMLElement) || previous === guest || !this.visible(previous)) return false;
    const receipt = { guest, previous, moved: false, borrowed: false };
    if (!isGuestWebView(previous)) {
      this.#receipts.set(receiptId, receipt);
      return true;
    }
    const previousGuestId = previous.state.contentsId;
    // Without a valid id it could not be told later whether the same page still lives in that
    // element.
    if (!isPositiveSafeInteger(previousGuestId)) return false;
    this.#receipts.set(receiptId, { ...receipt, previousGuestId });
    return true;
  };

  restoreReceipt = (receiptId: string, guest: GuestWebView | undefined, preserve = false): boolean => {
    const receipt = this.#receipts.get(receiptId);
    if (!receipt) return false;
    const isGone = !receipt.guest.isConnected;
    // A caller without a guest is accepted only when the receipt's guest has left the document. A
    // different guest never redeems the receipt, which is dropped only if its own guest is gone.
    if (guest !== receipt.guest && (guest || !isGone)) {
      if (isGone) this.#receipts.delete(receiptId);
      return false;
    }
    // From here on the receipt is spent, whatever the outcome, and `capture` is free for the next
    // one.
    this.#receipts.delete(receiptId);
    const { previous, previousGuestId, moved } = receipt;
    const active = document.activeElement;
    if (moved || preserve || active === previous) return true;
    // The focus is in some third element, so there is nothing to give back.
    if (active && active !== receipt.guest && active !== document.body) return true;
    if (!this.visible(previous)) return this.#restoreInstead(receipt);
    if (isGuestWebView(previous) && previous.state.contentsId !== previousGuestId) return false;
    previous.focus();
    return document.activeElement === previous || this.#restoreInstead(receipt);
  };

  /** Gives the focus to what had it last; with a guest, only when nothing has it. */
  restore = (guest?: GuestWebView): void => {
    const active = document.activeElement;
    if (!guest) {
      if (active && active !== document.body && !isGuestWebView(active)) return;
      if (!this.#focusRecent() && active instanceof HTMLElement) active.blur();
      return;
    }
    // A window in the background must not pull the focus to itself.
    if (!document.hasFocus()) return;
    if (!active || active === document.body) this.#focusRecent({ preventScroll: true });
    if (!document.hasFocus()) return;
    const focused = document.activeElement;
    if (focused !== guest && isGuestWebView(focused)) return; // it has the keyboard already
    // When an iframe has the focus, its inner window is focused, because focusing the outer one
    // could take the keyboard from it.
    const frame = focused instanceof HTMLIFrameElement ? focused.contentWindow : null;
    (frame ?? window).focus();
  };

  #focusRecent(options?: FocusOptions): boolean {
    // `focus()` reports no failure, so success is read from a new revision or another active
    // element; otherwise the next older place is tried.
    const before = { revision: this.#focusRevision, active: document.activeElement };
    const hasMoved = () => this.#focusRevision !== before.revision || document.activeElement !== before.active;
    for (const element of this.#recent.toReversed()) {
      if (!this.visible(element)) continue;
      element.focus(options);
      if (hasMoved()) return true;
    }
    return false;
  }

  /**
   * Reached when `previous` can't take the focus. For an ordinary element any recent place will
   * do, as long as the guest loses the focus; a guest has no substitute.
   */
  #restoreInstead({ previous, guest }: FocusReceipt): boolean {
    if (isGuestWebView(previous)) return false;
    this.restore();
    return document.activeElement !== guest;
  }

  readonly #onFocusIn = ({ target }: FocusEvent): void => {
    if (!(target instanceof HTMLElement)) return;
    this.#focusRevision += 1;
    for (const receipt of this.#receipts.values()) {
      // Before the loan, focus on the guest or on `previous` is expected, and any other target
      // means that the user moved. After it, every target but the guest does.
      if (target === receipt.guest && !receipt.borrowed) receipt.borrowed = true;
      else if (target !== receipt.guest && (receipt.borrowed || target !== receipt.previous)) receipt.moved = true;
    }
    if (isGuestWebView(target) || target.closest('[data-surface-host="native"]')) return;
    // Taking the target out before appending it moves a known place to the end; a ninth different
    // place pushes out the oldest.
    this.#recent = [...this.#recent.filter((element) => element !== target), target].slice(-REMEMBERED);
  };
}
