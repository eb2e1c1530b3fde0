/*
 * Turns loosely written provider records into checked presets. parseProviderPreset reads a member
 * under several spellings, bounds the texts, and gives undefined when there is no usable address
 * or model or when a key would travel unencrypted. The capability and trust parsers drop what they
 * don't recognise instead of failing the whole preset. normalizeInstalledProviderPresets sends a
 * stored list through the same parser, so a stored record meets the same rules as a newly declared
 * one.
 */
import { isRecord } from '../shared/is-record.ts';
import {
  type InstalledProviderPreset,
  isValidProviderPresetId,
  normalizeModelDiscoveryPolicy,
} from '../shared/models/provider-preset.ts';
import { boundedText, type Fields, firstPresent, normalizedUrl } from './declared-fields.ts';
import { isLoopbackHost } from './host-allow-list.ts';

// A model provider as its package declares it, made into the record that model calls are routed by.

export type ProviderPreset = Omit<InstalledProviderPreset, 'providerId'>;
export type ProviderCapabilities = NonNullable<ProviderPreset['capabilities']>;
export type TrustMetadata = NonNullable<ProviderPreset['trust']>;

const MAX_MODEL_OPTIONS = 200;

// In this order: a later spelling overwrites an earlier one.
const CAPABILITY_KEYS: readonly (readonly [string, keyof ProviderCapabilities])[] = [
  ['streaming', 'streaming'],
  ['toolCalls', 'toolCalls'],
  ['tool_calls', 'toolCalls'],
  ['vision', 'vision'],
  ['reasoning', 'reasoning'],
  ['localOnly', 'localOnly'],
  ['local_only', 'localOnly'],
  ['reviewerAdapter', 'reviewerAdapter'],
  ['reviewer_adapter', 'reviewerAdapter'],
  ['reviewer', 'reviewerAdapter'],
];

const TRUST_WORDS = {
  credentialUse: ['none', 'optional', 'required'],
  networkAccess: ['none', 'local', 'provider-api', 'router-api'],
  dataPolicy: ['local-only', 'provider-policy', 'router-policy'],
} as const;
const TRUST_KEYS = {
  credentialUse: ['credentialUse', 'credential_use'],
  networkAccess: ['networkAccess', 'network_access'],
  dataPolicy: ['dataPolicy', 'data_policy'],
} as const;

/**
 * Only real booleans count, so a text such as "true" is dropped. Object.fromEntries keeps the last
 * pair of a name: toolCalls true with tool_calls false gives false, but a tool_calls that is no
 * boolean leaves the earlier true standing.
 */
export function parseProviderCapabilities(value: unknown): ProviderCapabilities | undefined {
  if (!isRecord(value)) return undefined;
  const declared = CAPABILITY_KEYS.flatMap(([key, member]) =>
    typeof value[key] === 'boolean' ? [[member, value[key]] as const] : [],
  );
  // With nothing declared the result is undefined, not an empty object, so the preset gets no
  // capabilities member at all.
  return declared.length > 0 ? Object.fromEntries(declared) : undefined;
}

export function parseTrustMetadata(value: unknown): TrustMetadata | undefined {
  if (!isRecord(value)) return undefined;
  const members = (['credentialUse', 'networkAccess', 'dataPolicy'] as const).flatMap((member) => {
    const said = firstPresent(value, TRUST_KEYS[member]);
    // An unknown word costs only its own member; the other two are still kept.
    const word = TRUST_WORDS[member].find((candidate) => candidate === said);
    return word ? [[member, word] as const] : [];
  });
  return members.length > 0 ? (Object.fromEntries(members) as TrustMetadata) : undefined;
}

