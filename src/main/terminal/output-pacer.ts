// A program can write faster than a window draws. What it then has written too much would be seen for many seconds, also
// after it was stopped. So the window gets the output in larger pieces, no faster than this, and the program waits.
const CHARS_PER_MS = 4096;
const SHORTEST_PAUSE_MS = 4;
const MAX_WAITING_CHARS = 256 * 1024;

interface PacerNeeds {
  readonly send: (text: string) => void;
  readonly pause: () => void;
  readonly resume: () => void;
}

export class OutputPacer {
  readonly #needs: PacerNeeds;
  #waiting = '';
  #isPaused = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(needs: PacerNeeds) {
    this.#needs = needs;
  }

  /** After a rest the text goes out at once: an echo must not wait. */
  push(text: string): void {
    this.#waiting += text;
    if (!this.#timer) this.flush();
    else if (!this.#isPaused && this.#waiting.length > MAX_WAITING_CHARS) {
      this.#isPaused = true;
      this.#needs.pause();
    }
  }

  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const text = this.#waiting;
    this.forget();
    if (text === '') return;
    this.#needs.send(text);
    this.#timer = setTimeout(() => this.flush(), Math.max(SHORTEST_PAUSE_MS, text.length / CHARS_PER_MS));
  }

  /** The window is shown it in another way. */
  forget(): void {
    this.#waiting = '';
    if (!this.#isPaused) return;
    this.#isPaused = false;
    this.#needs.resume();
  }

  end(): void {
    this.flush();
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
