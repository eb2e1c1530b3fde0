/*
 * Keeps the status of each subscription runtime in step with the host and runs the user's actions
 * on it. Reads and actions both end in #change, which merges an entry, rebuilds the snapshot and
 * fires the event that makes React read it. Requests are numbered per runtime, so that a slow old
 * answer cannot replace a newer one. The hook creates one store per mounted component, starts it
 * in an effect and stops listening on unmount.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { IpcFailure } from '../../../../contract/ipc-result.ts';
import type { SubscriptionLoginMethod, SubscriptionRuntimeStatus } from '../../../../contract/types/settings.ts';
import { Emitter } from '../../../../shared/event.ts';
import { SUBSCRIPTION_RUNTIME_DESCRIPTORS } from '../../../../shared/subscription-runtime-descriptors.ts';
import type { SubscriptionRuntimeId } from '../../../../shared/subscription-runtimes.ts';
import type { QorApi } from '../../qor-api.ts';
import {
  projectSubscriptionStatus,
  type SubscriptionProvider,
  type SubscriptionStatus,
} from './subscription-status.ts';

type Answer = { ok: true; status: SubscriptionRuntimeStatus } | (IpcFailure & { status?: SubscriptionRuntimeStatus });
interface Entry {
  status?: SubscriptionStatus | undefined;
  busyAction?: string | undefined;
  refreshPending: boolean;
}

// The user's plans that can answer the chat. A host without them answers with no status at all: then nothing is offered.
export class SubscriptionProviders {
  readonly #api: QorApi;
  readonly #changed = new Emitter<void>();
  /**
   * The number of the latest read for each runtime, which refresh compares when its answer
   * arrives.
   */
  readonly #requests = new Map<SubscriptionRuntimeId, number>();
  readonly #entries = new Map<SubscriptionRuntimeId, Entry>();
  #snapshot: readonly SubscriptionProvider[] = [];

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): readonly SubscriptionProvider[] => this.#snapshot;

  constructor(api: QorApi) {
    this.#api = api;
  }

  /** Reads every status now, and again whenever one has changed. */
  readonly start = (): (() => void) => {
    for (const { id } of SUBSCRIPTION_RUNTIME_DESCRIPTORS) void this.refresh(id);
    // The unsubscribe function goes back to the caller; the effect in the hook uses it as its
    // cleanup.
    return this.#api.onSubscriptionRuntimeStatusUpdated(({ provider }) => void this.refresh(provider));
  };

  readonly refresh = async (id: SubscriptionRuntimeId): Promise<void> => {
    const request = (this.#requests.get(id) ?? 0) + 1;
    this.#requests.set(id, request);
    this.#change(id, { refreshPending: true });
    const status = await this.#read(id).catch(() => undefined);
    // With two reads under way, the answer of read 1 finds the number 2 and is dropped, and
    // refreshPending stays true until read 2 ends. A read that throws stores an undefined status,
    // which takes the provider out of the snapshot.
    if (this.#requests.get(id) === request) this.#change(id, { status, refreshPending: false });
  };

  async #read(id: SubscriptionRuntimeId): Promise<SubscriptionStatus | undefined> {
    const answer = await this.#api.subscriptionRuntimeStatus(id);
    if (!answer.ok) {
      // Only this error without any status means that the host does not have the runtime. Another
      // failure is still shown, as a status with its error code.
      const isAbsent = !answer.status && answer.error === 'subscription-runtime-not-configured';
      return isAbsent ? undefined : projectSubscriptionStatus({ status: answer.status, errorCode: answer.error });
    }
    if (answer.status.connection !== 'connected') return projectSubscriptionStatus({ status: answer.status });
    // Models are listed only for a connected plan. If the listing fails, its own status counts
    // first, then the one just read, so the provider stays visible with the error.
    const listing = await this.#api.subscriptionListModels(id);
    return projectSubscriptionStatus(
      listing.ok
        ? { status: listing.status, models: listing.models }
        : { status: listing.status ?? answer.status, errorCode: listing.error },
    );
  }

  /** Answers the code of a failure. */
  readonly act = async (id: SubscriptionRuntimeId, action: SubscriptionAction): Promise<string | undefined> => {
    // One action at a time for each provider: a second one is dropped and answers undefined, just
    // as a success does.
    if (this.#entries.get(id)?.busyAction) return undefined;
    this.#change(id, { busyAction: action });
    try {
      const answer = (await this.#request(id, action)) as Answer;
      // The status is read again after a refused action too, and before busyAction is cleared, so
      // the buttons stay disabled until the new status is in place.
      await this.refresh(id);
      return answer.ok || ('canceled' in answer && answer.canceled) ? undefined : answer.error;
    } catch {
      return 'subscription-operation-failed';
    } finally {
      this.#change(id, { busyAction: undefined });
    }
  };

  #request(id: SubscriptionRuntimeId, action: SubscriptionAction): Promise<unknown> {
    switch (action) {
      case 'browser':
      case 'device-code':
        return this.#api.subscriptionStartLogin(id, action);
      case 'open-browser':
        return this.#api.subscriptionOpenLoginBrowser(id);
      case 'cancel':
        return this.#api.subscriptionCancelLogin(id);
      case 'logout':
        return this.#api.subscriptionLogout(id);
      case 'choose-program':
        return this.#api.subscriptionChooseRuntime(id);
      case 'forget-program':
        return this.#api.subscriptionForgetRuntime(id);
      case 'verify':
        return this.#api.subscriptionVerifyRuntime(id);
      case 'acknowledge':
        return this.#api.subscriptionAcknowledgeNotice(id);
    }
  }

  #change(id: SubscriptionRuntimeId, change: Partial<Entry>): void {
    // Later spreads win, and a key given as undefined still overwrites: { busyAction: undefined }
    // ends the action but leaves status and refreshPending as they were. The leading false serves
    // only an entry that does not exist yet.
    this.#entries.set(id, { refreshPending: false, ...this.#entries.get(id), ...change });
    // The snapshot is a new array after each change, in the order of the descriptors and not in
    // the order of the answers. Entries without a status are left out.
    this.#snapshot = SUBSCRIPTION_RUNTIME_DESCRIPTORS.flatMap((descriptor) => {
      const entry = this.#entries.get(descriptor.id);
      return entry?.status ? [{ descriptor, status: entry.status, ...entry }] : [];
    });
    this.#changed.fire();
  }
}

export type SubscriptionAction =
  | SubscriptionLoginMethod
  | 'open-browser'
  | 'cancel'
  | 'logout'
  | 'choose-program'
  | 'forget-program'
  | 'verify'
  | 'acknowledge';

export function useSubscriptionProviders(api: QorApi) {
  const [providers] = useState(() => new SubscriptionProviders(api));
  useEffect(() => providers.start(), [providers]);
  return { providers, subscriptions: useSyncExternalStore(providers.subscribe, providers.getSnapshot) };
}
