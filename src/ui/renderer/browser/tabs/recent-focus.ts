import type { GuestWebView } from './browser-tab-registry.ts';
import { isFocusable } from './element-visibility.ts';

const REMEMBERED = 8;

// What had the keyboard focus in this document, so that it gets it back when a page that had it leaves the screen.
export class RecentFocus {
  #recent: HTMLElement[] = [];
  #focusRevision = 0;

  attach = (): (() => void) => {
    document.addEventListener('focusin', this.#onFocusIn, true);
    return () => document.removeEventListener('focusin', this.#onFocusIn, true);
  };

  /** Nothing happens when the user is somewhere else by now. */
  restore = (left: GuestWebView | undefined): void => {
    const active = document.activeElement;
    if (active && active !== document.body && active !== left) return;
    if (!this.#focusRecent() && active instanceof HTMLElement) active.blur();
  };

  #focusRecent(): boolean {
    const before = { revision: this.#focusRevision, active: document.activeElement };
    const hasMoved = () => this.#focusRevision !== before.revision || document.activeElement !== before.active;
    for (const element of this.#recent.toReversed()) {
      if (!isFocusable(element)) continue;
      element.focus({ preventScroll: true });
      if (hasMoved()) return true;
    }
    return false;
  }

  readonly #onFocusIn = ({ target }: FocusEvent): void => {
    if (!(target instanceof HTMLElement)) return;
    this.#focusRevision += 1;
    if (target.closest('qor-guest, [data-qor-view], [data-surface-host="native"]')) return; // pages of the web
    this.#recent = [...this.#recent.filter((element) => element !== target), target].slice(-REMEMBERED);
  };
}
