/*
 * Holds the latest status of the start in a store that React can subscribe to. Pushes and one
 * initial request fill it, and dismissing empties it.
 */
import type { BootstrapStatus } from '../../../contract/types/app.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { Emitter } from '../../../shared/event.ts';
import type { QorApi } from '../qor-api.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    bootstrapProgress: BootstrapProgress;
  }
}

type BootstrapApi = Pick<QorApi, 'onBootstrapStatus' | 'getBootstrapStatus' | 'retryBootstrap'>;

// How the packages fare that are installed at the start, until the user has seen it.
export class BootstrapProgress {
  readonly #api: BootstrapApi;
  readonly #changed = new Emitter<void>();
  #status: BootstrapStatus | null = null;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): BootstrapStatus | null => this.#status;

  constructor(api: BootstrapApi) {
    this.#api = api;
    // The answer to the request may arrive after a push and be older than it, so a push makes the
    // answer void.
    let wasPushed = false;
    api.onBootstrapStatus((status) => {
      wasPushed = true;
      this.#change(status);
    });
    api.getBootstrapStatus().then(
      (status) => {
        if (!wasPushed) this.#change(status);
      },
      () => {}, // the next push tells
    );
  }

  /**
   * Clears just this copy of the status; a later push shows the pill again.
   */
  dismiss = (): void => this.#change(null);

  retry = async (): Promise<void> => {
    const before = this.#status;
    try {
      await this.#api.retryBootstrap();
    } catch (error) {
      // Compared by identity: if a push or a dismissal replaced the status during the request, the
      // failure is dropped rather than written over the newer one.
      if (this.#status === before) this.#change({ phase: 'error', message: errorMessageOf(error) });
    }
  };

  #change(status: BootstrapStatus | null): void {
    this.#status = status;
    this.#changed.fire();
  }
}
