/*
 * Turns the stored model settings into one FallbackProvider that a conversation can stream
 * through. An active subscription runtime goes to the factory in the deps. Otherwise the route
 * comes from the vendor settings or an installed provider preset, its key is fetched, and a vendor
 * provider is built over a fetch made for that endpoint. Both paths answer null when something
 * they need is absent, and an exception on either is logged and becomes null too. Fallback keys
 * are not read here: FallbackProvider receives a lookup for them.
 */
import type { LlmSettings } from '../../shared/models/llm-settings.ts';
import { providerPresetSecretKey, type ProviderPresetAddress } from '../../shared/models/provider-preset.ts';
import {
  activeLlmRouteModel,
  activeProviderPresetId,
  canUseLlmVendorWithoutApiKey,
  getLlmVendorSettings,
} from '../../shared/models/vendor-settings.ts';
import { llmVendorSecretKey } from '../../shared/models/vendors.ts';
import {
  subscriptionAcceptsModelOverride,
  type SubscriptionRuntimeSelection,
} from '../../shared/subscription-runtimes.ts';
import { createLogger } from '../logging/logger.ts';
import type { FetchFunction } from '../permissions/network/safe-fetch.ts';
import { type FallbackChainEntry, FallbackProvider } from './fallback.ts';
import { buildProviderFetch } from './fetch.ts';
import { createVendorProvider } from './provider-lazy.ts';
import type { LlmProvider, VendorProviderConfig } from './provider.ts';

const log = createLogger('models');

/**
 * `fallback` is passed only when an override changed the model; it then holds the selection as
 * configured.
 */
export type SubscriptionProviderFactory = (
  selection: SubscriptionRuntimeSelection,
  fallback?: SubscriptionRuntimeSelection,
) => LlmProvider | null | Promise<LlmProvider | null>;

/** The part of the settings service that a route is read from. */
export interface ModelRouteSettings {
  get(section: 'llm'): LlmSettings;
  get(section: 'marketplace'): { installedProviderPresets?: readonly ProviderPresetAddress[] };
  getSecret(key: string): Promise<string | null | undefined>;
}

export interface LoopProviderDeps {
  settingsService: ModelRouteSettings;
  subscriptionProviderFactory?: SubscriptionProviderFactory;
  llmFetch?: FetchFunction;
  networkFetch?: FetchFunction;
  modelOverride?: string;
}

/** The provider that a conversation streams through, or null when the settings do not lead to a model. */
export async function resolveLoopProvider(
  deps: LoopProviderDeps,
  { fallbackEnabled = true }: { fallbackEnabled?: boolean } = {},
): Promise<FallbackProvider | null> {
  try {
    const llm = deps.settingsService.get('llm');
    // Both awaits are needed: returning the bare promise would let a rejection leave the function
    // without reaching the catch.
    return llm.activeChatRuntime?.kind === 'subscription'
      ? await subscriptionProvider(deps, llm.activeChatRuntime, fallbackEnabled)
      : await routeProvider(deps, llm, fallbackEnabled);
  } catch (error) {
    log.warn({ err: error }, 'no model provider could be built from the settings');
    return null;
  }
}

async function subscriptionProvider(
  { subscriptionProviderFactory, modelOverride }: LoopProviderDeps,
  configured: SubscriptionRuntimeSelection,
  fallbackEnabled: boolean,
): Promise<FallbackProvider | null> {
  // An override that the runtime does not accept is ignored, and the configured model stays.
  const overridden = modelOverride && subscriptionAcceptsModelOverride(configured);
  const selection = overridden ? { ...configured, model: modelOverride } : configured;
  // With model "a" configured and "b" as override, "b" is selected and "a" is the fallback. An
  // override equal to the configured model leaves nothing to fall back to.
  const fallback = fallbackEnabled && selection.model !== configured.model ? configured : undefined;
  const provider = await subscriptionProviderFactory?.(selection, fallback);
  const runtime = provider?.subscriptionRuntime;
  // The factory's answer counts only if it reports exactly the requested provider and model, so a
  // provider for another model is never passed off as the selected one.
  if (!provider || runtime?.provider !== selection.provider || runtime.model !== selection.model) return null;
  return new FallbackProvider(provider, [], async () => '');
}

