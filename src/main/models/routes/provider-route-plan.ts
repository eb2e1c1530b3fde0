/*
 * Turns a vendor with an optional model and route into a plan: which secret is needed, whether a
 * call can be made, and how the provider is built. The caller reads the secret under secretKey
 * itself and hands it to isConnected and build, so the plan holds none. The settings are read once
 * for planning and again inside build, and the two readings are compared before a provider is
 * created. A refusal comes back as null.
 */
import type { ProviderRoute } from '../../../shared/models/llm-settings.ts';
import type { ProviderPresetAddress } from '../../../shared/models/provider-preset.ts';
import { sameSystemSubagentRouteIdentity, systemSubagentRouteIdentity } from '../../../shared/models/provider-route.ts';
import {
  activeProviderPresetId,
  canUseLlmVendorWithoutApiKey,
  getLlmVendorSettings,
  llmRouteModel,
} from '../../../shared/models/vendor-settings.ts';
import { isLLMVendor } from '../../../shared/models/vendors.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';
import { buildProviderFetch } from '../fetch.ts';
import { createVendorProvider } from '../provider-lazy.ts';
import type { ModelRouteSettings, SubscriptionProviderFactory } from '../provider-loop.ts';
import type { LlmProvider } from '../provider.ts';

// The way to a model that was picked outside the chat. Between the pick, the plan and the call the settings may
// change; each step looks again, and a route that is no longer the one picked is not built.

export interface ProviderRouteDeps {
  settingsService: ModelRouteSettings;
  subscriptionProviderFactory?: SubscriptionProviderFactory;
  llmFetch?: FetchFunction;
  networkFetch?: FetchFunction;
}

export interface ProviderRoutePlan {
  /** Both are absent when a subscription answers. */
  secretKey?: string;
  route?: ProviderRoute;
  /**
   * Judges by what was read at planning time; the settings are not read again here.
   */
  isConnected(secret?: string | null): boolean;
  build(secret?: string | null): Promise<LlmProvider | null>;
}

export function resolveProviderRoute(
  deps: ProviderRouteDeps,
  vendor: string,
  model?: string,
  route?: ProviderRoute,
): ProviderRoutePlan | null {
  const llm = deps.settingsService.get('llm');
  // An empty model is given: the caller asks about the route alone.
  if (model === undefined && llm.activeChatRuntime?.kind === 'subscription') {
    const selection = llm.activeChatRuntime;
    // While a subscription runs the chat, a caller without a model must name it in the form
    // "subscription:" plus the provider; a plain vendor name gets no plan.
    if (vendor !== `subscription:${selection.provider}`) return null;
    return {
      isConnected: () => true,
      build: async () => (await deps.subscriptionProviderFactory?.(selection)) ?? null,
    };
  }
  if (!isLLMVendor(vendor)) return null;
  // Without a model the chat's own choice is used, which a retired provider rules out. With one,
  // even an empty one, the caller must bring the route.
  if (model === undefined ? llm.retiredProvider !== undefined : route === undefined) return null;

  // The chat's preset counts only for the chat's own vendor; a given model takes its preset from
  // the route instead.
  const chatPresetId = vendor === llm.provider ? activeProviderPresetId(llm) : undefined;
  const presetId = model === undefined ? chatPresetId : route?.marketplaceProviderPresetId;
  // Reads the settings afresh on each call, so build sees changes made since the plan.
  const current = () => {
    const presets = deps.settingsService.get('marketplace').installedProviderPresets ?? [];
    const { vendors } = deps.settingsService.get('llm');
    return {
      route: systemSubagentRouteIdentity({ vendors }, vendor, presets, presetId),
      preset: presets.find((candidate) => candidate.providerId === presetId),
      block: getLlmVendorSettings(vendors, vendor),
    };
  };

  const planned = current();
  const plannedRoute = planned.route;
  if (!plannedRoute || (vendor === 'openai-compatible' && plannedRoute.baseUrl === '')) return null;
  if (route && !sameSystemSubagentRouteIdentity(route, plannedRoute)) return null;

  // Kept as a string so that build can tell whether the preset's terms changed in between.
  const policy = presetPolicy(planned.preset);
  const mayGoWithoutKey = planned.preset
    ? planned.preset.requiresApiKey === false
    : canUseLlmVendorWithoutApiKey(vendor, planned.block);
  // Vertex AI is judged by its project alone, whatever the secret; elsewhere a missing key passes
  // only where none is required.
  const isConnected = (secret?: string | null) =>
    vendor === 'vertex-ai' ? Boolean(plannedRoute.vertexProject) : Boolean(secret) || mayGoWithoutKey;

  return {
    secretKey: plannedRoute.credentialScope,
    route: plannedRoute,
    isConnected,
    async build(secret) {
      const now = current();
      if (!now.route || !sameSystemSubagentRouteIdentity(now.route, plannedRoute)) return null;
      // The route may be the same while the preset's terms are not, so these are compared
      // separately.
      if (!isConnected(secret) || presetPolicy(now.preset) !== policy) return null;
      const { baseUrl, wire, vertexProject, vertexLocation } = now.route;
      const address = { ...(baseUrl && { baseUrl }), ...(now.preset && { providerMetadata: now.preset }) };
      const { llmFetch, networkFetch } = deps;
      // Only an undefined model falls back to the one in the settings; an empty string is passed
      // on as it is.
      return createVendorProvider({
        vendor,
        apiKey: secret ?? '',
        model: model ?? llmRouteModel(now.block, presetId),
        fetch: buildProviderFetch({ vendor, ...address, llmFetch, networkFetch }),
        ...address,
        ...(wire && { wire }),
        ...(vertexProject && { vertexProject }),
        ...(vertexLocation && { vertexLocation }),
      });
    },
  };
}

/**
 * Without a preset this gives "[null,null,null]", so a preset with any of these fields set that
 * appears or vanishes after planning shows as a change.
 */
const presetPolicy = (preset: ProviderPresetAddress | undefined) =>
  JSON.stringify([preset?.requiresApiKey, preset?.capabilities, preset?.trust]);
