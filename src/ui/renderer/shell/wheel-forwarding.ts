// A wheel turned over a floating card scrolls the chat below it, as if the card were not there.

/** The part of a step that was smaller than a pixel, for as long as nobody else scrolls. */
interface Remainder {
  rest: number;
  /**
   * The position this code left behind; a different one at the next step means that something else
   * scrolled, and `rest` is void.
   */
  scrollTop: number;
}
const remainders = new WeakMap<Element, Remainder>();

const CHAT_SCROLLER_SELECTOR = '[data-chat-scroll-viewport]';

export function forwardWheel(event: WheelEvent, lane: HTMLElement): void {
  const { deltaY, ctrlKey, metaKey, altKey, shiftKey } = event;
  // Sideways turns and turns with a modifier key, such as zooming with Ctrl, stay with the
  // browser.
  if (deltaY === 0 || ctrlKey || metaKey || altKey || shiftKey) return;
  // If something between the target and the lane scrolls, or the lane itself overflows, the wheel
  // is theirs.
  if (scrollsItself(event.target as Element, lane) || lane.scrollHeight > lane.clientHeight) return;
  const viewport = lane.closest('[data-approval-scope]')?.querySelector<HTMLElement>(CHAT_SCROLLER_SELECTOR);
  if (viewport) scrollBy(viewport, pixelsOf(event, viewport));
}

function scrollsItself(target: Element, lane: Element): boolean {
  for (let element: Element | null = target; element && element !== lane; element = element.parentElement) {
    if (element.scrollHeight <= element.clientHeight) continue;
    if (/^(?:auto|scroll)$/.test(getComputedStyle(element).overflowY)) return true;
  }
  return false;
}

function pixelsOf({ deltaY, deltaMode }: WheelEvent, viewport: HTMLElement): number {
  switch (deltaMode) {
    case WheelEvent.DOM_DELTA_LINE:
      // A line height like 'normal' parses to NaN, so 16 pixels stand in for it.
      return deltaY * (Number.parseFloat(getComputedStyle(viewport).lineHeight) || 16);
    case WheelEvent.DOM_DELTA_PAGE:
      return deltaY * viewport.clientHeight;
    default:
      return deltaY;
  }
}

function scrollBy(viewport: HTMLElement, delta: number): void {
  const { scrollTop } = viewport;
  const before = remainders.get(viewport);
  // Three turns of 0.4 pixels give 0.4 (no step), then 0.8 (one pixel, rest -0.2), then 0.2 (no
  // step).
  const wanted = delta + (before?.scrollTop === scrollTop ? before.rest : 0);
  // Rounds halves away from zero in both directions: 2.5 gives 3 and -2.5 gives -3.
  const step = Math.sign(wanted) * Math.round(Math.abs(wanted));
  if (step === 0) {
    remainders.set(viewport, { rest: wanted, scrollTop });
    return;
  }
  const end = viewport.scrollHeight - viewport.clientHeight;
  const next = Math.min(end, Math.max(0, scrollTop + step));
  viewport.scrollTop = next;
  // At either end the rest is dropped, so that turning back does not first have to work it off.
  const stopped = (next === 0 && wanted < 0) || (next === end && wanted > 0);
  remainders.set(viewport, { rest: stopped ? 0 : wanted - (next - scrollTop), scrollTop: viewport.scrollTop });
}
