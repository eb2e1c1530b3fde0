/** How long a child has worked. The time that a person takes to answer it does not count. */
export class RunClock {
  readonly #limitMs: number;
  readonly #now: () => number;
  readonly #startedAt: number;
  #pausedMs = 0;
  #pausedAt = 0;
  #pauses = 0;

  constructor(limitMs: number, now: () => number = () => performance.now()) {
    this.#limitMs = limitMs;
    this.#now = now;
    this.#startedAt = now();
  }

  async pauseWhile<T>(work: () => Promise<T>): Promise<T> {
    if (this.#pauses === 0) this.#pausedAt = this.#now();
    this.#pauses += 1;
    try {
      return await work();
    } finally {
      this.#pauses -= 1;
      if (this.#pauses === 0) this.#pausedMs += this.#now() - this.#pausedAt;
    }
  }

  isUp(): boolean {
    return this.#now() - this.#startedAt - this.#pausedMs >= this.#limitMs;
  }
}