export function parseProviderPreset(providerId: string, record: Fields): ProviderPreset | undefined {
  const model = (value: unknown) => boundedText(value, 256);
  const baseUrl = normalizedUrl(
    firstPresent(record, ['baseUrl', 'base_url', 'endpoint', 'apiBaseUrl', 'api_base_url']),
  );
  const options = parseModelOptions(firstPresent(record, ['modelOptions', 'model_options', 'models']), model);
  // Without a default of its own, the provider gets its first listed model; with an empty list
  // this stays undefined and the check below refuses the preset.
  const defaultModel = model(firstPresent(record, ['defaultModel', 'default_model', 'model'])) ?? options[0];
  // The first spelling that holds a boolean wins, and a provider that says nothing is taken to
  // need a key. The ?? matters: || would turn a declared false into true.
  const requiresApiKey =
    ['requiresApiKey', 'requires_api_key', 'apiKeyRequired', 'api_key_required']
      .map((key) => record[key])
      .find((value) => typeof value === 'boolean') ?? true;
  // The address must be tested first, because mayCarryKey hands it to new URL, which throws on
  // text that is no URL.
  if (!baseUrl || !defaultModel || !mayCarryKey(baseUrl, requiresApiKey)) return undefined;

  const placeholder = boundedText(
    firstPresent(record, ['apiKeyPlaceholder', 'api_key_placeholder', 'keyPlaceholder', 'key_placeholder']),
    120,
  );
  const modelDiscoveryPolicy = normalizeModelDiscoveryPolicy(
    firstPresent(record, ['modelDiscoveryPolicy', 'model_discovery_policy', 'modelDiscovery', 'model_discovery']),
  );
  const capabilities = parseProviderCapabilities(record.capabilities);
  const trust = parseTrustMetadata(firstPresent(record, ['trust', 'trustMetadata', 'trust_metadata']));
  const label = firstPresent(record, [
    'label', 'name', 'displayName', 'display_name', 'providerName', 'provider_name',
  ]); // prettier-ignore
  return {
    label: boundedText(label, 120) ?? labelFromId(providerId),
    baseUrl,
    ...(placeholder && { apiKeyPlaceholder: placeholder }),
    defaultModel,
    modelOptions: options.includes(defaultModel) ? options : [defaultModel, ...options],
    requiresApiKey,
    ...(modelDiscoveryPolicy && { modelDiscoveryPolicy }),
    ...(capabilities && { capabilities }),
    ...(trust && { trust }),
  };
}

export function normalizeInstalledProviderPresets(stored: unknown): InstalledProviderPreset[] {
  if (!Array.isArray(stored)) return [];
  const presets = new Map<string, InstalledProviderPreset>();
  for (const value of stored) {
    // The first usable record of an id wins. An id is taken only once its record has parsed, so a
    // broken record doesn't block a later good one with the same id.
    if (!isRecord(value) || !isValidProviderPresetId(value.providerId) || presets.has(value.providerId)) continue;
    const preset = parseProviderPreset(value.providerId, value);
    if (preset) presets.set(value.providerId, { providerId: value.providerId, ...preset });
  }
  return [...presets.values()];
}

function parseModelOptions(value: unknown, model: (value: unknown) => string | undefined): string[] {
  if (!Array.isArray(value)) return [];
  // Refused options vanish through the empty list, and the Set keeps first-seen order. Cutting
  // comes last, so duplicates don't use up places; a default model outside the list is still put
  // in front by the caller.
  return [...new Set(value.flatMap((option) => model(option) ?? []))].slice(0, MAX_MODEL_OPTIONS);
}

/** A key must not travel in the clear, except inside this machine. */
function mayCarryKey(baseUrl: string, requiresApiKey: boolean): boolean {
  const { protocol, hostname } = new URL(baseUrl);
  return protocol === 'https:' || !requiresApiKey || isLoopbackHost(hostname);
}

function labelFromId(providerId: string): string {
  // Dropping empty pieces guarantees that each word has a first letter: "-my__local-models"
  // becomes "My Local Models".
  const words = providerId.split(/[-_]+/).filter(Boolean);
  return words.map((word) => word[0]!.toUpperCase() + word.slice(1)).join(' ');
}
