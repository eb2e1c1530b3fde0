/*
 * Turns pointer drags and key presses on a handle into sizes within limits. A drag begins in
 * `onPointerDown`, listens on `window` until the pointer is released or cancelled, reports values
 * on the way and commits the last one; a key commits directly. The caller hands in new input
 * through `follow`, and has to call `endDrag` when the view goes, or the listeners and the pointer
 * guard would stay.
 */
import { webSurfaceGuard } from './web-surface-guard.ts';

export interface ResizeInput {
  /** The present value, in the caller's units. */
  width: number;
  /** The side of the resized panel on which the handle sits. */
  edge: 'start' | 'end';
  axis?: 'x' | 'y';
  /**
   * Converts pointer distance into the caller's units and is also the rounding step: with 10,
   * values are multiples of 10 except at a limit.
   */
  unitsPerPixel?: number;
  onWidthChange?: (value: number) => void;
  onWidthCommit: (value: number) => void;
  min: number;
  max: number | (() => number);
  keyStep?: number;
  /** Follows the drag at once, without waiting for a render. */
  applyElementRef?: { readonly current: HTMLElement | null };
}

export interface DragStart {
  readonly clientX: number;
  readonly clientY: number;
  readonly pointerId: number;
  readonly currentTarget: Pick<Element, 'setPointerCapture'>;
  preventDefault(): void;
}

// Resizing by pointer and keyboard. It reads its input anew at every step, so limits may change during a drag.
export class ResizeController {
  #input: ResizeInput;
  #endDrag: (() => void) | undefined;

  constructor(input: ResizeInput) {
    this.#input = input;
  }

  follow(input: ResizeInput): void {
    this.#input = input;
  }

  resolveMax = (): number => {
    const { max } = this.#input;
    return typeof max === 'function' ? max() : max;
  };

  #clamp(value: number): number {
    const { unitsPerPixel = 1, min } = this.#input;
    const whole = Math.round(value / unitsPerPixel) * unitsPerPixel;
    // The maximum is applied last and so wins if the limits cross: min 500 and max 450 give 450.
    return Math.min(this.resolveMax(), Math.max(min, whole));
  }

  onPointerDown = (event: DragStart): void => {
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    // Ends an earlier drag first, so that its listeners and guard are released before the new
    // start value is read.
    this.endDrag();

    const { axis = 'x', edge, width: startValue, unitsPerPixel = 1 } = this.#input;
    const coordinate = (at: { clientX: number; clientY: number }) => (axis === 'x' ? at.clientX : at.clientY);
    const start = coordinate(event);
    // A handle at the start edge enlarges the panel when it moves back, so the distance changes
    // its sign.
    const direction = edge === 'end' ? 1 : -1;
    const endGesture = webSurfaceGuard.beginPointerGesture();
    let latest = startValue;
    let frame: number | undefined;

    const applyNow = () => {
      frame = undefined;
      const element = this.#input.applyElementRef?.current;
      if (element) element.style[axis === 'x' ? 'width' : 'height'] = `${latest}px`;
    };
    const move = (at: PointerEvent) => {
      // Measured from the start of the drag, not from the last move, so rounding errors do not add
      // up.
      latest = this.#clamp(startValue + direction * (coordinate(at) - start) * unitsPerPixel);
      this.#input.onWidthChange?.(latest);
      // At most one frame is waiting; it draws the newest value, however many moves came before
      // it.
      if (this.#input.applyElementRef?.current) frame ??= requestAnimationFrame(applyNow);
    };
    const end = () => {
      window.removeEventListener('pointermove', move);
      window.removeEventListener('pointerup', end);
      window.removeEventListener('pointercancel', end);
      // A frame still waiting must not write to the element after the commit.
      if (frame !== undefined) cancelAnimationFrame(frame);
      // Cleared before the commit, so a commit handler that calls `endDrag` does not commit again.
      this.#endDrag = undefined;
      endGesture();
      // Also runs after a cancelled drag or one without movement, which commits the start value.
      this.#input.onWidthCommit(latest);
    };
    window.addEventListener('pointermove', move);
    window.addEventListener('pointerup', end);
    window.addEventListener('pointercancel', end);
    this.#endDrag = end;
  };

  endDrag(): void {
    this.#endDrag?.();
  }

  onKeyDown = (event: { readonly key: string; preventDefault(): void }): void => {
    const value = this.#valueOfKey(event.key);
    if (value === undefined) return;
    event.preventDefault();
    this.#input.onWidthCommit(value);
  };

  #valueOfKey(key: string): number | undefined {
    const { axis = 'x', edge, width, min, keyStep = 16 } = this.#input;
    const [back, forth] = axis === 'x' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    const [shrinking, growing] = edge === 'end' ? [back, forth] : [forth, back];
    switch (key) {
      case growing:
        return this.#clamp(width + keyStep);
      case shrinking:
        return this.#clamp(width - keyStep);
      case 'Home':
        // Not clamped, so `Home` gives the minimum even where it lies above the maximum.
        return min;
      case 'End':
        return this.resolveMax();
      default:
        return undefined;
    }
  }

  /**
   * The value is clamped when the event arrives, under the limits of that moment.
   */
  makeResetHandler =
    (resetValue: number) =>
    (event: { preventDefault(): void }): void => {
      event.preventDefault();
      this.#input.onWidthCommit(this.#clamp(resetValue));
    };
}
