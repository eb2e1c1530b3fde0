import type { PendingToken } from './diagram-frame.tsx';

/** Tells once that a text and all of its diagrams are drawn. */
export class RenderedReport {
  readonly #pending = new Set<object>();
  /** Set while the text is on screen and has not been told of. */
  #onRendered: (() => void) | undefined;

  /** A diagram that goes away is waited for no longer. */
  readonly expect = (): PendingToken => {
    const diagram = {};
    this.#pending.add(diagram);
    const settle = () => {
      if (this.#pending.delete(diagram)) this.#check();
    };
    return { ready: settle, dispose: settle };
  };

  /** The text itself is on screen. */
  shown(onRendered: () => void): () => void {
    this.#onRendered = onRendered;
    this.#check();
    return () => {
      this.#onRendered = undefined;
    };
  }

  #check(): void {
    if (this.#pending.size > 0) return;
    const tell = this.#onRendered;
    this.#onRendered = undefined;
    tell?.();
  }
}
