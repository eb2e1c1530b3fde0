/*
 * Turns stored, unchecked vendor settings into complete blocks and answers what a route needs from
 * them: its model, its image setting and its addresses. getLlmVendorSettings lays the stored
 * members over the vendor's defaults and passes the known ones through normalizers, which answer
 * undefined for what they reject; those members are then left out. The route helpers work on such
 * blocks and keep no state. Bad values are dropped or replaced by defaults, except an unknown wire
 * of the custom provider, which throws.
 */
import { isRecord } from '../is-record.ts';
import { isPositiveSafeInteger } from '../safe-integer.ts';
import {
  CUSTOM_PROVIDER_WIRES,
  LlmProviderSettingsError,
  type CustomProviderWire,
  type LlmSettings,
  type LlmVendorBlocks,
  type LlmVendorSettings,
} from './llm-settings.ts';
import type { ProviderPresetAddress } from './provider-preset.ts';
import { explicitLlmOutputTokenLimit, normalizeLlmContextWindow } from './token-limits.ts';
import { VENDOR_PRESETS } from './vendor-presets.ts';
import {
  DEFAULT_LLM_VENDOR,
  freshLlmVendors,
  isApiKeyOptionalLlmVendor,
  isOpenAICompatiblePresetVendor,
  type LLMVendor,
} from './vendors.ts';

// A vendor's settings block, made whole: whatever the file holds, readers find the members they need.

export const DEFAULT_THINKING_BUDGET_TOKENS = 8_000;

/**
 * Counted after trimming, for preset ids and model names alike; the two parts of an image key obey
 * it too.
 */
const PRESET_MODEL_LIMIT = 256;

/**
 * Spreading false adds nothing, so baseUrl exists only for preset vendors and wire only for the
 * custom provider.
 */
export function defaultBlock(vendor: LLMVendor): LlmVendorSettings {
  return {
    model: '',
    ...(isOpenAICompatiblePresetVendor(vendor) && { baseUrl: VENDOR_PRESETS[vendor].baseUrl }),
    ...(vendor === 'openai-compatible' && { wire: 'openai-chat' as const }),
    enableThinking: true,
    thinkingBudgetTokens: DEFAULT_THINKING_BUDGET_TOKENS,
  };
}

export function freshVendorBlocks(vendors: readonly LLMVendor[] = freshLlmVendors()): LlmVendorBlocks {
  return Object.fromEntries(vendors.map((vendor) => [vendor, defaultBlock(vendor)]));
}

/**
 * Anything but a positive safe integer gives the default: -1 becomes 8000.
 */
export function requestedLlmThinkingBudgetTokens(value: unknown): number {
  return isPositiveSafeInteger(value) ? value : DEFAULT_THINKING_BUDGET_TOKENS;
}

/**
 * Only undefined means the default wire. Null, an empty string or an unknown name throws, and that
 * error passes through getLlmVendorSettings to its caller.
 */
export function customProviderWire(value: unknown): CustomProviderWire {
  if (value === undefined) return 'openai-chat';
  const wire = CUSTOM_PROVIDER_WIRES.find((candidate) => candidate === value);
  if (!wire) {
    throw new LlmProviderSettingsError('llm.vendors.openai-compatible.wire', 'Custom provider wire is invalid');
  }
  return wire;
}

