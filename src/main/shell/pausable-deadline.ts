/** Time that a person needs to answer a question of the command is not the command's. */
export class PausableDeadline {
  #remainingMs: number;
  #onExpiry: (() => void) | undefined;
  #armedAt = 0;
  #pauses = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(durationMs: number) {
    this.#remainingMs = durationMs;
  }

  start(onExpiry: () => void): void {
    this.#onExpiry = onExpiry;
    if (this.#pauses === 0) this.#arm();
  }

  /** Answers how the clock goes on. */
  readonly pause = (): (() => void) => {
    if (this.#pauses === 0 && this.#onExpiry) {
      clearTimeout(this.#timer);
      this.#remainingMs = Math.max(0, this.#remainingMs - (performance.now() - this.#armedAt));
    }
    this.#pauses += 1;
    let isPaused = true;
    return () => {
      if (!isPaused) return;
      isPaused = false;
      this.#pauses -= 1;
      if (this.#pauses === 0 && this.#onExpiry) this.#arm();
    };
  };

  dispose(): void {
    clearTimeout(this.#timer);
    this.#onExpiry = undefined;
  }

  #arm(): void {
    this.#armedAt = performance.now();
    this.#timer = setTimeout(() => this.#onExpiry?.(), this.#remainingMs);
  }
}
