/*
 * Holds the latest sandbox report and whether the last query failed, and offers both to React as
 * an external store. Each refresh begins a new generation, which cancels a waiting retry and makes
 * answers to older queries void. start subscribes to both sources and asks at once; the function
 * it returns ends the subscriptions and the current generation.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { QorNamespace } from '../../../../../bridge/globals.ts';
import type { SandboxStatusReport } from '../../../../../contract/types/permissions.ts';
import { Emitter } from '../../../../../shared/event.ts';
import type { QorApi } from '../../../qor-api.ts';

export interface SandboxState {
  /**
   * Undefined until the first answer. A later failure keeps the last report and only sets the
   * flag.
   */
  readonly capability: SandboxStatusReport | undefined;
  readonly statusQueryFailed: boolean;
}

export interface SandboxSources {
  permissions: Pick<QorNamespace['permission'], 'sandboxCapability' | 'onSandboxCapabilityChanged'> | undefined;
  onSettingsUpdated: QorApi['onSettingsUpdated'] | undefined;
}

/**
 * Counts the first try: a query that keeps failing is sent three times, with a second's pause
 * after each of the first two failures.
 */
const ATTEMPTS = 3;
const RETRY_MS = 1000;

/** Whether the commands of agents run in the sandbox. Asked again whenever the settings or the sandbox may have changed. */
export class SandboxCapability {
  readonly #sources: SandboxSources;
  readonly #changed = new Emitter<void>();
  #state: SandboxState = { capability: undefined, statusQueryFailed: false };
  #generation = 0;
  #retry: ReturnType<typeof setTimeout> | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): SandboxState => this.#state;

  constructor(sources: SandboxSources) {
    this.#sources = sources;
  }

  start = (): (() => void) => {
    const { permissions, onSettingsUpdated } = this.#sources;
    const stops = [
      onSettingsUpdated?.(() => this.refresh()),
      permissions?.onSandboxCapabilityChanged(() => this.refresh()),
    ];
    this.refresh();
    return () => {
      // Called for its effect alone: no retry fires after the stop, and a query still running
      // cannot change the state.
      this.#begin();
      for (const stop of stops) stop?.();
    };
  };

  refresh = (): void => void this.#query(this.#begin(), ATTEMPTS);

  #begin(): number {
    clearTimeout(this.#retry);
    this.#generation += 1;
    return this.#generation;
  }

  async #query(generation: number, attempts: number): Promise<void> {
    let next: Partial<SandboxState>;
    try {
      const capability = await this.#sources.permissions?.sandboxCapability();
      // A missing bridge takes the same path as a failed call, retries included.
      if (!capability) throw new Error('Sandbox capability query unavailable');
      next = { capability, statusQueryFailed: false };
    } catch {
      next = { statusQueryFailed: true };
    }
    // Must come before the state is written, or a slow old answer could replace a newer one.
    if (generation !== this.#generation) return;
    this.#state = { ...this.#state, ...next };
    // Each failure is published at once, before its retry, so the flag can show and then clear
    // again.
    this.#changed.fire();
    if (next.statusQueryFailed && attempts > 1)
      this.#retry = setTimeout(() => void this.#query(generation, attempts - 1), RETRY_MS);
  }
}

export function useSandboxCapability(
  permissions: SandboxSources['permissions'],
  onSettingsUpdated: SandboxSources['onSettingsUpdated'],
) {
  // The store is made once per mounted component, with the sources of the first render.
  const [store] = useState(() => new SandboxCapability({ permissions, onSettingsUpdated }));
  useEffect(() => store.start(), [store]);
  // getSnapshot returns the same object until a query replaces it, as useSyncExternalStore
  // requires.
  return { ...useSyncExternalStore(store.subscribe, store.getSnapshot), refresh: store.refresh };
}
