/*
 * Turns the settings, the names of stored keys, the subscriptions and the synced model lists into
 * provider rows, and answers questions about such a row. Building goes vendor by vendor and then
 * preset by preset, with the API half of a row worked out in one shared place. A row carries the
 * key of its model list, so that its models can later be looked up in the same lists. Nothing is
 * remembered between calls: changed facts show up when the rows are built again.
 */
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { PRESET_VENDOR_PREFIX } from '../../../../contract/types/settings.ts';
import type { LlmSettings } from '../../../../shared/models/llm-settings.ts';
import { cachedModelList, llmModelListCacheKey } from '../../../../shared/models/model-list.ts';
import {
  type ChatRouteModelQuery,
  chatRouteModelOptions,
  llmVendorModelOptions,
} from '../../../../shared/models/model-options.ts';
import { resolveModelRetirement } from '../../../../shared/models/model-retirement.ts';
import { type InstalledProviderPreset, turnsModelDiscoveryOff } from '../../../../shared/models/provider-preset.ts';
import {
  activeProviderPresetId,
  getLlmVendorSettings,
  llmRouteModel,
} from '../../../../shared/models/vendor-settings.ts';
import {
  isApiKeyOptionalLlmVendor,
  LLM_VENDORS,
  type LLMVendor,
  llmVendorLabel,
} from '../../../../shared/models/vendors.ts';
import type { SubscriptionRuntimeId } from '../../../../shared/subscription-runtimes.ts';
import {
  SUBSCRIPTION_RUNTIME_API_COUNTERPART,
  SUBSCRIPTION_RUNTIME_ROW_PARTNER,
} from '../../../../shared/subscription-runtime-descriptors.ts';
import { canListModels, type ModelListStates } from './model-list-sync.ts';
import type { SubscriptionProvider } from './subscription-status.ts';

/** One row of the list of providers: an API, a plan of the user, or both ways to one maker. */
export interface LlmConnection {
  /**
   * The vendor's own name, or the preset prefix plus the preset's provider id; these are the names
   * under which stored keys are looked up too.
   */
  id: string;
  label: string;
  /**
   * Preset rows bear "openai-compatible" here, just like the plain row of that vendor, so a
   * comparison needs presetId as well.
   */
  apiVendorId?: LLMVendor;
  /** Of "openai-compatible" alone: the installed preset that this row is. */
  presetId?: string;
  /**
   * Trimmed, and left out when blank.
   */
  baseUrl?: string;
  /**
   * Index into ModelListStates; absent when no list can be asked for.
   */
  modelListKey?: string;
  /**
   * The plan whose API counterpart is this row's vendor.
   */
  subscription?: SubscriptionProvider;
  /**
   * A further plan, whose row partner is the runtime that belongs to this vendor.
   */
  planSubscription?: SubscriptionProvider;
  /** The API has what it needs to be called. */
  apiConfigured: boolean;
}

export interface ConnectionFacts {
  settings: AppSettings;
  /**
   * Looked up by the modelListKey of a row.
   */
  lists: ModelListStates;
  /** By vendor, or by a preset's name among vendors. */
  storedKeys: ReadonlySet<string>;
  subscriptions: readonly SubscriptionProvider[];
}

/** What most people look for, in the order in which they may look. */
const FEATURED: readonly LLMVendor[] = [
  'claude',
  'openai',
  'gemini',
  'openrouter',
  'ollama',
  'lmstudio',
  'openai-compatible',
];

/**
 * The preset wins over the vendor, since preset rows have both. With presetId "p1" the result is
 * the prefix followed by "p1"; a row with neither gives an empty string.
 */
export const keyNameOf = ({ apiVendorId, presetId }: Pick<LlmConnection, 'apiVendorId' | 'presetId'>): string =>
  presetId ? PRESET_VENDOR_PREFIX + presetId : (apiVendorId ?? '');

/** Every provider there is. */
export function buildConnections(facts: ConnectionFacts): LlmConnection[] {
  const { settings, subscriptions } = facts;
  const { installedProviderPresets: presets } = settings.marketplace;
  // Gives undefined for a runtime that is not among the subscriptions, and the row then has no
  // such field.
  const planOf = (id: SubscriptionRuntimeId) => subscriptions.find(({ descriptor }) => descriptor.id === id);
  // The filter keeps a featured vendor from coming twice, which would give two rows the same id.
  const vendors = [...FEATURED, ...LLM_VENDORS.filter((vendor) => !FEATURED.includes(vendor))];
  const counterparts = Object.entries(SUBSCRIPTION_RUNTIME_API_COUNTERPART) as [SubscriptionRuntimeId, LLMVendor][];
  return [
    ...vendors.map((vendor): LlmConnection => {
      // The table leads from runtime to vendor, so it is searched backwards; of several runtimes
      // with the same counterpart the first is taken.
      const runtime = counterparts.find(([, counterpart]) => counterpart === vendor)?.[0];
      const subscription = runtime && planOf(runtime);
      const partner = SUBSCRIPTION_RUNTIME_ROW_PARTNER;
      // The second step of the same search: from the runtime found above to the plan that names it
      // as its partner.
      const plan = (Object.keys(partner) as (keyof typeof partner)[]).find((id) => partner[id] === runtime);
      const planSubscription = plan && planOf(plan);
      return {
        ...apiRoute(vendor, undefined, facts),
        id: vendor,
        label: llmVendorLabel(vendor),
        ...(subscription && { subscription }),
        ...(planSubscription && { planSubscription }),
      };
    }),
    ...presets.map((preset) => ({
      ...apiRoute('openai-compatible', preset, facts),
      id: PRESET_VENDOR_PREFIX + preset.providerId,
      label: preset.label,
      presetId: preset.providerId,
    })),
  ];
}

