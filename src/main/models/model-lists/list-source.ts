import { CodedError } from '../../../shared/coded-error.ts';
import type { CustomProviderWire, LlmSettings } from '../../../shared/models/llm-settings.ts';
import { modelListEndpointFromBaseUrl } from '../../../shared/models/model-list-endpoint.ts';
import type { ModelListAddress } from '../../../shared/models/model-list.ts';
import {
  providerPresetSecretKey,
  turnsModelDiscoveryOff,
  type InstalledProviderPreset,
  type ModelDiscoveryPolicy,
} from '../../../shared/models/provider-preset.ts';
import { officialBaseUrl } from '../../../shared/models/vendor-presets.ts';
import {
  activeProviderPresetId,
  customProviderWire,
  getLlmVendorSettings,
} from '../../../shared/models/vendor-settings.ts';
import {
  isLLMVendor,
  isSelfHostedTrustedNetworkVendor,
  llmVendorSecretKey,
  type LLMVendor,
} from '../../../shared/models/vendors.ts';

// Whom a listing asks, and with which key. A key belongs to the address that it was saved for: while the user still
// edits an address, that address is asked without one.

export interface ModelListRequest extends Omit<ModelListAddress, 'vendor'> {
  vendor: string;
  wire?: CustomProviderWire;
  modelDiscoveryPolicy?: ModelDiscoveryPolicy;
}

export interface ModelListSource {
  vendor: LLMVendor;
  baseUrl: string;
  endpoint: string;
  secretKey?: string;
  wire?: CustomProviderWire;
  /** A server that people run themselves, anywhere in their own network. */
  isSelfHosted: boolean;
  /** The preset in use, when it works without a key and this is its own address. */
  keylessPreset?: InstalledProviderPreset;
}

const refuse = (code: string, message: string) => new CodedError(code, message);

export function modelListSource(
  request: ModelListRequest,
  llm: LlmSettings,
  presets: readonly InstalledProviderPreset[],
): ModelListSource {
  const { vendor } = request;
  if (!isLLMVendor(vendor)) throw refuse('invalid-provider', 'Unknown LLM provider.');
  if (turnsModelDiscoveryOff(request.modelDiscoveryPolicy)) {
    throw refuse('model-list-not-supported', 'This provider uses a static or manually configured model list.');
  }
  const block = getLlmVendorSettings(llm.vendors, vendor);
  const saved = block.baseUrl ?? officialBaseUrl(vendor);
  const scope = vendor === 'openai-compatible' ? request.credentialScope?.trim() : undefined;
  const baseUrl = request.baseUrl?.trim() || (scope ? undefined : saved?.trim());
  const activePreset =
    vendor === 'openai-compatible'
      ? presets.find((preset) => preset.providerId === activeProviderPresetId(llm))
      : undefined;
  if (scope) assertActivePreset(scope, baseUrl, activePreset, presets);
  if (!baseUrl) {
    throw refuse('model-list-not-supported', 'This provider does not expose a standard model list endpoint.');
  }

  const endpoint = modelListEndpointFromBaseUrl(baseUrl);
  const isPresets = activePreset !== undefined && isSameEndpoint(endpoint, activePreset.baseUrl);
  const isSaved = isSameEndpoint(endpoint, saved);
  return {
    vendor,
    baseUrl,
    endpoint,
    secretKey: secretKeyFor(vendor, isSaved, isPresets ? activePreset : undefined, activePreset),
    wire:
      vendor === 'openai-compatible' && !scope
        ? customProviderWire(request.wire ?? (isSaved ? block.wire : undefined))
        : undefined,
    isSelfHosted: isSelfHostedTrustedNetworkVendor(vendor) && !scope && !isPresets,
    keylessPreset: isPresets && !activePreset.requiresApiKey ? activePreset : undefined,
  };
}

function assertActivePreset(
  scope: string,
  baseUrl: string | undefined,
  activePreset: InstalledProviderPreset | undefined,
  presets: readonly InstalledProviderPreset[],
): void {
  if (!presets.some((preset) => preset.providerId === scope)) {
    throw refuse('provider-not-installed', 'Install this marketplace provider before syncing its models.');
  }
  if (activePreset?.providerId !== scope) {
    throw refuse(
      'provider-not-installed',
      'Only the active marketplace provider can sync models with its stored credential.',
    );
  }
  if (!baseUrl || !isSameEndpoint(modelListEndpointFromBaseUrl(baseUrl), activePreset.baseUrl)) {
    throw refuse(
      'invalid-model-list-endpoint',
      'Model list endpoint must match the active marketplace provider preset.',
    );
  }
}

function secretKeyFor(
  vendor: LLMVendor,
  isSaved: boolean,
  preset: InstalledProviderPreset | undefined,
  activePreset: InstalledProviderPreset | undefined,
): string | undefined {
  if (preset) return providerPresetSecretKey(preset.providerId);
  return isSaved && !activePreset ? llmVendorSecretKey(vendor) : undefined;
}

function isSameEndpoint(endpoint: string, baseUrl: string | undefined): boolean {
  try {
    return baseUrl !== undefined && modelListEndpointFromBaseUrl(baseUrl) === endpoint;
  } catch {
    return false;
  }
}
