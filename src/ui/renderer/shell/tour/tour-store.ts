import type { IpcResult } from '../../../../contract/ipc-result.ts';
import { Emitter } from '../../../../shared/event.ts';
import { FIRST_BOOT_SCENARIO_ID } from '../../../../contract/types/onboarding.ts';

declare module '../window-services.ts' {
  interface WindowServices {
    tour: TourStore;
  }
}

export interface TourApi {
  markComplete(scenarioId: string): Promise<IpcResult>;
  dismiss(scenarioId: string): Promise<IpcResult>;
  onStart(handler: (start: { scenarioId: string }) => void): () => void;
}

export type TourEnd = 'completed' | 'dismissed';

// Which step of the tour is shown, if any. The main process starts it, in every window at once, and keeps how it ended.
export class TourStore {
  readonly #api: TourApi | undefined;
  readonly #changed = new Emitter<void>();
  readonly #ended = new Emitter<TourEnd>();
  #step: number | undefined;

  readonly subscribe = this.#changed.event;
  readonly onEnded = this.#ended.event;

  constructor(api: TourApi | undefined) {
    this.#api = api;
    api?.onStart(({ scenarioId }) => {
      if (scenarioId === FIRST_BOOT_SCENARIO_ID) this.goTo(0);
    });
  }

  readonly getSnapshot = (): number | undefined => this.#step;

  goTo = (step: number): void => {
    this.#step = step;
    this.#changed.fire();
  };

  end = (how: TourEnd): void => {
    if (this.#step === undefined) return;
    this.#step = undefined;
    this.#changed.fire();
    this.#ended.fire(how);
    void this.#save(how);
  };

  // The user is done with the tour in any case; if this was not kept, it may offer itself once more.
  async #save(how: TourEnd): Promise<void> {
    const api = this.#api;
    if (!api) return;
    try {
      const id = FIRST_BOOT_SCENARIO_ID;
      const answer = await (how === 'completed' ? api.markComplete(id) : api.dismiss(id));
      if (!answer.ok) console.warn('[qor] the end of the tour was not saved:', answer.error);
    } catch (error) {
      console.warn('[qor] the end of the tour was not saved:', error);
    }
  }
}
