/*
 * Merges a partial change into a base of model settings and gives back a complete settings object.
 * The vendor blocks are merged first, then the provider and its preset are chosen, because the
 * provider needs a block and the fallback chain depends on the preset. The compaction choice is
 * resolved against the merged vendors. A value that does not hold gives way to the base, a default
 * or nothing, except that a lost compaction choice is kept as text.
 */
import { isRecord } from '../is-record.ts';
import { compactionModelSelection, isCompactionModelSelection } from '../models/compaction-model.ts';
import type {
  ActiveChatRuntime,
  LlmSettings,
  LlmVendorBlocks,
  SystemSubagentModelRef,
} from '../models/llm-settings.ts';
import { normalizePricingOverrides } from '../models/pricing-overrides.ts';
import type { ProviderPresetAddress } from '../models/provider-preset.ts';
import { isSystemSubagentModelRef, systemSubagentModelKey } from '../models/provider-route.ts';
import { freshVendorBlocks, getLlmVendorSettings } from '../models/vendor-settings.ts';
import { DEFAULT_LLM_VENDOR, isLLMVendor, type LLMVendor } from '../models/vendors.ts';
import { isSubscriptionRuntimeId } from '../subscription-runtimes.ts';
import { oneOf } from './keep-valid.ts';
import { normalizeModelListCache } from './model-list-cache.ts';

// The section of the model providers. A stored file and a change from a window are merged by the same rules.

export type LlmPatch = Partial<Omit<LlmSettings, 'vendors'>> & { vendors?: Record<string, object | undefined> };

export const SUBSCRIPTION_REASONING_SPEEDS = ['instant', 'medium', 'high'] as const;
export const isSubscriptionReasoningSpeed = oneOf(SUBSCRIPTION_REASONING_SPEEDS);

/**
 * Text over these two limits becomes an empty string and is not cut, as a shortened model name or
 * route could mean something else.
 */
const MAX_MODEL_TEXT = 1024;
const MAX_ROUTE_TEXT = 16_384;
const MAX_UNREADABLE_CHOICE = 200;

/**
 * The freeze is shallow: vendors, fallbackChain and the other nested values can still be changed,
 * and a spread of this object shares them.
 */
export const DEFAULT_LLM: Readonly<LlmSettings> = Object.freeze<LlmSettings>({
  activeChatRuntime: { kind: 'api' },
  provider: DEFAULT_LLM_VENDOR,
  vendors: freshVendorBlocks(),
  streamSmoothing: 'none',
  fallbackChain: [],
  compactionModelSelection: null,
  compactionModel: '',
  compactionModelRoute: '',
  modelListCache: {},
  pricingOverrides: [],
  pinnedModels: [],
  modelCatalogRefresh: 'auto',
  subscriptionReasoningSpeed: 'medium',
});

/**
 * Anything but a subscription with a known provider id becomes the api runtime. A model that is
 * blank after trimming is left out, since spreading an empty string adds no member.
 */
export function normalizeActiveChatRuntime(value: unknown): ActiveChatRuntime {
  if (!isRecord(value) || value.kind !== 'subscription' || !isSubscriptionRuntimeId(value.provider)) {
    return { kind: 'api' };
  }
  const model = typeof value.model === 'string' ? value.model.trim() : '';
  return { kind: 'subscription', provider: value.provider, ...(model && { model }) };
}

