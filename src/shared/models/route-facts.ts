/*
 * Gathers the facts of a chat route by settling its address and model first, then handing the same
 * route to one resolver per fact. llmRouteCatalogAddress supplies the address for both the facts
 * and the retirement verdict, so both read the same cached list. User settings, the endpoint's
 * list entry and the catalogue name go to the resolvers side by side, and they decide which wins.
 * supportsVision then answers from the finished facts.
 */
import { activeModelCatalog } from './catalog.ts';
import { lookupCatalogModel } from './catalog-lookup.ts';
import type { LlmSettings } from './llm-settings.ts';
import {
  resolveInputModalities,
  resolveReasoningSupport,
  resolveToolCallSupport,
  type InputModalities,
  type ReasoningSupport,
  type ToolCallSupport,
} from './model-capabilities.ts';
import {
  resolveModelContextWindow,
  resolveOutputTokenLimit,
  validTokenCount,
  type ModelContextWindow,
  type OutputTokenLimit,
} from './model-limits.ts';
import { cachedModelList, cachedModelListEntry, type ModelListAddress, type ReportedPricing } from './model-list.ts';
import { resolveModelRetirement, type RetirementVerdict } from './model-retirement.ts';
import type { ProviderPresetAddress } from './provider-preset.ts';
import { requestedLlmOutputTokenLimit } from './token-limits.ts';
import {
  activeLlmRouteModel,
  activeProviderPresetId,
  getLlmVendorSettings,
  llmRouteImageInput,
} from './vendor-settings.ts';

// Everything known of the model that answers the chat, each fact with where it came from.

export interface RouteModelFacts extends ModelContextWindow {
  model: string;
  baseUrl?: string;
  /** The catalogue entry that the user named for this endpoint. */
  catalogModel?: string;
  /** That name, when the catalogue has no such entry: then nothing is known from the catalogue. */
  unresolvedCatalogModel?: string;
  /**
   * The ceiling that the endpoint's list reports, whereas output is the limit resolved from the
   * request and all that is known.
   */
  maxOutputTokens?: number;
  reportedPricing?: ReportedPricing;
  output: OutputTokenLimit;
  /**
   * Like the optional facts below, this is absent when its resolver found nothing, which is not
   * the same as a no.
   */
  inputModalities?: InputModalities;
  toolCall?: ToolCallSupport;
  reasoning?: ReasoningSupport;
}

export type ChatRouteSettings = Pick<
  LlmSettings,
  'provider' | 'vendors' | 'marketplaceProviderPresetId' | 'modelListCache'
>;

export function llmRouteCatalogAddress(
  llm: ChatRouteSettings,
  installedPresets: readonly ProviderPresetAddress[],
): ModelListAddress {
  const vendor = llm.provider;
  const presetId = activeProviderPresetId(llm);
  // An active preset takes its address only from the installed presets. If it is not among them
  // there is no address, and the vendor block's own is not used in its place.
  const baseUrl = presetId
    ? installedPresets.find((preset) => preset.providerId === presetId)?.baseUrl
    : getLlmVendorSettings(llm.vendors, vendor).baseUrl;
  // Vertex AI never carries a base URL, and one of mere spaces counts as none. The scope is set
  // whenever a preset is active, even if its address was not found.
  return {
    vendor,
    ...(vendor !== 'vertex-ai' && baseUrl?.trim() && { baseUrl: baseUrl.trim() }),
    ...(presetId && { credentialScope: presetId }),
  };
}

export function resolveRouteModelRetirement(
  llm: ChatRouteSettings,
  installedPresets: readonly ProviderPresetAddress[],
  modelOverride?: string,
): RetirementVerdict | undefined {
  const address = llmRouteCatalogAddress(llm, installedPresets);
  return resolveModelRetirement({
    vendor: address.vendor,
    baseUrl: address.baseUrl,
    model: activeLlmRouteModel(llm, modelOverride),
    listing: cachedModelList(llm.modelListCache, address),
  });
}

export function resolveContextWindowForRoute(
  llm: ChatRouteSettings,
  installedPresets: readonly ProviderPresetAddress[],
  modelOverride?: string,
): RouteModelFacts {
  const address = llmRouteCatalogAddress(llm, installedPresets);
  const { vendor, baseUrl, credentialScope } = address;
  const model = activeLlmRouteModel(llm, modelOverride);
  const block = getLlmVendorSettings(llm.vendors, vendor);
  // The entry is sought under the full address, so a list from another endpoint does not answer
  // for this one. Vertex AI goes without.
  const entry = vendor === 'vertex-ai' ? undefined : cachedModelListEntry(llm.modelListCache, { ...address, model });
  // The name was given for the block's own model; another model on the same endpoint is another model.
  const catalogModel = !credentialScope && model === block.model.trim() ? block.catalogModel : undefined;
  // Every resolver below spreads this object. Changing a field for only one of them would mix
  // facts of two different models.
  const route = { vendor, model, catalogModel, baseUrl };

  // Checked before use, so a count that is not valid neither limits the output nor appears in the
  // result.
  const maxOutputTokens = validTokenCount(entry?.maxOutputTokens);
  const facts: RouteModelFacts = {
    ...resolveModelContextWindow({ ...route, configured: block.contextWindow, reported: entry?.contextLength }),
    model,
    output: resolveOutputTokenLimit({
      ...route,
      requested: requestedLlmOutputTokenLimit(block),
      reported: maxOutputTokens,
    }),
  };
  const inputModalities = resolveInputModalities({
    ...route,
    imageInput: llmRouteImageInput(block, model, credentialScope),
    reported: entry?.inputModalities,
  });
  const toolCall = resolveToolCallSupport({ ...route, reported: entry?.supportedParameters });
  const reasoning = resolveReasoningSupport({ ...route, reported: entry });
  // Optional facts are added only when they hold something, so their keys are missing rather than
  // undefined. A catalogue name that leads to no entry is returned twice, as catalogModel and as
  // unresolvedCatalogModel.
  return {
    ...facts,
    ...(baseUrl && { baseUrl }),
    ...(catalogModel && { catalogModel }),
    ...(catalogModel &&
      !lookupCatalogModel(activeModelCatalog(), catalogModel) && { unresolvedCatalogModel: catalogModel }),
    ...(maxOutputTokens && { maxOutputTokens }),
    ...(entry?.pricing && { reportedPricing: entry.pricing }),
    ...(inputModalities && { inputModalities }),
    ...(toolCall && { toolCall }),
    ...(reasoning && { reasoning }),
  };
}

export function supportsVision(
  vendor: string,
  model: string,
  facts?: Pick<RouteModelFacts, 'inputModalities'>,
): boolean {
  // A blank model sees nothing, whatever the facts say.
  if (model.trim() === '') return false;
  // Facts without modalities mean unknown and give false. The catalogue is asked only when no
  // facts were passed, because it could contradict what was resolved for a proxy.
  const modalities = facts ? facts.inputModalities : resolveInputModalities({ vendor, model });
  return modalities?.input.includes('image') ?? false;
}
