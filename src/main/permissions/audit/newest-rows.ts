interface Ranked<T> {
  readonly at: number;
  /** Rows of one instant keep the order in which they came. */
  readonly seq: number;
  readonly row: T;
}

const ranksAhead = (a: Ranked<unknown>, b: Ranked<unknown>): boolean => a.at > b.at || (a.at === b.at && a.seq < b.seq);

/** The newest rows of any number of rows, in the memory of those alone: a heap whose root is the first to go. */
export class NewestRows<T> {
  readonly #capacity: number;
  readonly #heap: Ranked<T>[] = [];
  #offered = 0;

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  offer(row: T, instant: number): void {
    const entry = { at: instant, seq: this.#offered++, row };
    if (this.#heap.length < this.#capacity) {
      this.#heap.push(entry);
      this.#siftUp(this.#heap.length - 1);
    } else if (this.#heap[0] && ranksAhead(entry, this.#heap[0])) {
      this.#heap[0] = entry;
      this.#siftDown(0);
    }
  }

  drain(): T[] {
    return this.#heap.toSorted((a, b) => (ranksAhead(a, b) ? -1 : 1)).map(({ row }) => row);
  }

  #siftUp(at: number): void {
    const parent = (at - 1) >> 1;
    if (at === 0 || !ranksAhead(this.#heap[parent]!, this.#heap[at]!)) return;
    this.#swap(at, parent);
    this.#siftUp(parent);
  }

  #siftDown(at: number): void {
    const last = [at, 2 * at + 1, 2 * at + 2]
      .filter((index) => index < this.#heap.length)
      .reduce((worst, index) => (ranksAhead(this.#heap[worst]!, this.#heap[index]!) ? index : worst));
    if (last === at) return;
    this.#swap(at, last);
    this.#siftDown(last);
  }

  #swap(a: number, b: number): void {
    [this.#heap[a], this.#heap[b]] = [this.#heap[b]!, this.#heap[a]!];
  }
}