async function routeProvider(
  { settingsService, llmFetch, networkFetch, modelOverride }: LoopProviderDeps,
  llm: LlmSettings,
  fallbackEnabled: boolean,
): Promise<FallbackProvider | null> {
  if (llm.retiredProvider) return null;
  const vendor = llm.provider;
  const block = getLlmVendorSettings(llm.vendors, vendor);
  const presetId = activeProviderPresetId(llm);
  const presets = presetId ? (settingsService.get('marketplace').installedProviderPresets ?? []) : [];
  const preset = presets.find(({ providerId }) => providerId === presetId);
  // A selected preset that is not installed ends the route. Going on would pair the vendor block's
  // address and key with a choice the user did not make.
  if (presetId && !preset) return null;

  // A missing secret becomes an empty string, which the key check below treats as no key.
  const secretOf = async (key: string) => (await settingsService.getSecret(key)) ?? '';
  const apiKey = await secretOf(preset ? providerPresetSecretKey(preset.providerId) : llmVendorSecretKey(vendor));
  const baseUrl = preset ? preset.baseUrl : block.baseUrl;
  // A preset must say `requiresApiKey: false` outright and have an address that is not blank; an
  // undefined flag still demands a key.
  const mayGoWithoutKey = preset
    ? preset.requiresApiKey === false && preset.baseUrl.trim() !== ''
    : canUseLlmVendorWithoutApiKey(vendor, block);
  // Vertex is judged by its project, from the settings or the environment, and an empty key does
  // not stop it.
  if (vendor === 'vertex-ai') {
    if (!(block.vertexProject || process.env.GOOGLE_CLOUD_PROJECT || process.env.GCLOUD_PROJECT)) return null;
  } else if (!apiKey && !mayGoWithoutKey) {
    return null;
  }
  const model = activeLlmRouteModel(llm, modelOverride);
  if (!model) return null;

  // Serves the primary and is handed to FallbackProvider as well, so a config built through it
  // gets a fetch for its own vendor and address.
  const createLoopProvider = (config: VendorProviderConfig): LlmProvider => {
    const { vendor: target, baseUrl: address, providerMetadata } = config;
    const fetch = buildProviderFetch({ vendor: target, baseUrl: address, providerMetadata, llmFetch, networkFetch });
    return createVendorProvider({ ...config, fetch });
  };
  const primary = createLoopProvider({
    vendor,
    apiKey,
    model,
    ...(baseUrl && { baseUrl }),
    ...(vendor === 'openai-compatible' && !preset && { wire: block.wire }),
    ...vertexAddress(block),
    ...(preset && { providerMetadata: preset }),
  });
  const chain = fallbackEnabled ? fallbackChain(llm, preset !== undefined) : [];
  return new FallbackProvider(primary, chain, (next) => secretOf(llmVendorSecretKey(next)), createLoopProvider);
}

/**
 * Keeps the configured order and drops entries without a provider or model. While a preset is
 * active, "openai-compatible" entries go too: "claude/a" followed by "openai-compatible/b" leaves
 * only "claude/a".
 */
function fallbackChain(llm: LlmSettings, usesPreset: boolean): FallbackChainEntry[] {
  return (llm.fallbackChain ?? [])
    .filter(({ provider, model }) => provider && model && !(usesPreset && provider === 'openai-compatible'))
    .map(({ provider, model }) => {
      // An entry names just provider and model; address, wire and Vertex fields come from that
      // vendor's own settings.
      const block = getLlmVendorSettings(llm.vendors, provider);
      return {
        provider,
        model,
        ...(block.baseUrl && { baseUrl: block.baseUrl }),
        ...(provider === 'openai-compatible' && { wire: block.wire }),
        ...vertexAddress(block),
      };
    });
}

/**
 * Empty values are left out altogether, so the config has no such key instead of an empty one.
 */
const vertexAddress = ({ vertexProject, vertexLocation }: { vertexProject?: string; vertexLocation?: string }) => ({
  ...(vertexProject && { vertexProject }),
  ...(vertexLocation && { vertexLocation }),
});
