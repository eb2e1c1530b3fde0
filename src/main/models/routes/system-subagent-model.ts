/*
 * Lists the models whose routes are connected and turns a stored reference into a provider, a
 * model and matching settings. Both paths go through resolveProviderRoute; resolving a reference
 * also requires that the model is still in the list, then reads the secret and builds. The
 * settings returned are a copy shaped for the chosen model, and the stored ones stay as they are.
 */
import type { LlmSettings, ProviderRoute, SystemSubagentModelRef } from '../../../shared/models/llm-settings.ts';
import { createModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import { sameSystemSubagentModel, systemSubagentRouteIdentity } from '../../../shared/models/provider-route.ts';
import { getLlmVendorSettings } from '../../../shared/models/vendor-settings.ts';
import { LLM_VENDORS, type LLMVendor } from '../../../shared/models/vendors.ts';
import { FallbackProvider } from '../fallback.ts';
import type { ModelRouteSettings } from '../provider-loop.ts';
import { resolveProviderRoute, type ProviderRouteDeps } from './provider-route-plan.ts';

// Models for the host's own agents: the permission reviewer, the one that writes summaries and the like.

export interface RouteModel {
  vendor: LLMVendor;
  model: string;
  route: ProviderRoute;
}

/** Every model that could be called right now, whatever answers the chat. */
export async function listConnectedRouteModels(settingsService: ModelRouteSettings): Promise<RouteModel[]> {
  const llm = settingsService.get('llm');
  const installedProviderPresets = settingsService.get('marketplace').installedProviderPresets ?? [];
  const picker = createModelPickerOptions({ ...llm, installedProviderPresets });
  // One candidate for each known vendor, and one more for each installed preset under
  // 'openai-compatible', so that vendor can occur several times with different routes. Those
  // without an identity are dropped.
  const routes = [
    ...LLM_VENDORS.map((vendor) => systemSubagentRouteIdentity(llm, vendor, installedProviderPresets)),
    ...installedProviderPresets.map(({ providerId }) =>
      systemSubagentRouteIdentity(llm, 'openai-compatible', installedProviderPresets, providerId),
    ),
  ].filter((route) => route !== null);

  const models = await Promise.all(
    routes.map(async (route) => {
      const { vendor } = route;
      // The empty model is not undefined: it steps past the chat's subscription and takes the
      // preset from the route given here.
      const plan = resolveProviderRoute({ settingsService }, vendor, '', route);
      // A missing secret does not end it yet, since isConnected also accepts routes that need no
      // key. An unconnected route adds an empty list, which flat() removes.
      if (!plan?.secretKey || !plan.isConnected(await settingsService.getSecret(plan.secretKey))) return [];
      return picker.optionsFor(vendor, route).map((model) => ({ vendor, model, route }));
    }),
  );
  return models.flat();
}

export async function resolveSystemSubagentModel(
  deps: ProviderRouteDeps,
  ref: SystemSubagentModelRef,
): Promise<{ provider: FallbackProvider; model: string; llmSettings: LlmSettings }> {
  const { settingsService } = deps;
  const plan = resolveProviderRoute(deps, ref.vendor, ref.model, ref.route);
  // Without a plan the list stays empty, and the call ends in the error below.
  const connected = plan?.secretKey ? await listConnectedRouteModels(settingsService) : [];
  // A reference may outlive its model: the route can still resolve while the picker no longer
  // offers that model there.
  const isOffered = connected.some((entry) => sameSystemSubagentModel(entry, ref));
  // The secret is read again here because the list keeps none. build may still answer null if the
  // route changed during the waits, and that ends in the same error.
  const provider = isOffered ? await plan?.build(await settingsService.getSecret(plan.secretKey!)) : null;
  if (!provider) throw new Error(`System subagent model is unavailable: ${ref.vendor}/${ref.model}`);
  return {
    provider: new FallbackProvider(provider, [], async () => ''),
    model: ref.model,
    llmSettings: systemSubagentLlmSettings(settingsService, ref),
  };
}

/** The settings as they would be if this model answered the chat. */
export function systemSubagentLlmSettings(
  settingsService: Pick<ModelRouteSettings, 'get'>,
  { vendor, model, route }: SystemSubagentModelRef,
): LlmSettings {
  // The retired mark belongs to the chat's former choice. Left in, it would make
  // resolveProviderRoute refuse these settings when it is asked without a model.
  const { retiredProvider: _retired, ...llm } = settingsService.get('llm');
  const block = getLlmVendorSettings(llm.vendors, vendor);
  // Without a preset this is undefined and overwrites the chat's own preset id below, so the
  // chat's preset does not leak into the subagent's settings.
  const presetId = route?.marketplaceProviderPresetId;
  return {
    ...llm,
    activeChatRuntime: { kind: 'api' },
    provider: vendor,
    marketplaceProviderPresetId: presetId,
    vendors: {
      ...llm.vendors,
      [vendor]: {
        ...block,
        model,
        ...(route && { baseUrl: route.baseUrl }),
        ...(route?.wire && { wire: route.wire }),
        ...(route?.vertexProject && { vertexProject: route.vertexProject }),
        ...(route?.vertexLocation && { vertexLocation: route.vertexLocation }),
        ...(presetId && { presetModels: { ...block.presetModels, [presetId]: model } }),
      },
    },
  };
}
