/*
 * Builds the list of model names to offer for a vendor on a given route. The route settles the
 * preset, the preset or the vendor's settings settle the address, and the address picks the newest
 * matching list from the cache. That list, the seed options and a retirement check then go to
 * chatRouteModelOptions, which returns the names. The settings object is read anew at each call of
 * optionsFor.
 */
import type { LlmSettings, ProviderRoute } from './llm-settings.ts';
import { modelListEndpointFromBaseUrl } from './model-list-endpoint.ts';
import type { ModelListCacheEntry } from './model-list.ts';
import { chatRouteModelOptions, llmVendorModelOptions } from './model-options.ts';
import { resolveModelRetirement } from './model-retirement.ts';
import { turnsModelDiscoveryOff, type ProviderPresetAddress } from './provider-preset.ts';
import { officialBaseUrl } from './vendor-presets.ts';
import { activeProviderPresetId, defaultBlock, getLlmVendorSettings, llmRouteModel } from './vendor-settings.ts';
import type { LLMVendor } from './vendors.ts';

// The models that a picker offers for a vendor, on the route that its calls would take.

export type ModelPickerSettings = Pick<
  LlmSettings,
  'provider' | 'vendors' | 'marketplaceProviderPresetId' | 'modelListCache'
> & { installedProviderPresets: readonly ProviderPresetAddress[] };

export interface ModelPickerOptions {
  optionsFor: (vendor: LLMVendor, route?: Pick<ProviderRoute, 'marketplaceProviderPresetId'>) => string[];
}

export function createModelPickerOptions(llm: ModelPickerSettings): ModelPickerOptions {
  return {
    optionsFor(vendor, route) {
      // A route that is passed in decides alone, even when it names no preset: then the vendor's
      // own settings hold. Without a route, the active preset counts for the current provider and
      // for no other vendor.
      const presetId = route
        ? route.marketplaceProviderPresetId
        : vendor === llm.provider
          ? activeProviderPresetId(llm)
          : undefined;
      const preset = llm.installedProviderPresets.find((candidate) => candidate.providerId === presetId);
      // A preset that is not installed yields no models, since going on would offer those of
      // another address.
      if (presetId && !preset) return [];

      const block = getLlmVendorSettings(llm.vendors, vendor);
      const baseUrl = (preset?.baseUrl ?? block.baseUrl ?? defaultBlock(vendor).baseUrl)?.trim() || undefined;
      const listing = syncedListing(llm, vendor, presetId ?? '', baseUrl);
      const modelDiscoveryPolicy = preset?.modelDiscoveryPolicy;
      const mayUseListing = !turnsModelDiscoveryOff(modelDiscoveryPolicy) && (listing?.models.length ?? 0) > 0;
      return chatRouteModelOptions({
        vendorId: vendor,
        selectedModel: llmRouteModel(block, presetId),
        syncedOptions: mayUseListing ? listing?.models : undefined,
        seed: { modelOptions: preset?.modelOptions ?? llmVendorModelOptions(vendor) },
        modelDiscoveryPolicy,
        // Retirement is judged against the cached list even where the discovery policy keeps its
        // names out of the options.
        isRetired: (model) => resolveModelRetirement({ vendor, model, baseUrl, listing }) !== undefined,
      });
    },
  };
}

/** The newest list of this endpoint. Lists are kept by address as typed, which several spellings may share. */
function syncedListing(
  llm: ModelPickerSettings,
  vendor: LLMVendor,
  presetId: string,
  baseUrl: string | undefined,
): ModelListCacheEntry | undefined {
  const endpoint = endpointOf(baseUrl ?? officialBaseUrl(vendor));
  // An unreadable date counts as 0, so such an entry loses to one with a later valid date. On a
  // tie the entry that comes first in the cache stays.
  const fetchedAt = (entry: ModelListCacheEntry) => Date.parse(entry.fetchedAt) || 0;
  // An entry without a credentialScope takes it from the third line of its key. The scope must
  // equal the preset id, so a list fetched with one preset's key is not offered for another at the
  // same address.
  return Object.entries(llm.modelListCache ?? {})
    .filter(
      ([key, entry]) =>
        entry.vendor === vendor &&
        (entry.credentialScope ?? key.split('\n')[2] ?? '') === presetId &&
        entry.endpoint === endpoint,
    )
    .map(([, entry]) => entry)
    .reduce<ModelListCacheEntry | undefined>(
      (newest, entry) => (newest && fetchedAt(newest) >= fetchedAt(entry) ? newest : entry),
      undefined,
    );
}

function endpointOf(baseUrl: string | undefined): string | undefined {
  try {
    return baseUrl && modelListEndpointFromBaseUrl(baseUrl);
  } catch {
    return undefined; // an address that cannot be asked has no list
  }
}
