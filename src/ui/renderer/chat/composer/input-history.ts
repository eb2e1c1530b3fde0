import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';

const MAX_INPUTS = 100;

/** What the user wrote in this conversation, the newest last, each text once in a row. */
export function earlierInputs(entries: TranscriptEntries): string[] {
  const texts = entries.flatMap((entry) =>
    entry.kind === 'user' && entry.injectHint !== 'sub-agent' && entry.text.trim() !== '' ? entry.text : [],
  );
  return texts.filter((text, at) => text !== texts[at + 1]).slice(-MAX_INPUTS);
}

/** Walks through earlier inputs with the arrow keys. Whoever edits one of them is writing again. */
export class InputHistory {
  #cursor: number | undefined;
  /** What was in the field when the walk began. */
  #draft = '';

  /** The text to show, or nothing when the key is not for the history. */
  older(inputs: readonly string[], text: string, caret: number): string | undefined {
    const isBrowsing = this.#isBrowsing(inputs, text);
    if (text.slice(0, caret).includes('\n') || (!isBrowsing && text !== '')) return undefined;
    const next = isBrowsing ? this.#cursor! - 1 : inputs.length - 1;
    if (inputs[next] === undefined) return undefined;
    if (!isBrowsing) this.#draft = text;
    this.#cursor = next;
    return inputs[next];
  }

  newer(inputs: readonly string[], text: string, caret: number): string | undefined {
    if (!this.#isBrowsing(inputs, text) || text.slice(caret).includes('\n')) return undefined;
    const next = this.#cursor! + 1;
    this.#cursor = next < inputs.length ? next : undefined;
    return inputs[next] ?? this.#draft;
  }

  #isBrowsing(inputs: readonly string[], text: string): boolean {
    return this.#cursor !== undefined && inputs[this.#cursor] === text;
  }
}
