/*
 * Holds whether the search is open, in a form that useSyncExternalStore can read.
 */
import { Emitter } from '../../../shared/event.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    unifiedSearch: SearchWindow;
  }
}

/** Whether the search lies over the window. */
export class SearchWindow {
  readonly #changed = new Emitter<void>();
  #isOpen = false;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): boolean => this.#isOpen;

  open = (): void => this.set(true);
  set = (isOpen: boolean): void => {
    if (isOpen === this.#isOpen) return;
    // Changed before the event fires, so listeners read the new value.
    this.#isOpen = isOpen;
    this.#changed.fire();
  };
}
