/*
 * Works out from the saved settings what answers chat, or why nothing can. The two functions go
 * together: providerHasCredentials does the asynchronous lookup, and its result is handed to
 * resolveActiveChatRuntime, which is synchronous. Neither calls a provider, so a stored key counts
 * without being tried.
 */
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import { providerPresetSecretKey } from '../../../shared/models/provider-preset.ts';
import {
  activeLlmRouteModel,
  activeProviderPresetId,
  canUseLlmVendorWithoutApiKey,
  getLlmVendorSettings,
} from '../../../shared/models/vendor-settings.ts';
import { type LLMVendor, llmVendorSecretKey } from '../../../shared/models/vendors.ts';
import type { SubscriptionRuntimeId } from '../../../shared/subscription-runtimes.ts';
import type { SettingsService } from '../../settings/settings-service.ts';

/** What answers chat, or what is missing for it. */
export type ActiveChatRuntimeAnswer =
  | { kind: 'subscription'; provider: SubscriptionRuntimeId; model: string | null }
  | { kind: 'api'; vendor: LLMVendor; model: string; marketplaceProviderPresetId?: string }
  | { kind: 'none'; reason: 'retired-provider' | 'no-connected-provider' | 'no-model-selected' };

export function resolveActiveChatRuntime(llm: LlmSettings, hasCredentials: boolean): ActiveChatRuntimeAnswer {
  const { activeChatRuntime, provider: vendor } = llm;
  // A subscription is settled first, so a retired provider or a missing key cannot stand in its
  // way. A blank model becomes null: '  ' gives null, ' a ' gives 'a'.
  if (activeChatRuntime.kind === 'subscription') {
    const { provider, model } = activeChatRuntime;
    return { kind: 'subscription', provider, model: model?.trim() || null };
  }
  if (llm.retiredProvider) return { kind: 'none', reason: 'retired-provider' };
  // The order decides which reason is told. With neither credentials nor a model it is
  // 'no-connected-provider', so 'no-model-selected' also says that credentials were found.
  if (!hasCredentials) return { kind: 'none', reason: 'no-connected-provider' };
  const model = activeLlmRouteModel(llm);
  if (model === '') return { kind: 'none', reason: 'no-model-selected' };
  const presetId = activeProviderPresetId(llm);
  return { kind: 'api', vendor, model, ...(presetId && { marketplaceProviderPresetId: presetId }) };
}

/** Whether the provider of the chat can be called at all: by a key, or because it needs none. */
export async function providerHasCredentials(
  settingsService: Pick<SettingsService, 'get' | 'hasStoredSecret'>,
  environment: NodeJS.ProcessEnv = process.env,
): Promise<boolean> {
  const llm = settingsService.get('llm');
  const block = getLlmVendorSettings(llm.vendors, llm.provider);
  const presetId = activeProviderPresetId(llm);
  // An active preset decides alone. If it is no longer installed the answer is false, even when
  // the vendor behind it has a stored key.
  if (presetId) {
    const { installedProviderPresets } = settingsService.get('marketplace');
    const preset = installedProviderPresets.find(({ providerId }) => providerId === presetId);
    if (!preset) return false;
    // Needing no key is enough only with an address to call. Without one, a key stored for the
    // preset still counts.
    if (!preset.requiresApiKey && preset.baseUrl.trim() !== '') return true;
    return settingsService.hasStoredSecret(providerPresetSecretKey(preset.providerId));
  }
  if (llm.provider === 'vertex-ai') {
    return Boolean(block.vertexProject || environment.GOOGLE_CLOUD_PROJECT || environment.GCLOUD_PROJECT);
  }
  if (canUseLlmVendorWithoutApiKey(llm.provider, block)) return true;
  return settingsService.hasStoredSecret(llmVendorSecretKey(llm.provider));
}
