// A provider from the marketplace: an OpenAI-compatible endpoint with a name, models and a key of its own.

/** Where a preset's models come from: asked of its endpoint, or fixed by the package or by the user. */
const MODEL_DISCOVERY_POLICIES = ['endpoint', 'static', 'manual'] as const;
export type ModelDiscoveryPolicy = (typeof MODEL_DISCOVERY_POLICIES)[number];

export interface InstalledProviderPreset {
  providerId: string;
  label: string;
  baseUrl: string;
  apiKeyPlaceholder?: string;
  defaultModel: string;
  modelOptions: string[];
  requiresApiKey: boolean;
  modelDiscoveryPolicy?: ModelDiscoveryPolicy;
  capabilities?: Partial<
    Record<'streaming' | 'toolCalls' | 'vision' | 'reasoning' | 'localOnly' | 'reviewerAdapter', boolean>
  >;
  trust?: {
    credentialUse?: 'none' | 'optional' | 'required';
    networkAccess?: 'none' | 'local' | 'provider-api' | 'router-api';
    dataPolicy?: 'local-only' | 'provider-policy' | 'router-policy';
  };
}

/** What the routing of models reads of a preset; settings that are still being loaded may hold no more. */
export type ProviderPresetAddress = Pick<InstalledProviderPreset, 'providerId' | 'baseUrl'> &
  Partial<InstalledProviderPreset>;

export function normalizeModelDiscoveryPolicy(value: unknown): ModelDiscoveryPolicy | undefined {
  return MODEL_DISCOVERY_POLICIES.find((policy) => policy === value);
}

export function turnsModelDiscoveryOff(policy: ModelDiscoveryPolicy | undefined): boolean {
  return policy === 'static' || policy === 'manual';
}

/** The id becomes part of a secret's name, so it holds nothing that a name could be cut at. */
export function isValidProviderPresetId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9_-]{0,127}$/i.test(value);
}

export function providerPresetSecretKey(providerId: string): string {
  return `llm.marketplaceProvider.${providerId}.apiKey`;
}
