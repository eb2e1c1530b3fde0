// An event is a function: hand it a listener, get back the release. Only the emitter's owner can fire it.
export type Event<T> = (listener: (value: T) => void) => () => void;

export class Emitter<T> {
  readonly #listeners = new Set<(value: T) => void>();

  readonly event: Event<T> = (listener) => {
    const entry = (value: T) => listener(value); // one function may subscribe twice
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  };

  fire(value: T): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(value);
      } catch (error) {
        queueMicrotask(() => {
          throw error; // the others still hear it
        });
      }
    }
  }
}
