// Which processes of extensions and servers run in the sandbox. A process that ends late must not take the mark of its
// successor along, so each mark is taken back by who set it.

type Key = readonly string[];

export class StartedProcesses {
  readonly #marks = new Map<string, Set<symbol>>();

  /** Answers how the mark is taken back. */
  mark(...key: Key): () => void {
    const name = JSON.stringify(key);
    const mark = Symbol(name);
    const marks = this.#marks.get(name) ?? new Set();
    this.#marks.set(name, marks.add(mark));
    return () => {
      marks.delete(mark);
      if (marks.size === 0 && this.#marks.get(name) === marks) this.#marks.delete(name);
    };
  }

  has(...key: Key): boolean {
    return this.#marks.has(JSON.stringify(key));
  }

  clear(): void {
    this.#marks.clear();
  }
}
