import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';

/** The last thing that went wrong in a pane, until the user has read it or the next message arrived. */
export class PaneWarning {
  readonly #changed = new Emitter<void>();
  #text: string | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): string | undefined => this.#text;
  readonly show = (text: string): void => this.#set(text);
  readonly clear = (): void => this.#set(undefined);

  #set(text: string | undefined): void {
    if (text === this.#text) return;
    this.#text = text;
    this.#changed.fire();
  }
}

export const usePaneWarning = (warning: PaneWarning): string | undefined =>
  useSyncExternalStore(warning.subscribe, warning.getSnapshot);