/**
 * Works out the API half of a row. A preset comes with the vendor "openai-compatible" and brings
 * its own address, key name and discovery policy.
 */
function apiRoute(vendor: LLMVendor, preset: InstalledProviderPreset | undefined, facts: ConnectionFacts) {
  const { settings, lists, storedKeys } = facts;
  const block = getLlmVendorSettings(settings.llm.vendors, vendor);
  // The vendor's address stands in when the preset has none at all; an empty string in the preset
  // is kept and counts as no address below.
  const baseUrl = (preset?.baseUrl ?? block.baseUrl)?.trim();
  const hasList = canListModels(vendor, baseUrl, preset?.modelDiscoveryPolicy);
  // Has to be the key under which ModelListSync files the list, or the row would not find its
  // models.
  const modelListKey = hasList ? llmModelListCacheKey(vendor, baseUrl, preset?.providerId) : undefined;
  const hasKey = storedKeys.has(preset ? PRESET_VENDOR_PREFIX + preset.providerId : vendor);
  // A list left over from before a failed fetch counts too, because the state keeps its options
  // after an error.
  const answers = modelListKey !== undefined && Boolean(lists[modelListKey]?.options?.length);

  // A stored key is the starting point, and one branch at most corrects it. The preset is tested
  // first because its vendor name alone would lead to another branch. Examples: a preset without a
  // stored key that requires none turns false into true; "azure-foundry" with a key but a blank
  // address turns true into false.
  let apiConfigured = hasKey;
  if (preset) apiConfigured ||= !preset.requiresApiKey;
  else if (vendor === 'vertex-ai') apiConfigured = Boolean(block.vertexProject?.trim());
  else if (vendor === 'azure-foundry') apiConfigured &&= Boolean(baseUrl);
  // A server of one's own needs no key, but nobody knows of it before it has answered once.
  else if (isApiKeyOptionalLlmVendor(vendor))
    apiConfigured = Boolean(baseUrl) && (answers || block.model.trim() !== '');

  return {
    apiVendorId: vendor,
    apiConfigured,
    ...(baseUrl && { baseUrl }),
    ...(modelListKey && { modelListKey }),
  };
}

/** Rows that are there without being looked for. */
export const isListed = (connection: LlmConnection): boolean =>
  connection.apiConfigured ||
  connection.presetId !== undefined ||
  connection.subscription !== undefined ||
  FEATURED.some((vendor) => vendor === connection.id);

/**
 * Vendor and preset must both agree, or the plain "openai-compatible" row and its presets would be
 * taken for one another. While a subscription answers the chat, no row matches.
 */
export const isChatConnection = (connection: LlmConnection, llm: LlmSettings): boolean =>
  llm.activeChatRuntime.kind === 'api' &&
  connection.apiVendorId === llm.provider &&
  connection.presetId === activeProviderPresetId(llm);

/**
 * Takes the vendor as a plain string; the other fields stay as chatRouteModelOptions wants them.
 */
export type ModelOptionsQuery = Omit<ChatRouteModelQuery, 'vendorId'> & { vendorId: string };
export const modelOptionsForVendor = (query: ModelOptionsQuery): string[] => chatRouteModelOptions(query);

/** The models that a connection offers, the chosen one among them. */
export function modelsOf(
  connection: LlmConnection,
  { settings, lists }: Pick<ConnectionFacts, 'settings' | 'lists'>,
  selected?: string,
): string[] {
  const { apiVendorId: vendor, presetId, baseUrl, modelListKey } = connection;
  // A row without an API has no models to offer here.
  if (!vendor) return [];
  const { llm, marketplace } = settings;
  const preset = marketplace.installedProviderPresets.find(({ providerId }) => providerId === presetId);
  // The list kept in the settings; it serves the retirement check below, while the options come
  // from the synced lists.
  const listing = cachedModelList(llm.modelListCache, {
    vendor,
    ...(baseUrl && { baseUrl }),
    ...(presetId && { credentialScope: presetId }),
  });
  // With discovery turned off in the preset, a synced list is ignored even if the row still has a
  // key for it.
  const synced =
    modelListKey && !turnsModelDiscoveryOff(preset?.modelDiscoveryPolicy) ? lists[modelListKey]?.options : undefined;
  // An undefined selection falls back to the saved model of the route, but an empty string is
  // passed on as it is, which lets a caller leave out the saved one. An empty synced list is not
  // handed over, and the seed comes from the preset or else from the vendor.
  return modelOptionsForVendor({
    vendorId: vendor,
    selectedModel: selected ?? llmRouteModel(getLlmVendorSettings(llm.vendors, vendor), presetId),
    ...(synced?.length && { syncedOptions: synced }),
    seed: { modelOptions: preset?.modelOptions ?? llmVendorModelOptions(vendor) },
    ...(preset?.modelDiscoveryPolicy && { modelDiscoveryPolicy: preset.modelDiscoveryPolicy }),
    // Any result other than undefined counts as retired.
    isRetired: (model) =>
      resolveModelRetirement({ vendor, model, ...(baseUrl && { baseUrl }), ...(listing && { listing }) }) !== undefined,
  });
}
