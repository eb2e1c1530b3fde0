import { useEffect, useState, useSyncExternalStore } from 'react';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { CustomProviderWire } from '../../../../shared/models/llm-settings.ts';
import {
  llmModelListCacheKey,
  type ModelListCache,
  type ModelListEntry,
} from '../../../../shared/models/model-list.ts';
import { type ModelDiscoveryPolicy, turnsModelDiscoveryOff } from '../../../../shared/models/provider-preset.ts';
import { officialBaseUrl } from '../../../../shared/models/vendor-presets.ts';
import { isApiKeyOptionalLlmVendor, type LLMVendor } from '../../../../shared/models/vendors.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import type { QorApi } from '../../qor-api.ts';

export interface ModelListSyncState {
  /**
   * "needs-credential" means that nothing was sent, because no key is stored.
   */
  status: 'loading' | 'ready' | 'error' | 'needs-credential';
  /** The last list that is known, also after a failure. */
  options?: readonly string[];
  entries?: readonly ModelListEntry[] | undefined;
  endpoint?: string;
  fetchedAt?: string;
  /**
   * Tells follow which states came from the settings and may go when the settings drop them.
   */
  source?: 'network' | 'cache';
  error?: string;
  /** The endpoint answered that the key is not good. */
  keyRefused?: boolean;
  /** The list is in use, but could not be kept for the next start. */
  persistError?: string;
}
export type ModelListStates = Readonly<Record<string, ModelListSyncState>>;

export interface ModelListRequest {
  /** The user asked for it. */
  force?: boolean;
  /**
   * Trimmed before use; blank counts as not given.
   */
  baseUrl?: string | undefined;
  /** An installed provider preset, of "openai-compatible" alone. */
  credentialScope?: string | undefined;
  /**
   * Sent for "openai-compatible" without a preset scope, and left out otherwise.
   */
  wire?: CustomProviderWire | undefined;
  modelDiscoveryPolicy?: ModelDiscoveryPolicy | undefined;
}

type SyncApi = Pick<QorApi, 'hasApiKey' | 'listLlmModels' | 'updateSettings'>;

/** Lists that were asked for since the window loaded: without the user's wish, none is fetched twice. */
const asked = new Set<string>();

/**
 * Needs an address, given or official, and a policy that leaves discovery on; "vertex-ai" is ruled
 * out whatever its address.
 */
export const canListModels = (vendor: LLMVendor, baseUrl: string | undefined, policy?: ModelDiscoveryPolicy): boolean =>
  vendor !== 'vertex-ai' && !turnsModelDiscoveryOff(policy) && Boolean(baseUrl || officialBaseUrl(vendor));

export class ModelListSync {
  readonly #api: SyncApi;
  readonly #changed = new Emitter<void>();
  /**
   * Keys of requests under way; they stop forced requests too.
   */
  readonly #inFlight = new Set<string>();
  /**
   * The lists as the last followed settings had them; the base for the next save.
   */
  #cache: ModelListCache = {};
  /** Those of this run: settings that are announced meanwhile may not know them yet. */
  #fetched: ModelListCache = {};
  /**
   * Replaced and not changed in place, because useSyncExternalStore compares snapshots by
   * identity.
   */
  #states: ModelListStates = {};

  readonly subscribe = this.#changed.event;
  /**
   * An arrow field, so it can be handed to React without losing its instance.
   */
  readonly getSnapshot = (): ModelListStates => this.#states;

  constructor(api: SyncApi) {
    this.#api = api;
  }

  /** Lists of earlier runs stand in for those that were not fetched in this one. */
  readonly follow = ({ llm, marketplace }: Pick<AppSettings, 'llm' | 'marketplace'>): void => {
    this.#cache = llm.modelListCache;
    // Whether the preset is installed and has discovery turned off; the list cached for it is then
    // not offered.
    const isOff = (presetId: string | undefined) =>
      marketplace.installedProviderPresets.some(
        (preset) => preset.providerId === presetId && turnsModelDiscoveryOff(preset.modelDiscoveryPolicy),
      );
    // Empty lists are left out, for they would offer nothing.
    const cached = Object.entries(this.#cache).filter(
      ([, entry]) => entry.models.length > 0 && !(entry.vendor === 'openai-compatible' && isOff(entry.credentialScope)),
    );
    const cachedKeys = new Set(cached.map(([key]) => key));
    // Drops states that came from the cache and are no longer in it. Fetched ones stay, and so do
    // those being loaded, which the running request will settle.
    const states = Object.fromEntries(
      Object.entries(this.#states).filter(
        ([key, state]) => state.source !== 'cache' || state.status === 'loading' || cachedKeys.has(key),
      ),
    );
    for (const [key, { models, modelEntries, endpoint, fetchedAt }] of cached) {
      const state = states[key];
      const isNewer = state?.source === 'network' || state?.status === 'error'; // a failure is told until the next try
      // A running request is left alone, and a fetched list with models wins: ["new"] from the
      // network is not replaced by ["old"] from the settings.
      if (state?.status === 'loading' || (isNewer && state?.options?.length)) continue;
      states[key] = { status: 'ready', source: 'cache', options: models, entries: modelEntries, endpoint, fetchedAt };
    }
    this.#states = states;
    this.#changed.fire();
  };

