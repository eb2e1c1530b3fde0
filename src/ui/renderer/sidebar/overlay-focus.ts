/*
 * Holds the keyboard focus in a sidebar by listening to the whole document. Tab goes round the
 * elements that canTakeFocus accepts; Escape, or a press elsewhere in the app shell, calls close.
 * That call removes no listener: the hold ends when the function that holdFocus returned is
 * called.
 */
import { openDialogSelector } from '../kit/test-ids.ts';

// A sidebar that lies over the panes keeps the focus until it is closed.

const focusable = 'button, a[href], input, select, textarea, [tabindex], [contenteditable="true"]';
const textField = 'input, textarea, [contenteditable="true"]';
const floating = `${openDialogSelector}, [role="dialog"], [role="menu"]`;

function canTakeFocus(element: HTMLElement): boolean {
  if (element.tabIndex < 0 || element.matches(':disabled, input[type="hidden"]')) return false;
  // closest looks at the ancestors too, so an element in a hidden box is left out.
  if (element.closest('[hidden], [inert], [aria-hidden="true"]')) return false;
  const { display, visibility } = getComputedStyle(element);
  // Where checkVisibility does not exist, the element counts as visible.
  return display !== 'none' && visibility !== 'hidden' && (element.checkVisibility?.() ?? true);
}

/** Takes the focus and holds it; answers how to let go. */
export function holdFocus(sidebar: HTMLElement, close: () => void): () => void {
  const lifetime = new AbortController();
  const { signal } = lifetime;
  sidebar.focus({ preventScroll: true });

  const pressTab = (event: KeyboardEvent) => {
    event.preventDefault();
    const elements = [...sidebar.querySelectorAll<HTMLElement>(focusable)].filter(canTakeFocus);
    // This is -1 while the sidebar itself has the focus: Tab then goes to element 0, Shift+Tab to
    // the last. With no elements next is undefined, and the sidebar takes the focus.
    const index = elements.indexOf(document.activeElement as HTMLElement);
    const next = event.shiftKey
      ? index <= 0
        ? elements.at(-1)
        : elements[index - 1]
      : elements[(index + 1) % elements.length];
    (next ?? sidebar).focus();
  };
  const pressKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented) return;
    const active = document.activeElement;
    // A dialog or menu outside the sidebar keeps its own keys.
    if (active && !sidebar.contains(active) && active.closest(floating)) return;
    if (event.key === 'Tab') pressTab(event);
    else if (event.key === 'Escape' && !(sidebar.contains(active) && active?.matches(textField))) {
      event.preventDefault();
      close();
    }
  };
  const press = ({ target }: PointerEvent) => {
    const outside = target instanceof Element && !sidebar.contains(target);
    if (outside && target.closest('[data-testid="app-shell"]')) close();
  };
  document.addEventListener('keydown', pressKey, { signal });
  document.addEventListener('pointerdown', press, { signal });

  return () => {
    lifetime.abort();
    const active = document.activeElement;
    // Focus that already went elsewhere is not pulled back.
    const focusIsFree = !active || active === document.body || sidebar.contains(active);
    const toggles = document.querySelectorAll<HTMLElement>(
      '[data-testid="app-shell"] :is([data-testid="sidebar-collapse-toggle"], [data-testid="sidebar-show"])',
    );
    // Its own toggle goes with it.
    if (focusIsFree) [...toggles].findLast((toggle) => !sidebar.contains(toggle))?.focus();
  };
}
