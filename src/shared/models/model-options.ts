/*
 * Works out the model ids that a vendor offers and the list that one chat route shows.
 * catalogChatModelIds filters and sorts the active catalogue once for each vendor and keeps the
 * result; llmVendorModelOptions uses it where the vendor has a catalogue provider and otherwise
 * turns to VENDOR_PRESETS. chatRouteModelOptions works on lists that its caller hands in and adds
 * the selected model to them.
 */
import { activeModelCatalog, catalogProviderModels, type CatalogModel, type ModelCatalog } from './catalog.ts';
import { turnsModelDiscoveryOff, type ModelDiscoveryPolicy } from './provider-preset.ts';
import { VENDOR_PRESETS } from './vendor-presets.ts';
import {
  isLLMVendor,
  isOpenAICompatiblePresetVendor,
  isOpenAICompatibleVendor,
  vendorCatalogProviders,
  vendorHasCatalogProvider,
  type LLMVendor,
} from './vendors.ts';

// Which models a vendor offers for chat.

const chatModelIds = new WeakMap<ModelCatalog, Map<string, readonly string[]>>();

/** An agent needs text in, text out and tools. */
function isChatModel(model: CatalogModel): boolean {
  // A model without modalities gets two empty lists and so is left out. Support for tools must be
  // stated, and output of text plus images is refused as well.
  const { input = [], output = [] } = model.modalities ?? {};
  return (
    model.status !== 'deprecated' &&
    model.toolCall === true &&
    input.includes('text') &&
    output.length > 0 &&
    output.every((modality) => modality === 'text')
  );
}

/** Newest first. */
export function catalogChatModelIds(vendor: LLMVendor): readonly string[] {
  const catalog = activeModelCatalog();
  // The lists hang on the catalogue object itself, so a newly installed catalogue starts with none
  // and cannot be answered from an older one.
  const known = chatModelIds.get(catalog) ?? new Map<string, readonly string[]>();
  chatModelIds.set(catalog, known);
  let ids = known.get(vendor);
  if (!ids) {
    const met = new Map<string, CatalogModel>();
    for (const provider of vendorCatalogProviders(vendor)) {
      for (const [id, model] of Object.entries(catalogProviderModels(catalog, provider) ?? {})) {
        // The first provider that holds an id wins. As the chat filter runs later, an unfit entry
        // here also hides a fit one of the same id from a later provider.
        if (!met.has(id)) met.set(id, model);
      }
    }
    // Frozen because later calls get this same array. Dates are compared as text, so '2026-01'
    // comes before '2024', a model without a date comes last, and equal dates fall back to the id.
    ids = Object.freeze(
      [...met.values()]
        .filter(isChatModel)
        .toSorted((a, b) => compare(b.releaseDate ?? '', a.releaseDate ?? '') || compare(a.id, b.id))
        .map((model) => model.id),
    );
    known.set(vendor, ids);
  }
  return ids;
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

export function llmVendorModelOptions(vendor: LLMVendor): readonly string[] {
  if (vendorHasCatalogProvider(vendor)) return catalogChatModelIds(vendor);
  if (vendor === 'openai-compatible') return [];
  if (!isOpenAICompatiblePresetVendor(vendor)) {
    throw new Error(`LLM vendor ${vendor} has no catalog provider and no hand-picked model options`);
  }
  const { modelOptions } = VENDOR_PRESETS[vendor];
  if (!modelOptions) throw new Error(`LLM preset ${vendor} has no catalog provider and declares no modelOptions`);
  return modelOptions;
}

export function isModelAvailableForVendor(
  vendor: unknown,
  model: string,
  extraModelIds: readonly string[] = [],
): boolean {
  // The vendor is checked first: an unknown one gives false even if extraModelIds names the model,
  // and never reaches the throwing lookup.
  return isLLMVendor(vendor) && (extraModelIds.includes(model) || llmVendorModelOptions(vendor).includes(model));
}

/** Vendors that are asked for their models over the usual address. */
export function usesEndpointModelCatalogue(vendor: string): boolean {
  return vendor === 'openai' || isOpenAICompatibleVendor(vendor);
}

export interface ChatRouteModelQuery {
  vendorId: string;
  selectedModel: string;
  /** What the endpoint listed, when it was asked. */
  syncedOptions?: readonly string[];
  seed: { modelOptions: readonly string[] };
  modelDiscoveryPolicy?: ModelDiscoveryPolicy;
  isRetired?: (model: string) => boolean;
}

export function chatRouteModelOptions(query: ChatRouteModelQuery): string[] {
  const { vendorId, syncedOptions, modelDiscoveryPolicy, isRetired } = query;
  const knowsOnlyEndpoint =
    !vendorHasCatalogProvider(vendorId) &&
    usesEndpointModelCatalogue(vendorId) &&
    !turnsModelDiscoveryOff(modelDiscoveryPolicy);
  // While such an endpoint has no synced list, the seed is held back and the selected model stands
  // alone. An empty synced list still counts as an answer and does not bring the seed back.
  const offered = syncedOptions ?? (knowsOnlyEndpoint ? [] : query.seed.modelOptions);
  const selected = query.selectedModel.trim();
  // A selected model that is already offered keeps its place; otherwise it goes first. The set
  // drops duplicates, and the filter below removes an empty selection, and a retired model even if
  // it is selected.
  const options = new Set(offered.includes(selected) ? offered : [selected, ...offered]);
  return [...options].filter((model) => model.trim() !== '' && !isRetired?.(model));
}
