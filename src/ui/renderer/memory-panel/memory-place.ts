/*
 * Holds the file name of the selected note and tells subscribers when it is set. The declaration
 * below adds `memoryPlace` to the window's services, so other views can reach it.
 */
import { Emitter } from '../../../shared/event.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    memoryPlace: MemoryPlace;
  }
}

/** Which note the memory view shows. Other views lead there. */
export class MemoryPlace {
  readonly #openView: () => void;
  readonly #changed = new Emitter<void>();
  #filename: string | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): string | undefined => this.#filename;

  constructor(openView: () => void) {
    this.#openView = openView;
  }

  /**
   * Undefined clears the selection.
   */
  select = (filename: string | undefined): void => {
    this.#filename = filename;
    this.#changed.fire();
  };

  /**
   * Selects first, so the view finds the note already chosen when it opens.
   */
  show = (filename: string): void => {
    this.select(filename);
    this.#openView();
  };
}
