/*
 * Describes the route that a model's calls take as a plain record of address, key name and vendor
 * details, and compares such records. A route is worked out from the current settings, can be kept
 * beside the picked model, and is later compared with a newly worked out one. Comparison goes
 * through one fixed list of fields, which the model key uses too. References from outside are
 * checked by shape and length before they count as valid.
 */
import { hasControlChars } from '../display-safe-text.ts';
import { isRecord } from '../is-record.ts';
import {
  CUSTOM_PROVIDER_WIRES,
  type LlmSettings,
  type ProviderRoute,
  type SystemSubagentModelRef,
} from './llm-settings.ts';
import { providerPresetSecretKey, type ProviderPresetAddress } from './provider-preset.ts';
import { customProviderWire, defaultBlock, getLlmVendorSettings } from './vendor-settings.ts';
import { isLLMVendor, llmVendorSecretKey, type LLMVendor } from './vendors.ts';

// A model that the user picked outside the chat is remembered together with the route it was picked for.
// When that route changes, the pick no longer holds: its prompts must not go to an endpoint nobody chose.

export function systemSubagentRouteIdentity(
  llm: Pick<LlmSettings, 'vendors'>,
  vendor: LLMVendor,
  installedPresets: readonly ProviderPresetAddress[],
  presetId?: string,
): ProviderRoute | null {
  const block = getLlmVendorSettings(llm.vendors, vendor);
  if (presetId) {
    const preset = installedPresets.find((candidate) => candidate.providerId === presetId);
    // No route is better than a wrong one: falling through to the vendor's own address would send
    // prompts elsewhere than the preset that was picked.
    if (vendor !== 'openai-compatible' || !preset) return null;
    return {
      vendor,
      baseUrl: preset.baseUrl.trim(),
      credentialScope: providerPresetSecretKey(preset.providerId),
      marketplaceProviderPresetId: preset.providerId,
    };
  }
  const credentialScope = llmVendorSecretKey(vendor);
  // Project and location take the place of an address here. A blank location becomes the default,
  // so leaving it empty and typing us-central1 give the same route.
  if (vendor === 'vertex-ai') {
    return {
      vendor,
      baseUrl: '',
      credentialScope,
      vertexProject: block.vertexProject?.trim() ?? '',
      vertexLocation: block.vertexLocation?.trim() || 'us-central1',
    };
  }
  // A blank address counts as unset, so typing the default address in full does not change the
  // route.
  const baseUrl = block.baseUrl?.trim() || defaultBlock(vendor).baseUrl || '';
  if (vendor !== 'openai-compatible') return { vendor, baseUrl, credentialScope };
  return { vendor, baseUrl, credentialScope, wire: customProviderWire(block.wire) };
}

/**
 * The fixed order makes the comparison independent of how the object was built, and null stands
 * for a missing field. A new field of ProviderRoute has to be added here, or a change in it goes
 * unnoticed.
 */
function routeIdentity(route: ProviderRoute): (string | null)[] {
  return [
    route.vendor,
    route.baseUrl,
    route.credentialScope,
    route.marketplaceProviderPresetId ?? null,
    route.vertexProject ?? null,
    route.vertexLocation ?? null,
    route.wire ?? null,
  ];
}

export function sameSystemSubagentRouteIdentity(first: ProviderRoute, second: ProviderRoute): boolean {
  return JSON.stringify(routeIdentity(first)) === JSON.stringify(routeIdentity(second));
}

export function systemSubagentModelKey(ref: SystemSubagentModelRef): string {
  // A reference without a route gets null, so it never equals one with a route, even for the same
  // model.
  return JSON.stringify([ref.vendor, ref.model, ref.route ? routeIdentity(ref.route) : null]);
}

export function sameSystemSubagentModel(first: SystemSubagentModelRef, second: SystemSubagentModelRef): boolean {
  return systemSubagentModelKey(first) === systemSubagentModelKey(second);
}

const isPlainText = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.length <= limit && !hasControlChars(value);

export function isSystemSubagentModelRef(value: unknown): value is SystemSubagentModelRef {
  if (!isRecord(value) || !isLLMVendor(value.vendor)) return false;
  if (!isPlainText(value.model, 1024) || value.model.trim() === '') return false;
  const { vendor, route } = value;
  if (route === undefined) return true;
  // The route must name the same vendor as the reference. An empty address passes, as Vertex
  // routes have one. The optional names must be text if the key is present at all, whereas wire
  // may be present and undefined.
  return (
    isRecord(route) &&
    route.vendor === vendor &&
    isPlainText(route.baseUrl, 8192) &&
    isPlainText(route.credentialScope, 256) &&
    ['marketplaceProviderPresetId', 'vertexProject', 'vertexLocation'].every(
      (key) => !(key in route) || isPlainText(route[key], 1024),
    ) &&
    (route.wire === undefined || CUSTOM_PROVIDER_WIRES.some((wire) => wire === route.wire))
  );
}