export function getLlmVendorSettings(
  vendors: Readonly<Record<string, unknown>> | undefined,
  vendor: LLMVendor,
): LlmVendorSettings {
  // The own-key check keeps inherited members of the record from being taken for a block.
  const found = vendors && Object.hasOwn(vendors, vendor) ? vendors[vendor] : undefined;
  const stored = isRecord(found) ? found : {};
  const defaults = defaultBlock(vendor);
  // Worked out before the block because the mark that the user set it holds only beside a valid
  // limit: a limit of 0 with the mark true loses both.
  const outputTokenLimit = explicitLlmOutputTokenLimit(stored.outputTokenLimit);
  // The order matters: stored members cover the defaults, then the checked ones cover the stored.
  // Members not named here pass through unchecked, while a rejected one becomes undefined, which
  // hides the stored value until withoutAbsent removes the key.
  const block = {
    ...defaults,
    ...stored,
    model: typeof stored.model === 'string' ? stored.model : defaults.model,
    // A form that was emptied means the vendor's own address, not the one used before.
    baseUrl: nonBlank(stored.baseUrl) ?? defaults.baseUrl,
    wire: vendor === 'openai-compatible' ? customProviderWire(stored.wire) : undefined,
    enableThinking: typeof stored.enableThinking === 'boolean' ? stored.enableThinking : defaults.enableThinking,
    thinkingBudgetTokens: requestedLlmThinkingBudgetTokens(stored.thinkingBudgetTokens),
    presetModels: vendor === 'openai-compatible' ? normalizeLlmPresetModels(stored.presetModels) : undefined,
    outputTokenLimit,
    outputTokenLimitSetByUser:
      outputTokenLimit !== undefined && stored.outputTokenLimitSetByUser === true ? (true as const) : undefined,
    contextWindow: normalizeLlmContextWindow(stored.contextWindow),
    catalogModel: normalizeLlmCatalogModel(stored.catalogModel),
    imageInput: normalizeLlmImageInput(stored.imageInput),
    vertexProject: text(stored.vertexProject),
    vertexLocation: text(stored.vertexLocation),
  };
  return withoutAbsent(block);
}

/**
 * Trims ids and models and drops pairs where either is blank or too long: { ' acme ': ' m ',
 * blank: ' ' } becomes { acme: 'm' }. If two ids are equal after trimming, the later one wins.
 * Nothing left gives undefined, not an empty record.
 */
