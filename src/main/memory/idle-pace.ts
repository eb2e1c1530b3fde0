/** Work that a model does while nobody waits costs the user money: not again soon, and not at once after a failure. */
export class IdlePace {
  readonly #intervalMs: number;
  readonly #backoffMs: number;
  #succeededAt = -Infinity;
  #failedAt = -Infinity;

  constructor(intervalMs: number, backoffMs: number) {
    this.#intervalMs = intervalMs;
    this.#backoffMs = backoffMs;
  }

  isDue(): boolean {
    const now = Date.now();
    return now - this.#succeededAt >= this.#intervalMs && now - this.#failedAt >= this.#backoffMs;
  }

  async note<T>(work: Promise<T>): Promise<T> {
    try {
      const result = await work;
      this.#succeededAt = Date.now();
      return result;
    } catch (error) {
      this.#failedAt = Date.now();
      throw error;
    }
  }
}
