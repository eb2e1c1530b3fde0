/*
 * Keeps the latest session bindings of the main process for React, as long as somebody subscribes.
 * The first subscriber starts listening and asks for the current state; the answer and later
 * changes pass the same revision check, so either may come first. When the last subscriber leaves,
 * listening stops and the state is dropped.
 */
import { useSyncExternalStore } from 'react';
import type { SessionTabBindingsState } from '../../../../shared/browser-surface.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { QorApi } from '../../qor-api.ts';
import { useWindowService } from '../../shell/window-services.ts';

type BindingsApi = Pick<QorApi['browserTabs'], 'getSessionBindings' | 'onSessionBindingsChanged'>;

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    sessionTabBindings: SessionTabBindingsStore;
  }
}

/** Older than any state of the main process. */
const NO_BINDINGS: SessionTabBindingsState = { revision: -1, bindings: [], nativeBrowserTabIds: [] };

// Which tabs belong to which conversation, as long as anybody wants to know.
export class SessionTabBindingsStore {
  readonly #api: BindingsApi;
  readonly #changed = new Emitter<void>();
  #readers = 0;
  #stop: (() => void) | undefined;
  #state: SessionTabBindingsState | undefined;

  constructor(api: BindingsApi) {
    this.#api = api;
  }

  /** Nothing until the main process has answered. */
  readonly getSnapshot = (): SessionTabBindingsState | undefined => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    const leave = this.#changed.event(listener);
    this.#readers += 1;
    if (this.#readers === 1) this.#listen();
    return () => {
      leave();
      this.#readers -= 1;
      if (this.#readers > 0) return;
      this.#stop?.();
      this.#state = undefined;
    };
  };

  #listen(): void {
    // Belongs to this one round of listening: an answer that arrives after the stop must not fill
    // the state of a later round.
    let isCurrent = true;
    const take = (state: SessionTabBindingsState) => {
      // With revision 5 held, a late answer of revision 4 or another 5 is dropped without waking
      // anybody.
      if (!isCurrent || (this.#state && state.revision <= this.#state.revision)) return;
      this.#state = state;
      this.#changed.fire();
    };
    // Listening starts before the question is asked, so no change can slip in between.
    const unsubscribe = this.#api.onSessionBindingsChanged(take);
    this.#stop = () => {
      isCurrent = false;
      unsubscribe();
    };
    this.#api.getSessionBindings().then(take, (error: unknown) => {
      if (!isCurrent) return;
      console.warn('Session tab bindings unavailable.', error);
      // Had a change already brought a state, revision -1 would lose against it.
      take(NO_BINDINGS); // the user's own tabs open all the same
    });
  }
}

export function useSessionTabBindings(): SessionTabBindingsState | undefined {
  const store = useWindowService('sessionTabBindings');
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}
