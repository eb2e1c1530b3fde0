// Tasks of one key run one after the other, in the order in which they came; other keys do not wait for them.
export class KeyedQueue<K = string> {
  readonly #tails = new Map<K, Promise<void>>();

  run<T>(key: K, task: () => T | Promise<T>): Promise<T> {
    const turn = (this.#tails.get(key) ?? Promise.resolve()).then(task);
    const tail: Promise<void> = turn.then(
      () => this.#forget(key, tail),
      () => this.#forget(key, tail), // a failure belongs to its caller, not to the next in line
    );
    this.#tails.set(key, tail);
    return turn;
  }

  #forget(key: K, tail: Promise<void>): void {
    if (this.#tails.get(key) === tail) this.#tails.delete(key);
  }
}
