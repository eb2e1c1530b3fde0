import { useEffect, useSyncExternalStore } from 'react';

// A library that a view can do without at first. It is fetched once for the page, when something that needs it is shown;
// a failed fetch is forgotten, so that the next view that needs it tries again.
export class LazyPart<T> {
  readonly #load: () => Promise<T>;
  readonly #listeners = new Set<() => void>();
  #loading: Promise<void> | undefined;
  #value: T | undefined;

  constructor(load: () => Promise<T>) {
    this.#load = load;
  }

  readonly current = (): T | undefined => this.#value;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  request(): Promise<void> {
    this.#loading ??= this.#load().then(
      (value) => {
        this.#value = value;
        for (const listener of [...this.#listeners]) listener();
      },
      () => {
        this.#loading = undefined;
      },
    );
    return this.#loading;
  }
}

const never = new LazyPart<never>(() => new Promise(() => {}));

export function useLazyPart<T>(part: LazyPart<T> | undefined): T | undefined {
  const source: LazyPart<T> = part ?? never;
  useEffect(() => {
    if (source !== never) void source.request();
  }, [source]);
  return useSyncExternalStore(source.subscribe, source.current);
}
