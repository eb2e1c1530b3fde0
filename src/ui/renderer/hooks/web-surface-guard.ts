import { Emitter } from '../../../shared/event.ts';

// Web pages lie in the window as surfaces of their own and would take the pointer from the page around them. Here that
// page says when they must not: during a drag, and wherever one of its own elements lies above them.
class WebSurfaceGuard {
  readonly #changed = new Emitter<void>();
  readonly #regions = new Map<Element, number>();
  readonly #gestures = new Set<object>();

  readonly onChanged = this.#changed.event;

  get gestureActive(): boolean {
    return this.#gestures.size > 0;
  }

  get overlayRegions(): Element[] {
    return [...this.#regions.keys()];
  }

  /** Something that lies above the surfaces has moved by itself. */
  remeasure(): void {
    this.#changed.fire();
  }

  beginPointerGesture(): () => void {
    const gesture = {};
    this.#gestures.add(gesture);
    this.#changed.fire();
    return once(() => {
      if (this.#gestures.delete(gesture)) this.#changed.fire();
    });
  }

  /** No button is held any more, whatever was told of a drag: what was dragged may have left the document. */
  endPointerGestures(): void {
    if (this.#gestures.size === 0) return;
    this.#gestures.clear();
    this.#changed.fire();
  }

  registerOverlayRegion(element: Element): () => void {
    this.#regions.set(element, (this.#regions.get(element) ?? 0) + 1);
    this.#changed.fire();
    return once(() => {
      const left = this.#regions.get(element)! - 1;
      if (left > 0) this.#regions.set(element, left);
      else this.#regions.delete(element);
      this.#changed.fire();
    });
  }
}

function once(work: () => void): () => void {
  let done = false;
  return () => {
    if (!done) work();
    done = true;
  };
}

export const webSurfaceGuard = new WebSurfaceGuard();

// For the `ref` of anything that floats: React calls the returned release when the element goes.
export const aboveWebSurfaces = (element: Element | null) =>
  element ? webSurfaceGuard.registerOverlayRegion(element) : undefined;
