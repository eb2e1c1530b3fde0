import type { LLMVendor } from './vendors.ts';

// What an endpoint said about its own models when it was last asked, as the settings keep it.

export const PRICING_FIELDS = [
  'prompt',
  'completion',
  'request',
  'image',
  'webSearch',
  'internalReasoning',
  'inputCacheRead',
  'inputCacheWrite',
] as const;

/** Prices for a single token, as the endpoint wrote them. */
export type ReportedPricing = Partial<Record<(typeof PRICING_FIELDS)[number], string>>;

export interface ModelListEntry {
  id: string;
  name?: string;
  provider?: string;
  ownedBy?: string;
  description?: string;
  contextLength?: number;
  maxOutputTokens?: number;
  inputModalities?: string[];
  outputModalities?: string[];
  supportedParameters?: string[];
  pricing?: ReportedPricing;
  tags?: { free?: true; router?: true; local?: true };
}

export interface ModelListCacheEntry {
  vendor: LLMVendor;
  baseUrl?: string;
  credentialScope?: string;
  endpoint: string;
  models: string[];
  modelEntries?: ModelListEntry[];
  /** The endpoint lists all of its models here. */
  complete?: true;
  fetchedAt: string;
}

export type ModelListCache = Record<string, ModelListCacheEntry>;

export interface ModelListAddress {
  vendor: LLMVendor;
  baseUrl?: string;
  /** The installed provider preset that the route belongs to. */
  credentialScope?: string;
}

export function llmModelListCacheKey(vendor: string, baseUrl?: string, credentialScope?: string): string {
  return [vendor, baseUrl ?? '', credentialScope ?? ''].map((part) => part.trim()).join('\n');
}

export function cachedModelList(
  cache: ModelListCache | undefined,
  address: ModelListAddress,
): ModelListCacheEntry | undefined {
  const key = llmModelListCacheKey(address.vendor, address.baseUrl, address.credentialScope);
  return cache && Object.hasOwn(cache, key) ? cache[key] : undefined;
}

/** The entry of one model: by its exact id, else by the only id that differs in letter case alone. */
export function cachedModelListEntry(
  cache: ModelListCache | undefined,
  address: ModelListAddress & { model: string },
): ModelListEntry | undefined {
  const entries = cachedModelList(cache, address)?.modelEntries ?? [];
  const exact = entries.find((entry) => entry.id === address.model);
  if (exact) return exact;
  const wanted = address.model.toLowerCase();
  const similar = entries.filter((entry) => entry.id.toLowerCase() === wanted);
  return similar.length === 1 ? similar[0] : undefined;
}