/** Without the list of installed presets, a preset's id is taken on trust: the load merges again once it knows them. */
export function mergeLlmPatch(
  base: LlmSettings,
  change: LlmPatch,
  installedPresets?: readonly ProviderPresetAddress[],
): LlmSettings {
  const patch = change as Readonly<Record<string, unknown>>;
  // A member that the patch owns wins even when it is undefined, which resets it: {
  // subscriptionReasoningSpeed: undefined } over 'high' gives the default 'medium'.
  // streamSmoothing and fallbackChain are read differently below and keep the base value then.
  const given = (member: keyof LlmSettings) => (Object.hasOwn(patch, member) ? patch[member] : base[member]);

  const vendors = mergeVendors(base.vendors, patch.vendors);
  const route = chooseProvider(base, patch, installedPresets);
  // The chosen provider may have no block yet. vendors is the new object from mergeVendors, so
  // adding one does not change base.vendors.
  vendors[route.provider] ??= getLlmVendorSettings(vendors, route.provider);

  const speed = given('subscriptionReasoningSpeed');
  // Members are listed one by one, so a new setting has to be added here or each merge loses it.
  return {
    activeChatRuntime: normalizeActiveChatRuntime(given('activeChatRuntime')),
    provider: route.provider,
    ...(route.presetId && { marketplaceProviderPresetId: route.presetId }),
    vendors,
    streamSmoothing: typeof patch.streamSmoothing === 'string' ? patch.streamSmoothing : base.streamSmoothing,
    fallbackChain: normalizeFallbackChain(patch.fallbackChain ?? base.fallbackChain, route.presetId !== undefined),
    ...mergeCompactionChoice(base, patch, vendors, installedPresets ?? []),
    modelListCache: normalizeModelListCache(given('modelListCache'), installedPresets),
    pricingOverrides: normalizePricingOverrides(given('pricingOverrides')),
    pinnedModels: normalizePinnedModels(given('pinnedModels')),
    modelCatalogRefresh: given('modelCatalogRefresh') === 'off' ? 'off' : 'auto',
    subscriptionReasoningSpeed: isSubscriptionReasoningSpeed(speed) ? speed : DEFAULT_LLM.subscriptionReasoningSpeed,
    // The notice about a provider that is gone stays until the user has chosen another.
    ...(base.retiredProvider && !route.wasChosen && { retiredProvider: base.retiredProvider }),
  };
}

function mergeVendors(base: LlmVendorBlocks, patch: unknown): LlmVendorBlocks {
  const merged: Record<string, unknown> = { ...base };
  // Vendors that are unknown in the patch are ignored, and a known one is merged onto its block
  // from base, not onto a bare object.
  for (const [vendor, change] of Object.entries(isRecord(patch) ? patch : {})) {
    if (isLLMVendor(vendor) && isRecord(change))
      merged[vendor] = mergeBlock(getLlmVendorSettings(base, vendor), change);
  }
  // Every known vendor goes through getLlmVendorSettings, including those the patch did not touch,
  // because base can come from an older merge.
  for (const vendor of Object.keys(merged)) {
    if (isLLMVendor(vendor)) merged[vendor] = getLlmVendorSettings(merged, vendor);
  }
  return merged as LlmVendorBlocks;
}

function mergeBlock(block: LlmVendorBlocks[string], change: Record<string, unknown>): Record<string, unknown> {
  const merged: Record<string, unknown> = { ...block, ...change };
  // The flag follows the limit: a change to 8000 sets it to true, a change to null clears it, and
  // a change without the member leaves it alone. It overrides a flag sent in the same change.
  if (Object.hasOwn(change, 'outputTokenLimit')) {
    merged.outputTokenLimitSetByUser = change.outputTokenLimit == null ? undefined : true;
  }
  // These two maps are merged by entry, so changing one model keeps the others. Other nested
  // values are replaced whole by the spread above.
  for (const map of ['presetModels', 'imageInput'] as const) {
    if (isRecord(change[map])) merged[map] = { ...block[map], ...change[map] };
  }
  return merged;
}

interface ProviderChoice {
  provider: LLMVendor;
  presetId?: string;
  /** The patch itself named this provider, and it holds. */
  wasChosen: boolean;
}

/**
 * Only openai-compatible can carry a preset; for other vendors a preset id is ignored and so drops
 * out of the merged settings. An unknown provider in the patch counts as not named, and the base
 * provider stays.
 */
