/**
 * Work that brings something in line with the settings. It runs once at a time, or a slow older run would have the last
 * word; a call during a run causes one more, which all callers of that time share.
 */
export class LatestRun {
  readonly #work: () => Promise<unknown>;
  #running: Promise<void> | undefined;
  #next: Promise<void> | undefined;

  constructor(work: () => Promise<unknown>) {
    this.#work = work;
  }

  get current(): Promise<void> | undefined {
    return this.#running;
  }

  request(): Promise<void> {
    if (!this.#running && !this.#next) return this.#start();
    const begin = () => {
      this.#next = undefined;
      return this.#start();
    };
    return (this.#next ??= this.#running!.then(begin, begin));
  }

  #start(): Promise<void> {
    const run = this.#finish(this.#work());
    this.#running = run;
    return run;
  }

  async #finish(work: Promise<unknown>): Promise<void> {
    try {
      await work;
    } finally {
      this.#running = undefined; // the next one begins after this
    }
  }
}
