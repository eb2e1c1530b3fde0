/*
 * Carries out decisions on hooks and then gives the manager the set that follows from them. Each
 * change goes through one queue, after which the folders are read again and the outcome is
 * installed. The scripts and entries installed last are remembered, because files edited in the
 * meantime fall back on them.
 */
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import type { HookTrustOperations } from '../../permissions/slash/permission-slash-hooks.ts';
import type { DiscoveredHook } from './hook-folder.ts';
import {
  acceptHookTrust,
  disableHookTrust,
  type HookTrustChange,
  listHookTrustState,
  rejectHookTrust,
} from './hook-trust-commands.ts';
import { type HookFolderOptions, type HookTrustState, readActiveHooks, trustedOf } from './hook-trust.ts';
import { HOOKS_CONFIG_NAME } from './hooks-config-file.ts';
import type { HookConfigEntry } from './hooks-config.ts';
import { scanHookMatcherGuards } from './matcher-guards.ts';
import type { ScriptHookManager } from './script-hook-manager.ts';

/** The user's word about hooks, which counts at once and not only after the next start. */
export class RunningHookTrust implements HookTrustOperations {
  readonly #manager: ScriptHookManager;
  readonly #folders: HookFolderOptions;
  readonly #commands = new KeyedQueue();
  #scripts: readonly DiscoveredHook[] = [];
  #entries: readonly HookConfigEntry[] = [];

  constructor(manager: ScriptHookManager, folders: HookFolderOptions = {}) {
    this.#manager = manager;
    this.#folders = folders;
  }

  /** Puts into force what the start has found. */
  admit({ trustedHooks, trustedConfigEntries }: Pick<HookTrustState, 'trustedHooks' | 'trustedConfigEntries'>): void {
    // The config file can be among the trusted files but is no script; its hooks come separately
    // as entries.
    const scripts = trustedHooks.filter(({ fileName }) => fileName !== HOOKS_CONFIG_NAME) as DiscoveredHook[];
    this.#install(scripts, trustedConfigEntries);
  }

  /**
   * Does not go through the queue, so it does not wait for a change under way.
   */
  listHookTrustState() {
    return listHookTrustState(this.#folders);
  }

  acceptHookTrust(name: string) {
    return this.#change(() => acceptHookTrust(name, this.#folders));
  }

  disableHookTrust(name: string) {
    return this.#change(() => disableHookTrust(name, this.#folders));
  }

  rejectHookTrust(name: string) {
    return this.#change(() => rejectHookTrust(name, this.#folders));
  }

  #change(run: () => Promise<HookTrustChange | { readonly ok: false; readonly error: string }>) {
    // Accepting, disabling and rejecting share the one key, so they stand in the same queue.
    return this.#commands.run('hooks', async () => {
      // A refusal that is returned still leads to the refresh; an exception skips it.
      const result = await run();
      this.#refresh(); // a failure may come after the file was moved
      return result;
    });
  }

  /** A file that was edited since keeps its old entry, which refuses to run it: a guard does not vanish unseen. */
  #refresh(): void {
    const state = readActiveHooks(this.#folders);
    const trusted = new Set(trustedOf(state).map(({ fileName }) => fileName));
    const edited = new Set(
      state.diff.flatMap(({ state: trust, hook }) => (['new', 'changed'].includes(trust) ? [hook.fileName] : [])),
    );
    // Trusted scripts are taken as they are now, edited ones as last installed, with their old
    // hash. An edited file that was not installed before adds nothing, and a script in neither set
    // drops out.
    const scripts = [
      ...state.scripts.filter(({ fileName }) => trusted.has(fileName)),
      ...this.#scripts.filter(({ fileName }) => edited.has(fileName)),
    ];
    // The config counts as a whole: trusted, it gives its present entries; edited, all its former
    // ones; otherwise none.
    const former = edited.has(HOOKS_CONFIG_NAME) ? this.#entries : [];
    this.#install(scripts, trusted.has(HOOKS_CONFIG_NAME) ? state.config.entries : former);
    // Scanned again because the change may have moved a file into or out of the disabled folder.
    this.#manager.setMatcherGuards(scanHookMatcherGuards(this.#folders).guards);
  }

  /**
   * The only place that sets both fields, which keeps them equal to what the manager was given.
   */
  #install(scripts: readonly DiscoveredHook[], entries: readonly HookConfigEntry[]): void {
    this.#scripts = scripts;
    this.#entries = entries;
    this.#manager.setTrustedRegistry(scripts, entries);
  }
}