function chooseProvider(
  base: LlmSettings,
  patch: Readonly<Record<string, unknown>>,
  installedPresets: readonly ProviderPresetAddress[] | undefined,
): ProviderChoice {
  const named = isLLMVendor(patch.provider) ? patch.provider : undefined;
  const provider = named ?? base.provider;
  if (provider !== 'openai-compatible') return { provider, wasChosen: named !== undefined };
  // A patch that owns the member decides even with undefined, which removes the preset. A patch
  // without it keeps the preset of base.
  const source = Object.hasOwn(patch, 'marketplaceProviderPresetId') ? patch : base;
  const wanted = source.marketplaceProviderPresetId;
  if (typeof wanted !== 'string' || wanted === '') return { provider, wasChosen: named !== undefined };
  const presetId = wanted.trim();
  const isInstalled = !installedPresets || installedPresets.some((preset) => preset.providerId === presetId);
  // Without its preset, the vendor's own block would send the conversation to an endpoint that nobody chose.
  if (presetId === '' || !isInstalled) return { provider: DEFAULT_LLM_VENDOR, wasChosen: false };
  return { provider, presetId, wasChosen: named !== undefined };
}

/**
 * Entries are rebuilt from provider and model alone, and malformed ones are dropped. While a
 * preset is in use, openai-compatible entries are dropped too.
 */
function normalizeFallbackChain(stored: unknown, usesPreset: boolean): LlmSettings['fallbackChain'] {
  if (!Array.isArray(stored)) return [];
  return stored.flatMap((entry: unknown) => {
    if (!isRecord(entry) || !isLLMVendor(entry.provider) || typeof entry.model !== 'string') return [];
    const { provider, model } = entry;
    return usesPreset && provider === 'openai-compatible' ? [] : [{ provider, model }];
  });
}

type CompactionChoice = Pick<LlmSettings, 'compactionModelSelection' | 'compactionModel' | 'compactionModelRoute'>;

function mergeCompactionChoice(
  base: LlmSettings,
  patch: Readonly<Record<string, unknown>>,
  vendors: LlmVendorBlocks,
  installedPresets: readonly ProviderPresetAddress[],
): CompactionChoice {
  // The selection and its route are copied, so the result shares neither with the patch or base.
  // The older text fields are emptied, leaving one source for the choice.
  const chosen = (selection: SystemSubagentModelRef | null): CompactionChoice => ({
    compactionModelSelection: selection && {
      ...selection,
      model: selection.model.trim(),
      ...(selection.route && { route: { ...selection.route } }),
    },
    compactionModel: '',
    compactionModelRoute: '',
  });
  // A selection in the patch comes first, then older text in the patch, then the selection of
  // base. Null counts as a selection; only undefined leads on to the text fields.
  const selection = Object.hasOwn(patch, 'compactionModelSelection')
    ? patch.compactionModelSelection
    : Object.hasOwn(patch, 'compactionModel')
      ? undefined
      : base.compactionModelSelection;
  if (selection !== undefined) {
    if (isCompactionModelSelection(selection)) return chosen(selection);
    // Kept by its text alone, so that the user sees which choice was lost.
    return { compactionModel: JSON.stringify(selection).slice(0, MAX_UNREADABLE_CHOICE), compactionModelRoute: '' };
  }
  const older = {
    compactionModel: boundedText(patch.compactionModel ?? base.compactionModel, MAX_MODEL_TEXT),
    compactionModelRoute: boundedText(patch.compactionModelRoute ?? base.compactionModelRoute, MAX_ROUTE_TEXT),
  };
  // Text that resolves is turned into a selection. Text that does not is kept as it is, so a later
  // merge with more presets can try again.
  const resolved = compactionModelSelection({ vendors, ...older }, installedPresets);
  return resolved.unavailableLabel === undefined ? chosen(resolved.model) : older;
}

const boundedText = (value: unknown, maxLength: number) =>
  typeof value === 'string' && value.length <= maxLength ? value : '';

function normalizePinnedModels(stored: unknown): SystemSubagentModelRef[] {
  if (!Array.isArray(stored)) return [];
  // A Map keeps the first position but the last value: for A, B and a second A, the result is the
  // second A, then B.
  const pinned = stored.filter(isSystemSubagentModelRef);
  return [...new Map(pinned.map((model) => [systemSubagentModelKey(model), model])).values()];
}
