import { useSyncExternalStore } from 'react';
import type { AppUpdateState } from '../../../contract/types/app.ts';
import { Emitter } from '../../../shared/event.ts';
import type { QorApi } from '../qor-api.ts';
import { useWindowService } from '../shell/window-services.ts';

type UpdateApi = Pick<
  QorApi,
  'onAppUpdateState' | 'getAppUpdateState' | 'downloadAppUpdate' | 'installAppUpdate' | 'skipAppUpdate'
>;

export interface AppUpdateSnapshot {
  state: AppUpdateState;
  /** The user has asked for something, and nothing has come of it yet. */
  inFlight: boolean;
}

declare module '../shell/window-services.ts' {
  interface WindowServices {
    appUpdate: AppUpdate;
  }
}

/** After this long an accepted install that changes nothing has been given up, most likely by the user. */
const INSTALL_GUARD_MS = 10_000;

// Where the next version of the application stands, and what the user wants done with it.
export class AppUpdate {
  readonly #api: UpdateApi;
  readonly #onManualInstall: (() => void) | undefined;
  readonly #changed = new Emitter<void>();
  #snapshot: AppUpdateSnapshot = { state: { kind: 'idle' }, inFlight: false };
  #guard: ReturnType<typeof setTimeout> | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): AppUpdateSnapshot => this.#snapshot;

  constructor(api: UpdateApi, onManualInstall?: () => void) {
    this.#api = api;
    this.#onManualInstall = onManualInstall;
    let wasPushed = false;
    api.onAppUpdateState((state) => {
      wasPushed = true;
      clearTimeout(this.#guard);
      this.#change({ state, inFlight: false });
    });
    api.getAppUpdateState().then(
      (state) => {
        if (!wasPushed) this.#change({ state });
      },
      () => {}, // the next push tells
    );
  }

  download = (): Promise<void> => this.#act(this.#api.downloadAppUpdate);

  install = (): Promise<void> =>
    this.#act(async () => {
      const answer = await this.#api.installAppUpdate();
      if (answer.ok) this.#guard = setTimeout(this.#release, INSTALL_GUARD_MS);
      else if (answer.reason === 'manual-install-required') this.#onManualInstall?.();
      return answer;
    });

  skip = async (): Promise<void> => {
    const { kind } = this.#snapshot.state;
    if (kind === 'available' || kind === 'downloaded') await this.#act(this.#api.skipAppUpdate);
  };

  /** An accepted request stays in flight until the next push. */
  async #act(request: () => Promise<{ ok: boolean }>): Promise<void> {
    if (this.#snapshot.inFlight) return;
    this.#change({ inFlight: true });
    try {
      const { ok } = await request();
      if (!ok) this.#release();
    } catch (error) {
      console.warn('[qor] the update did not go on:', error);
      this.#release();
    }
  }

  readonly #release = (): void => {
    clearTimeout(this.#guard);
    this.#change({ inFlight: false });
  };

  #change(change: Partial<AppUpdateSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}

export function useAppUpdate() {
  const store = useWindowService('appUpdate');
  const { download, install, skip } = store;
  return { ...useSyncExternalStore(store.subscribe, store.getSnapshot), download, install, skip };
}
