// Frames arrive faster than the screen shows them, so those of one animation frame are applied together. What a person
// waits for is applied at once. A hidden window has no animation frames: there a timer does it.
const AT_ONCE = new Set(['user_message', 'error', 'done']);
const HIDDEN_WINDOW_MS = 100;

export class FrameQueue<Frame extends { type: string }> {
  readonly #apply: (frames: readonly Frame[]) => void;
  #waiting: Frame[] = [];
  #cancel: (() => void) | undefined;

  constructor(apply: (frames: readonly Frame[]) => void) {
    this.#apply = apply;
  }

  readonly push = (frame: Frame): void => {
    this.#waiting.push(frame);
    if (AT_ONCE.has(frame.type)) this.flush();
    else this.#cancel ??= nextPaint(() => this.flush());
  };

  flush(): void {
    this.#cancel?.();
    this.#cancel = undefined;
    const frames = this.#waiting;
    this.#waiting = [];
    if (frames.length > 0) this.#apply(frames);
  }

  drop(): void {
    this.#waiting = [];
    this.flush();
  }
}

/** Whichever comes first: the next animation frame, or the timer. */
function nextPaint(run: () => void): () => void {
  const frame = requestAnimationFrame(run);
  const timer = setTimeout(run, HIDDEN_WINDOW_MS);
  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
  };
}