export function normalizeLlmPresetModels(value: unknown): Record<string, string> | undefined {
  if (!isRecord(value)) return undefined;
  const kept = Object.entries(value).flatMap(([preset, model]) => {
    const entry = [preset.trim(), typeof model === 'string' ? model.trim() : ''] as const;
    // The pair is wrapped once more because flatMap takes off one level.
    return entry.every((part) => part !== '' && part.length <= PRESET_MODEL_LIMIT) ? [entry] : [];
  });
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

/**
 * Needs a provider, a slash and a name, without white space inside. Only the first slash divides,
 * so 'a/b/c' passes and '/m' does not.
 */
export function normalizeLlmCatalogModel(value: unknown): string | undefined {
  const reference = typeof value === 'string' ? value.trim() : '';
  return reference.length <= 300 && /^[^\s/]+\/\S+$/.test(reference) ? reference : undefined;
}

/**
 * Arguments come model first, but the key holds the scope first. JSON quoting keeps two different
 * pairs from giving the same key, whatever characters they contain. Stored settings are found by
 * this exact text, so a change of form loses them.
 */
export function llmImageInputKey(model: string, routeScope = ''): string {
  return JSON.stringify([routeScope.trim(), model.trim()]);
}

/**
 * Keys in another form are dropped, not rewritten. A stored false is an answer and stays.
 */
export function normalizeLlmImageInput(value: unknown): Record<string, boolean> | undefined {
  if (!isRecord(value)) return undefined;
  const kept = Object.entries(value).filter((entry) => isImageInputKey(entry[0]) && typeof entry[1] === 'boolean');
  return kept.length > 0 ? (Object.fromEntries(kept) as Record<string, boolean>) : undefined;
}

/**
 * Accepts a key only if building it again from its parts gives the same text. '["p", "m"]' parses,
 * but comes back without the blank and is refused. The scope may be empty, the model may not.
 */
function isImageInputKey(key: string): boolean {
  let parts: unknown;
  try {
    parts = JSON.parse(key);
  } catch {
    return false;
  }
  if (!Array.isArray(parts) || parts.length !== 2) return false;
  const [scope, model] = parts as unknown[];
  if (typeof scope !== 'string' || typeof model !== 'string' || model.trim() === '') return false;
  return Math.max(scope.length, model.length) <= PRESET_MODEL_LIMIT && key === llmImageInputKey(model, scope);
}

/** What the user said about images for this model on this route, if anything. */
export function llmRouteImageInput(block: LlmVendorSettings, model: string, routeScope?: string): boolean | undefined {
  const key = llmImageInputKey(model, routeScope);
  // Undefined means that nothing was said, so callers must keep it apart from false.
  return block.imageInput && Object.hasOwn(block.imageInput, key) ? block.imageInput[key] : undefined;
}

/**
 * With a preset, only that preset's own model counts; one without an entry gives '' and does not
 * fall back to block.model.
 */
export function llmRouteModel(block: LlmVendorSettings, presetId?: string): string {
  const preset = presetId?.trim();
  if (!preset) return block.model;
  return block.presetModels && Object.hasOwn(block.presetModels, preset) ? (block.presetModels[preset] ?? '') : '';
}

/** The provider preset that chat goes through, if any. */
export function activeProviderPresetId(
  llm: Pick<LlmSettings, 'provider' | 'marketplaceProviderPresetId'>,
): string | undefined {
  // A stored preset id has no effect while another provider is chosen, and a blank one counts as
  // none.
  return llm.provider === 'openai-compatible' ? llm.marketplaceProviderPresetId?.trim() || undefined : undefined;
}

/**
 * An empty override falls back to the model of the route. The block is read first, so an unknown
 * wire throws even when an override is given.
 */
export function activeLlmRouteModel(
  llm: Pick<LlmSettings, 'provider' | 'vendors' | 'marketplaceProviderPresetId'>,
  override?: string,
): string {
  const block = getLlmVendorSettings(llm.vendors, llm.provider ?? DEFAULT_LLM_VENDOR);
  return (override || llmRouteModel(block, activeProviderPresetId(llm))).trim();
}

export function canUseLlmVendorWithoutApiKey(vendor: LLMVendor, block: Pick<LlmVendorSettings, 'baseUrl'>): boolean {
  // ollama has a default address and passes at once; openai-compatible has none and needs one from
  // the user.
  return isApiKeyOptionalLlmVendor(vendor) && nonBlank(block.baseUrl) !== undefined;
}

/** All addresses that model calls may go to, for the network rules of sandboxed commands. */
export function llmRouteBaseUrls(settings: {
  vendors: Readonly<Record<string, Partial<LlmVendorSettings> | undefined>>;
  marketplaceProviderPresetId?: string;
  installedProviderPresets: readonly ProviderPresetAddress[];
}): string[] {
  const presetId = settings.marketplaceProviderPresetId?.trim();
  const preset = settings.installedProviderPresets.find((candidate) => candidate.providerId === presetId);
  // Blocks are taken as passed, with no defaults filled in. The preset's address counts whichever
  // provider is active.
  const urls = [...Object.values(settings.vendors).map((block) => block?.baseUrl), preset?.baseUrl];
  return [...new Set(urls.flatMap((url) => nonBlank(url)?.trim() ?? []))];
}

/** Two sections with the same signature reach the same endpoints. */
export function llmRouteBaseUrlSignature(
  llm: Pick<LlmSettings, 'vendors' | 'marketplaceProviderPresetId'>,
  installedProviderPresets: readonly ProviderPresetAddress[],
): string {
  const { vendors, marketplaceProviderPresetId } = llm;
  // Sorted because the order of the blocks follows the order of their keys, which says nothing
  // about the endpoints.
  return llmRouteBaseUrls({ vendors, marketplaceProviderPresetId, installedProviderPresets }).toSorted().join('|');
}

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
/**
 * Hands the value back untrimmed; callers that compare addresses trim it themselves.
 */
const nonBlank = (value: unknown) => (typeof value === 'string' && value.trim() !== '' ? value : undefined);

/**
 * Removes undefined only: null, false, 0 and '' stay. The copy is shallow.
 */
function withoutAbsent<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}
