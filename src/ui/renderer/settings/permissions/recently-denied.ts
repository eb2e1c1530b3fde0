/*
 * Holds the refused calls in a snapshot that is replaced, not mutated, and notifies subscribers
 * after each replacement. Loads and reruns both end in the same private change method. Without an
 * api a load simply reports failure.
 */
import { Emitter } from '../../../../shared/event.ts';
import type { QorNamespace } from '../../../../bridge/globals.ts';

export interface RecentlyDeniedEntry {
  id: string;
  toolName: string;
  ts: string;
  reason: string;
  inputSummary: string;
  rerunAvailable: boolean;
}

interface RecentlyDeniedSnapshot {
  entries: readonly RecentlyDeniedEntry[];
  failed: boolean;
  /** The call that runs again. */
  running: string | undefined;
}

type DeniedApi = Pick<
  QorNamespace['permission'],
  'recentlyDeniedList' | 'recentlyDeniedRerun' | 'onRecentlyDeniedChanged'
>;

/** Calls of tools that were refused lately. */
export class RecentlyDenied {
  readonly #api: DeniedApi | undefined;
  readonly #changed = new Emitter<void>();
  #snapshot: RecentlyDeniedSnapshot = { entries: [], failed: false, running: undefined };
  /**
   * Number of the latest load. An older answer that arrives late is dropped, so of loads 1 and 2
   * only 2 may write.
   */
  #request = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): RecentlyDeniedSnapshot => this.#snapshot;

  constructor(api: DeniedApi | undefined) {
    this.#api = api;
  }

  /**
   * Loads once and again on each change event; the returned function, if any, unsubscribes.
   */
  readonly follow = (): (() => void) | undefined => {
    void this.#load();
    return this.#api?.onRecentlyDeniedChanged(() => void this.#load());
  };

  /** Called in the click itself: the bridge reads there that it was the user. */
  readonly rerun = async (id: string): Promise<void> => {
    this.#change({ running: id });
    const answer = await this.#api?.recentlyDeniedRerun(id).catch(() => undefined);
    // The reload comes first because a successful one resets failed, which would wipe out the
    // failure of the rerun set below.
    await this.#load();
    this.#change({ running: undefined, ...(!answer?.ok && { failed: true }) });
  };

  async #load(): Promise<void> {
    this.#request += 1;
    const mine = this.#request;
    const answer = await this.#api?.recentlyDeniedList().catch(() => undefined);
    if (mine !== this.#request) return;
    if (answer?.ok) this.#change({ entries: answer.entries as readonly RecentlyDeniedEntry[], failed: false });
    else this.#change({ failed: true });
  }

  #change(change: Partial<RecentlyDeniedSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}
