// The browser opens no small windows beside those of the application. A page that another one opened lies over the window
// instead, in a frame that names it and that the user can move and close.
import type { FloatingFrame } from '../link-messages.ts';
import { element } from './overlay.ts';

const BAR_HEIGHT = '2.25rem';
const HOLDER = `
  inset: 0; margin: auto; width: min(32rem, 100% - 2rem); height: min(42rem, 100% - 5rem); overflow: hidden;
  filter: none; pointer-events: auto; app-region: no-drag;
  color: hsl(var(--popover-foreground, 0 0% 10%)); background: hsl(var(--popover, 0 0% 100%));
  border: 1px solid hsl(var(--border, 0 0% 80%)); border-radius: var(--shape-radius-lg, 8px);
  box-shadow: var(--shadow-md-offsets, 0 4px 16px) hsl(var(--overlay, 0 0% 0%) / var(--shadow-alpha, 0.2));
`;
const BAR = `
  display: flex; align-items: center; gap: 0.5rem; height: ${BAR_HEIGHT}; padding-inline: 0.75rem 0.25rem; cursor: grab;
  font: var(--type-size-14, 13px) var(--qor-font-family, system-ui, sans-serif); user-select: none; touch-action: none;
`;
const CLOSE =
  'width: 1.75rem; height: 1.75rem; border: 0; background: none; color: inherit; font-size: 1.1rem; cursor: pointer';
const TITLE = 'flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap';

/**
 * From a holder to the text of its bar. An entry also tells that the holder already has its bar,
 * and being weak it does not keep a removed holder alive.
 */
const titles = new WeakMap<HTMLElement, HTMLElement>();
/** The front one stands last. */
const floating = new Set<HTMLElement>();

export function floatView(
  holder: HTMLElement,
  page: HTMLElement,
  { title, closeLabel }: FloatingFrame,
  dismiss: () => void,
): void {
  // A further call changes the title and brings the holder to the front. The label and the dismiss
  // function of the first call stay in use.
  const shown = titles.get(holder);
  if (shown) {
    shown.textContent = title;
    return raise(holder);
  }
  const text = element('span', {}, title);
  const close = element('button', { type: 'button', ariaLabel: closeLabel, title: closeLabel }, '×');
  const bar = element('div', {}, text, close);
  text.style.cssText = TITLE;
  close.style.cssText = CLOSE;
  bar.style.cssText = BAR;
  close.addEventListener('click', dismiss);
  moveWith(bar, holder);
  // This replaces the whole inline style, including what placed or hid the view before. Inertness
  // is no style and is lifted separately below.
  holder.style.cssText = `position: fixed; ${HOLDER}`;
  holder.inert = false;
  Object.assign(page.style, { left: '0', top: BAR_HEIGHT, width: '100%', height: `calc(100% - ${BAR_HEIGHT})` });
  holder.prepend(bar);
  titles.set(holder, text);
  bar.addEventListener('pointerdown', () => raise(holder));
  raise(holder);
}

/** Under the menus of the window, however often one goes before the other. */
function raise(holder: HTMLElement): void {
  // Holders are taken out of the document elsewhere, so those that are gone are dropped here,
  // before the numbers are given.
  for (const other of floating) if (!other.isConnected) floating.delete(other);
  floating.delete(holder);
  floating.add(holder);
  // The numbers start at 26, just above the 25 of ordinary views, and stop at 29 however many
  // float.
  for (const [at, other] of [...floating].entries()) other.style.zIndex = String(26 + Math.min(at, 3));
}

function moveWith(bar: HTMLElement, holder: HTMLElement): void {
  // How far the holder has been moved from its centred place, kept from one drag to the next.
  let [left, top] = [0, 0];
  bar.addEventListener('pointerdown', (press) => {
    // Capturing the pointer would take the click away from the close button.
    if (press.target instanceof HTMLButtonElement) return;
    bar.setPointerCapture(press.pointerId);
    // Pressed at 300 with left at 50, from.x is 250; the pointer at 320 then gives 70, so the
    // holder follows without a jump.
    const from = { x: press.clientX - left, y: press.clientY - top };
    const before = holder.getBoundingClientRect();
    const [homeX, homeY] = [before.x - left, before.y - top];
    // Sixty pixels stay visible at either side. For a holder 512 wide with its home at 200, in a
    // window of 1000, left runs from -652, where its right edge is at 60, to 740, where its left
    // edge is at 940.
    const move = ({ clientX, clientY }: PointerEvent) => {
      // Its bar stays within reach.
      left = Math.min(Math.max(clientX - from.x, 60 - homeX - before.width), innerWidth - homeX - 60);
      // The bar cannot go above the window, and at least 40 pixels remain above its lower edge.
      top = Math.min(Math.max(clientY - from.y, -homeY), innerHeight - homeY - 40);
      holder.style.translate = `${left}px ${top}px`;
    };
    bar.addEventListener('pointermove', move);
    // Capture is lost on release and on cancellation alike, so either one ends the drag.
    bar.addEventListener('lostpointercapture', () => bar.removeEventListener('pointermove', move), { once: true });
  });
}