  readonly sync = async (vendor: LLMVendor, request: ModelListRequest = {}): Promise<void> => {
    const { force = false, wire, modelDiscoveryPolicy } = request;
    // An empty string stands for the vendor's usual address.
    const baseUrl = request.baseUrl?.trim() ?? '';
    if (!canListModels(vendor, baseUrl, modelDiscoveryPolicy)) return;
    // For other vendors a scope is ignored, so it cannot split their list into several.
    const scope = (vendor === 'openai-compatible' && request.credentialScope?.trim()) || '';
    const key = llmModelListCacheKey(vendor, baseUrl, scope);
    // Force skips the record of asked lists, but not a request that is still running.
    if (this.#inFlight.has(key) || (!force && asked.has(key))) return;
    // Noted before the first await, so that a second call made meanwhile returns at once. The note
    // stays after a failed fetch: another try then needs force.
    asked.add(key);
    this.#inFlight.add(key);
    const before = this.#states[key];
    try {
      if (await this.#lacksKey(vendor, baseUrl)) {
        // Nothing was fetched, so a later request may try again without force, for instance once a
        // key is stored.
        asked.delete(key);
        this.#set(key, { status: 'needs-credential' });
        return;
      }
      // The old failure must not show while the new attempt runs.
      const { error: _error, keyRefused: _keyRefused, ...known } = before ?? {};
      // Known models stay on offer during loading: an error state with ["a", "b"] becomes a
      // loading state with the same two.
      this.#set(key, { ...(before?.options && known), status: 'loading' });
      const answer = await this.#api.listLlmModels({
        vendor,
        ...(baseUrl && { baseUrl }),
        ...(vendor === 'openai-compatible' && !scope && wire && { wire }),
        ...(scope && { credentialScope: scope }),
        ...(modelDiscoveryPolicy && { modelDiscoveryPolicy }),
      });
      if (!answer.ok) {
        // 401 and 403 are read as a refused key; other failures leave keyRefused false.
        this.#fail(key, before, answer.message ?? answer.error, answer.status === 401 || answer.status === 403);
        return;
      }
      const { endpoint, models, modelEntries, complete, fetchedAt } = answer;
      // The form kept in the settings; address, scope, entries and completeness are left out when
      // they are empty or not given.
      const entry = {
        vendor: answer.vendor as LLMVendor,
        ...(baseUrl && { baseUrl }),
        ...(scope && { credentialScope: scope }),
        ...{ endpoint, models },
        ...(modelEntries && { modelEntries }),
        ...(complete && { complete }),
        fetchedAt,
      };
      // Recorded before saving, so that the save below includes it.
      this.#fetched = { ...this.#fetched, [key]: entry };
      this.#set(key, {
        status: 'ready',
        source: 'network',
        options: models,
        entries: modelEntries,
        endpoint,
        fetchedAt,
      });
      // Not awaited: the list is usable at once, and a failed save is noted in the state instead
      // of being thrown.
      void this.#keep(key);
    } catch (error) {
      this.#fail(key, before, errorMessageOf(error));
    } finally {
      // Runs after the early returns as well; a key left here would block later requests for that
      // list, forced ones included.
      this.#inFlight.delete(key);
    }
  };

  /** What was known of the models stays on offer. */
  #fail(key: string, before: ModelListSyncState | undefined, error: string, keyRefused = false): void {
    // Starts from the current state, which by now carries the options over from before loading. A
    // former note about saving is dropped.
    const { persistError: _, ...known } = this.#states[key] ?? before ?? {};
    this.#set(key, { ...known, status: 'error', error, keyRefused });
  }

  /**
   * Asks for a stored key only at the usual address and where the vendor demands one. Examples:
   * "groq" without an address is checked, while at an address other than its official one it is
   * not, and the request goes out without this check.
   */
  async #lacksKey(vendor: LLMVendor, baseUrl: string): Promise<boolean> {
    const isUsualAddress = baseUrl === '' || baseUrl === officialBaseUrl(vendor);
    return isUsualAddress && !isApiKeyOptionalLlmVendor(vendor) && (await this.#api.hasApiKey(vendor)) === false;
  }

  async #keep(key: string): Promise<void> {
    try {
      // Fetched lists come last and so win over the settings' lists under the same key. Sending
      // those of the whole run covers lists that the followed settings do not know yet.
      await patchSettings(this.#api, { llm: { modelListCache: { ...this.#cache, ...this.#fetched } } });
    } catch (error) {
      // Read after the save, as the state may have changed meanwhile; one that is loading or
      // failed again does not get the note.
      const state = this.#states[key];
      if (state?.status === 'ready') this.#set(key, { ...state, persistError: errorMessageOf(error) });
    }
  }

  #set(key: string, state: ModelListSyncState): void {
    // The new object is in place before the event fires, so listeners read the new snapshot.
    this.#states = { ...this.#states, [key]: state };
    this.#changed.fire();
  }
}

export function useModelListSync(api: SyncApi, settings: AppSettings | undefined) {
  // The initializer runs once per mount, which keeps states and running requests across renders.
  const [lists] = useState(() => new ModelListSync(api));
  useEffect(() => {
    // Follows again when the settings object changes. The event fired there renders the component
    // anew but leaves the settings alone, so it does not loop.
    if (settings) lists.follow(settings);
  }, [lists, settings]);
  return { states: useSyncExternalStore(lists.subscribe, lists.getSnapshot), sync: lists.sync };
}
