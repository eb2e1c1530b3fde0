import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import { cachedModelList, llmModelListCacheKey, type ModelListAddress } from '../../../shared/models/model-list.ts';
import { turnsModelDiscoveryOff, type ModelDiscoveryPolicy } from '../../../shared/models/provider-preset.ts';
import { createLogger } from '../../logging/logger.ts';
import { listLlmModelsFromSettings, type ModelListOptions, type ModelListSettings } from './list-models.ts';

// Asks a route for its models when somebody meets one that is not known, once for each route and run.

export const MODEL_LIST_REFRESH_TTL_MS = 24 * 60 * 60 * 1000;

const log = createLogger('model-lists');
const probedRoutes = new Set<string>();

export function resetModelListProbeStateForTesting(): void {
  probedRoutes.clear();
}

export interface RouteListRefresh {
  settingsService: ModelListSettings & {
    patch(change: { llm: Pick<LlmSettings, 'modelListCache'> }): Promise<unknown>;
  };
  fetchOptions: ModelListOptions;
  address: ModelListAddress;
  now?: number;
  modelDiscoveryPolicy?: ModelDiscoveryPolicy;
}

/** Answers whether a new list was stored. */
export async function refreshRouteModelList(refresh: RouteListRefresh): Promise<boolean> {
  const { settingsService, address, modelDiscoveryPolicy, now = Date.now() } = refresh;
  const { vendor, baseUrl, credentialScope } = address;
  if (vendor === 'vertex-ai' || turnsModelDiscoveryOff(modelDiscoveryPolicy)) return false;

  const key = llmModelListCacheKey(vendor, baseUrl, credentialScope);
  const cached = cachedModelList(settingsService.get('llm').modelListCache, address);
  const age = now - Date.parse(cached?.fetchedAt ?? '');
  if (probedRoutes.has(key) || age < MODEL_LIST_REFRESH_TTL_MS) return false;
  probedRoutes.add(key);

  log.info('model list: asking %s: there is no usable catalogue entry for this route', vendor);
  const listing = await listLlmModelsFromSettings(
    settingsService,
    { ...address, modelDiscoveryPolicy },
    refresh.fetchOptions,
  );
  if (!listing.ok) {
    log.info('model list: %s did not answer (%s)', vendor, listing.error);
    return false;
  }
  const { endpoint, models, modelEntries, complete, fetchedAt } = listing;
  await settingsService.patch({
    llm: {
      modelListCache: {
        ...settingsService.get('llm').modelListCache,
        [key]: {
          vendor,
          ...(baseUrl && { baseUrl }),
          ...(credentialScope && { credentialScope }),
          endpoint,
          models,
          ...(modelEntries.length > 0 && { modelEntries }),
          ...(complete && { complete }),
          fetchedAt,
        },
      },
    },
  });
  return true;
}
