import { MAX_LINE_CHARS } from './text-buffer.ts';

export interface BlockOutputFeed {
  /** Hands out what is still held back. */
  flush(): void;
  dispose(): void;
}

interface LiveBlockOutputNeeds {
  readonly blockId: number;
  readonly nonce: string;
  readonly redact: (text: string) => string;
  readonly onOutput: (text: string) => void;
}

// The output of one command while it runs. The end of what came is held back until it is sure not to be the first part of
// the terminal's secret.
export class LiveBlockOutput {
  readonly #needs: LiveBlockOutputNeeds;
  #pending = '';

  constructor(needs: LiveBlockOutputNeeds) {
    this.#needs = needs;
  }

  get blockId(): number {
    return this.#needs.blockId;
  }

  publish(text: string): void {
    const plain = text.replace(/\p{Cc}/gu, (char) => (char > '\x7f' || '\b\t\n\r'.includes(char) ? char : ''));
    for (let start = 0; start < plain.length; start += MAX_LINE_CHARS) {
      this.#emit(plain.slice(start, start + MAX_LINE_CHARS));
    }
  }

  flush(): void {
    const text = this.#pending;
    this.#pending = '';
    if (text) this.#needs.onOutput(this.#needs.redact(text));
  }

  forget(): void {
    this.#pending = '';
  }

  #emit(more: string): void {
    const { nonce, redact, onOutput } = this.#needs;
    const text = this.#pending + more;
    let cut = Math.max(text.lastIndexOf('\n') + 1, text.length - (nonce.length - 1));
    const split = text.lastIndexOf(nonce, cut - 1);
    if (split >= 0 && split < cut && split + nonce.length > cut) cut = split;
    this.#pending = text.slice(cut);
    if (cut > 0) onOutput(redact(text.slice(0, cut)));
  }
}
