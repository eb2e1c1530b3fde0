/*
 * Answers a window's request for the models of a vendor. The request is unknown data and is first
 * cut down to the fields that are known and have the right type. Then the discovery policy is
 * settled, where an installed preset outranks what the window sent, and the listing runs with the
 * stored settings. Only a request without a vendor string is refused here; other vendor names go
 * on to the listing.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { ModelListQuery } from '../../../contract/types/settings.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { CUSTOM_PROVIDER_WIRES } from '../../../shared/models/llm-settings.ts';
import { type ModelDiscoveryPolicy, normalizeModelDiscoveryPolicy } from '../../../shared/models/provider-preset.ts';
import { activeProviderPresetId } from '../../../shared/models/vendor-settings.ts';
import { listLlmModelsFromSettings, type ModelListSettings } from '../../models/model-lists/list-models.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { Ipc } from '../handle.ts';

interface ModelListNeeds extends Pick<Ipc, 'handle'> {
  readonly settingsService: SettingsService;
  readonly conversationLoop?: { readonly networkFetch?: FetchFunction };
}

/** An installed preset says itself where its models come from; a form that is being filled in has only its own word. */
export function modelDiscoveryPolicyFor(
  settingsService: Pick<SettingsService, 'get'>,
  { vendor, credentialScope, modelDiscoveryPolicy }: ModelListQuery,
): ModelDiscoveryPolicy | undefined {
  const { installedProviderPresets } = settingsService.get('marketplace');
  const policyOf = (presetId: string | undefined) =>
    installedProviderPresets.find(({ providerId }) => providerId === presetId)?.modelDiscoveryPolicy;
  // Presets are looked at for this vendor alone. The preset named by the request comes first, then
  // the active one; a preset that is not installed or has no policy lets the next take its turn.
  const own =
    vendor === 'openai-compatible'
      ? (policyOf(credentialScope?.trim()) ?? policyOf(activeProviderPresetId(settingsService.get('llm'))))
      : undefined;
  return own ?? normalizeModelDiscoveryPolicy(modelDiscoveryPolicy);
}

export function registerModelListRequest({ handle, settingsService, conversationLoop }: ModelListNeeds): void {
  // The policy is set after the spread so that it replaces the one in the query. networkFetch is
  // read anew on each request, and is undefined without a conversation loop.
  handle(CHANNELS.settings.listLlmModels, {}, async (_sender, request) => {
    const query = parseQuery(request);
    if (!query) return { ok: false, error: 'invalid-provider', message: 'Unknown LLM provider.' };
    return listLlmModelsFromSettings(
      settingsService as unknown as ModelListSettings, // one generic reader in place of one signature a section
      { ...query, modelDiscoveryPolicy: modelDiscoveryPolicyFor(settingsService, query) },
      { fetchImpl: conversationLoop?.networkFetch },
    );
  });
}

function parseQuery(request: unknown): ModelListQuery | undefined {
  // An array or a plain string has no vendor to read, and undefined makes the caller refuse.
  if (!isRecord(request) || typeof request.vendor !== 'string') return undefined;
  const { vendor, baseUrl, credentialScope, wire, modelDiscoveryPolicy } = request;
  // An unknown wire is dropped, not refused. Taking the match from the list also gives it the
  // narrow type that the raw value lacks.
  const knownWire = CUSTOM_PROVIDER_WIRES.find((candidate) => candidate === wire);
  // Optional fields of the wrong type are left out altogether, so the listing sees them as not
  // given.
  return {
    vendor,
    ...(typeof baseUrl === 'string' && { baseUrl }),
    ...(typeof credentialScope === 'string' && { credentialScope }),
    ...(knownWire && { wire: knownWire }),
    modelDiscoveryPolicy: normalizeModelDiscoveryPolicy(modelDiscoveryPolicy),
  };
}
