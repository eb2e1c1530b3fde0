/** Several places could draw an item; each claims those it will draw, and the first whose claim fits an item has it. */
export class ClaimRegistry<Item> {
  readonly #claims = new Map<string, (item: Item) => boolean>();
  readonly #listeners = new Set<() => void>();
  #version = 0;

  /** A second claim under a key replaces the first in its place. */
  claim(key: string, predicate: (item: Item) => boolean): () => void {
    this.#claims.set(key, predicate);
    this.#changed();
    return () => {
      if (!this.isClaimCurrent(key, predicate)) return;
      this.#claims.delete(key);
      this.#changed();
    };
  }

  isClaimCurrent(key: string, predicate: (item: Item) => boolean): boolean {
    return this.#claims.get(key) === predicate;
  }

  ownerOf(item: Item): string | null {
    for (const [key, accepts] of this.#claims) {
      if (accepts(item)) return key;
    }
    return null;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly readVersion = (): number => this.#version;

  #changed(): void {
    this.#version += 1;
    for (const listener of [...this.#listeners]) listener();
  }
}
