/*
 * Keeps the hook entries that plugins contribute, grouped by plugin, activation and local id, and
 * holds the generations in place while their hooks run. New entries come in two steps, prepare and
 * publish, and entries go by a filter on their owner. Before a run, withLeases takes one lease for
 * each activation among the chosen hooks and gives them back when the work is over.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { GenerationAccess, GenerationLease } from '../ports.ts';
import type { HookConfigEntry } from './hooks-config.ts';
import {
  entryOfConfig,
  type PluginHookConfinement,
  type PluginHookOwner,
  type ScriptHookEntry,
} from './script-hook-entry.ts';

// The hooks that plugins bring. Each belongs to one generation of its plugin, which must stay in place while it runs.

export interface PluginHookContribution {
  readonly owner: PluginHookOwner;
  readonly entries: readonly HookConfigEntry[];
  readonly confinement: PluginHookConfinement;
  readonly approvalDigest: string;
}

export interface PluginHookTrustStore {
  isApproved(contribution: PluginHookContribution): boolean;
}

export interface PluginGenerationIdentity {
  readonly pluginId: string;
  readonly generationId: string;
}

export interface PreparedPluginHooks extends PluginGenerationIdentity {
  publish(): void;
}

type LeaseGeneration = GenerationAccess['acquireExact'];

/** The generation of a hook went away between its choice and its run. */
export class HookLeaseError extends Error {}

/**
 * JSON keeps the parts apart: 'a' with 'b:c' and 'a:b' with 'c' would be the same text if merely
 * joined by colons.
 */
const keyOf = (pluginId: string, ...ids: string[]) => JSON.stringify([pluginId, ...ids]);

export class PluginHooks {
  /**
   * Each change puts a new map in place instead of altering this one, so a reader that holds the
   * former map sees no half-made change.
   */
  #registries: ReadonlyMap<string, readonly ScriptHookEntry[]> = new Map();
  #access: Pick<GenerationAccess, 'acquireExact'> | undefined;
  readonly #leaseSources = new Map<string, LeaseGeneration>();

  entries(): ScriptHookEntry[] {
    return [...this.#registries.values()].flat();
  }

  setGenerationAccess(access: Pick<GenerationAccess, 'acquireExact'> | undefined): void {
    this.#access = access;
  }

  registerLeaseSource(prefix: string, lease: LeaseGeneration): void {
    // An empty prefix would fit each plugin id and so shut out the general access for all of them.
    if (!prefix || this.#leaseSources.has(prefix)) {
      throw new Error('hook generation lease source is already registered or invalid');
    }
    this.#leaseSources.set(prefix, lease);
  }

  /** Nothing changes until it is published, which happens once. */
  prepare(
    contributions: readonly PluginHookContribution[],
    trust: PluginHookTrustStore,
    identity: PluginGenerationIdentity | undefined,
    onPublished: () => void,
  ): PreparedPluginHooks {
    const nameless = contributions.find(({ owner }) => !owner.activationId);
    if (nameless) throw new Error(`plugin Hook activation identity is missing for '${nameless.owner.localId}'`);
    // An explicit identity allows an empty list of contributions; without one, the first
    // contribution names the generation.
    const { pluginId, generationId } = identity ?? contributions[0]?.owner ?? {};
    if (!pluginId || !generationId) throw new Error('plugin Hook generation identity is required');
    // Taken from all contributions, before approval is asked: one that has lost its approval also
    // loses the entries it had.
    const replaced = new Set([
      keyOf(pluginId, generationId),
      ...contributions.map(({ owner }) => keyOf(owner.pluginId, owner.activationId)),
    ]);
    // Approval is asked now and not again on publishing.
    const added = contributions
      .filter((contribution) => trust.isApproved(contribution))
      .map((contribution) => {
        const { pluginId: id, activationId, localId } = contribution.owner;
        return [keyOf(id, activationId, localId), entriesOf(contribution)] as const;
      });
    let isPublished = false;
    return Object.freeze({
      pluginId,
      generationId,
      publish: () => {
        if (isPublished) return;
        // Set before the work, so that a further call neither swaps entries nor reports a second
        // time.
        isPublished = true;
        // Dropping must come first, as the new entries may carry the same owner and would be
        // dropped along with the old.
        this.#drop((owner) => replaced.has(keyOf(owner.pluginId, owner.activationId)));
        this.#registries = new Map([...this.#registries, ...added]);
        onPublished();
      },
    });
  }

  removeGeneration(pluginId: string, activationId: string): void {
    this.#drop((owner) => owner.pluginId === pluginId && owner.activationId === activationId);
  }

  remove(pluginId: string): void {
    this.#drop((owner) => owner.pluginId === pluginId);
  }

  async withLeases<T>(hooks: readonly ScriptHookEntry[], run: () => Promise<T>): Promise<T> {
    // Hooks of the same activation share one lease. The map keeps the last of them, whose id then
    // appears in an error; hooks without an owner need no lease.
    const owned = new Map(
      hooks.flatMap((hook) => (hook.owner ? [[keyOf(hook.owner.pluginId, hook.owner.activationId), hook]] : [])),
    );
    // Leaving the scope releases what was taken, in reverse order, also when a later lease fails
    // or the run throws.
    await using leases = new AsyncDisposableStack();
    for (const { id, owner } of owned.values()) {
      const lease = await this.#acquire(id, owner!);
      leases.defer(async () => lease.release());
    }
    // Without this await the leases would be given back while the run is still going on.
    return await run();
  }

  async #acquire(hookId: string, { pluginId, activationId, generationId }: PluginHookOwner): Promise<GenerationLease> {
    // The longest fitting prefix wins: for 'tools.a.x', a source for 'tools.a' comes before one
    // for 'tools.'. The general access is used only if no prefix fits.
    const prefix = [...this.#leaseSources.keys()]
      .filter((candidate) => pluginId.startsWith(candidate))
      .toSorted((a, b) => b.length - a.length)[0];
    const acquire =
      prefix === undefined ? this.#access?.acquireExact.bind(this.#access) : this.#leaseSources.get(prefix);
    if (!acquire) {
      const what = `'${pluginId}' generation '${generationId}'`;
      throw new HookLeaseError(`plugin hook '${hookId}' cannot run without generation leasing for ${what}`);
    }
    try {
      // The await keeps a rejected promise inside the try, so it too becomes a HookLeaseError.
      return await acquire(pluginId, activationId);
    } catch (error) {
      throw new HookLeaseError(errorMessageOf(error), { cause: error });
    }
  }

  #drop(isGone: (owner: PluginHookOwner) => boolean): void {
    // One fitting hook takes its whole group along, which is right because entriesOf gives a group
    // a single owner.
    this.#registries = new Map(
      [...this.#registries].filter(([, hooks]) => !hooks.some(({ owner }) => owner && isGone(owner))),
    );
  }
}

const entriesOf = ({ owner, entries, confinement }: PluginHookContribution): readonly ScriptHookEntry[] =>
  Object.freeze(
    entries.map((entry) => {
      // The same entry id can occur in several plugins; the prefix tells them apart, as in
      // 'plugin:tools.a:h:PreToolUse#0.0'.
      const id = `plugin:${owner.pluginId}:${owner.localId}:${entry.id}`;
      return Object.freeze({ ...entryOfConfig({ ...entry, id }, confinement.generationRoot), owner, confinement });
    }),
  );
