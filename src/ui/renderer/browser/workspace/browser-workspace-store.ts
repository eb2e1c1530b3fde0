/*
 * Keeps one copy of the workspace state for all components that show it. The first subscriber
 * starts the following, the last one to leave ends it and clears the copy. The first answer, later
 * changes and the answers to requests all pass through take, which checks them and drops what is
 * older than the state in hand.
 */
import { useSyncExternalStore } from 'react';
import { type BrowserWorkspaceState, parseBrowserWorkspaceState } from '../../../../shared/browser-workspace.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { QorApi } from '../../qor-api.ts';
import { useWindowService } from '../../shell/window-services.ts';
import type { BrowserControl } from '../tabs/browser-tab-hosts.ts';

export type BrowserWorkspaceApi = QorApi['browserWorkspace'];

export interface BrowserWorkspace {
  readonly state: BrowserWorkspaceState | undefined;
  /** The last answer could not be used. A later one may be. */
  readonly failed: boolean;
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    browserWorkspace: BrowserWorkspaceStore;
  }
}

/**
 * One shared object, because useSyncExternalStore compares snapshots by identity and a fresh one
 * each time would render without end.
 */
const NOTHING: BrowserWorkspace = Object.freeze({ state: undefined, failed: false });

/** Bookmarks, history, downloads and tabs of this window, as long as anybody looks at them. */
export class BrowserWorkspaceStore {
  readonly #api: Pick<BrowserWorkspaceApi, 'getState' | 'onChanged'>;
  readonly #changed = new Emitter<void>();
  #current = NOTHING;
  #listeners = 0;
  #stop: (() => void) | undefined;

  readonly getSnapshot = (): BrowserWorkspace => this.#current;

  constructor(api: Pick<BrowserWorkspaceApi, 'getState' | 'onChanged'>) {
    this.#api = api;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    const stop = this.#changed.event(listener);
    this.#listeners += 1;
    // Further subscribers share the following that already runs.
    this.#stop ??= this.#follow();
    return () => {
      stop();
      this.#listeners -= 1;
      if (this.#listeners > 0) return;
      this.#stop?.();
      this.#stop = undefined;
      // Nobody keeps the state up to date from here on, so the next subscriber starts from nothing
      // instead of from something stale.
      this.#current = NOTHING;
    };
  };

  /** Also for the state that a request of this window was answered with. */
  readonly take = (given: BrowserWorkspaceState): void => {
    const state = parseBrowserWorkspaceState(given);
    // The last good state stays beside the failure.
    if (!state) return this.#set({ ...this.#current, failed: true });
    // With revision 7 in hand a late 6 is dropped, while another 7 is taken and clears a failure.
    if (state.revision >= (this.#current.state?.revision ?? 0)) this.#set({ state, failed: false });
  };

  #follow(): () => void {
    // Keeps an answer that comes after the end from filling the cleared copy again.
    let isFollowed = true;
    const fail = () => isFollowed && this.#set({ ...this.#current, failed: true });
    // Listening starts before asking, so no change is missed in between; take sorts out which one
    // is newer.
    const stop = this.#api.onChanged(this.take);
    this.#api.getState().then((answer) => (answer.ok ? isFollowed && this.take(answer.value) : fail()), fail);
    return () => {
      isFollowed = false;
      stop();
    };
  }

  #set(next: BrowserWorkspace): void {
    this.#current = next;
    this.#changed.fire();
  }
}

export function useBrowserWorkspaceState(): BrowserWorkspace {
  const workspace = useWindowService('browserWorkspace');
  return useSyncExternalStore(workspace.subscribe, workspace.getSnapshot);
}

/** Who acts in the tabs of this window. */
export function useBrowserControl(): BrowserControl {
  const hosts = useWindowService('browserTabHosts');
  return useSyncExternalStore(hosts.subscribe, hosts.getControl);
}
