/*
 * Rebuilds cached model lists from unknown data, keeping only members it knows and values within
 * its limits. Each stored list is parsed and then filed under a key computed from its own
 * contents. The details of models are matched against the list of ids, so there are none for a
 * model that is not listed. The small parsers at the end share one convention: undefined means
 * nothing usable, and the caller leaves the member out.
 */
import { isRecord } from '../is-record.ts';
import {
  llmModelListCacheKey,
  type ModelListCache,
  type ModelListCacheEntry,
  type ModelListEntry,
  PRICING_FIELDS,
} from '../models/model-list.ts';
import { turnsModelDiscoveryOff, type ProviderPresetAddress } from '../models/provider-preset.ts';
import { isLLMVendor } from '../models/vendors.ts';
import { isPositiveSafeInteger } from '../safe-integer.ts';

// Model lists come from servers and stay in the settings file for months, so they are bounded in every direction.

const MAX_CACHED_MODEL_LISTS = 48;
/**
 * Lists are cut at their limits, but text that is too long is dropped whole.
 */
const MAX_MODELS_PER_LIST = 2000;
const MAX_TEXT = 512;
const MAX_DESCRIPTION = 4096;
const MAX_TEXTS = 64;

export function normalizeModelListCache(
  cache: unknown,
  installedPresets: readonly ProviderPresetAddress[] | undefined,
): ModelListCache {
  if (!isRecord(cache)) return {};
  const entries = new Map<string, ModelListCacheEntry>();
  for (const stored of Object.values(cache)) {
    const entry = parseCacheEntry(stored, installedPresets);
    // The stored key is ignored. Two lists with the same computed key count once, and the later
    // one wins.
    if (entry) entries.set(llmModelListCacheKey(entry.vendor, entry.baseUrl, entry.credentialScope), entry);
    if (entries.size === MAX_CACHED_MODEL_LISTS) break;
  }
  return Object.fromEntries(entries);
}

function parseCacheEntry(
  stored: unknown,
  installedPresets: readonly ProviderPresetAddress[] | undefined,
): ModelListCacheEntry | undefined {
  if (!isRecord(stored) || !isLLMVendor(stored.vendor)) return undefined;
  const endpoint = webAddress(stored.endpoint);
  const models = texts(stored.models, MAX_MODELS_PER_LIST);
  // A list without a usable endpoint or without a single usable model id is not worth keeping.
  if (!endpoint || !models) return undefined;
  const credentialScope = boundedText(stored.credentialScope, MAX_TEXT);
  // An unusable scope drops the whole entry. Leaving out just the scope would file the list under
  // the key for no scope.
  if (stored.credentialScope !== undefined && !isUsableScope(credentialScope, installedPresets)) return undefined;
  const baseUrl = boundedText(stored.baseUrl, 2048);
  const modelEntries = normalizeModelListEntries(stored.modelEntries, models);
  // A list that reaches the limit may have been cut, so it does not count as complete: 1999 models
  // can, 2000 cannot. Without a usable fetchedAt, the list is dated to the start of 1970 and so
  // looks very old.
  return {
    vendor: stored.vendor,
    ...(baseUrl && { baseUrl }),
    ...(credentialScope && { credentialScope }),
    endpoint,
    models,
    ...(modelEntries && { modelEntries }),
    ...(stored.complete === true && models.length < MAX_MODELS_PER_LIST && { complete: true as const }),
    fetchedAt: boundedText(stored.fetchedAt, 64) ?? new Date(0).toISOString(),
  };
}

/** While the settings load, the presets are not known yet; the scope is checked again once they are. */
function isUsableScope(
  scope: string | undefined,
  installedPresets: readonly ProviderPresetAddress[] | undefined,
): boolean {
  // The caller asks only when a scope was stored, so undefined here means that its text was blank,
  // too long or no string.
  if (!scope || !installedPresets) return scope !== undefined;
  const preset = installedPresets.find(({ providerId }) => providerId === scope);
  return preset !== undefined && !turnsModelDiscoveryOff(preset.modelDiscoveryPolicy);
}

export function normalizeModelListEntries(stored: unknown, models: readonly string[]): ModelListEntry[] | undefined {
  if (!Array.isArray(stored)) return undefined;
  const awaited = new Set(models);
  const entries: ModelListEntry[] = [];
  for (const value of stored) {
    const id = isRecord(value) && typeof value.id === 'string' ? value.id.trim() : '';
    // delete is true only for an id that is still awaited, which skips unknown ids and repeats.
    // With models a and b, stored entries a, c, a, b give the first a and then b. The cast holds
    // as long as models has no empty id, because a value that is no record gets one.
    if (awaited.delete(id)) entries.push(parseEntry(id, value as Record<string, unknown>));
    if (awaited.size === 0) break;
  }
  return entries.length > 0 ? entries : undefined;
}

// Lists hold thousands of entries and are read at every start: nothing is built that is thrown away again.
function parseEntry(id: string, stored: Record<string, unknown>): ModelListEntry {
  const entry: ModelListEntry = { id };
  // Assigns only what was parsed, so an entry has no members that are undefined.
  const keep = <K extends keyof ModelListEntry>(key: K, parse: (value: unknown) => ModelListEntry[K] | undefined) => {
    const value = stored[key] === undefined ? undefined : parse(stored[key]);
    if (value !== undefined) entry[key] = value;
  };
  // A name equal to the id adds nothing and is left out.
  keep('name', (value) => (shortText(value) === id ? undefined : shortText(value)));
  keep('provider', shortText);
  keep('ownedBy', shortText);
  keep('description', (value) => boundedText(value, MAX_DESCRIPTION));
  keep('contextLength', positiveInteger);
  keep('maxOutputTokens', positiveInteger);
  keep('inputModalities', textList);
  keep('outputModalities', textList);
  keep('supportedParameters', textList);
  keep('pricing', (value) => members(value, PRICING_FIELDS, (price) => boundedText(price, 64)));
  // Only a tag that is exactly true is kept; false is treated like a missing tag.
  keep('tags', (value) => members(value, TAGS, (tag) => tag === true || undefined));
  return entry;
}

const TAGS = ['free', 'router', 'local'] as const;
const shortText = (value: unknown) => boundedText(value, MAX_TEXT);
const positiveInteger = (value: unknown) => (isPositiveSafeInteger(value) ? value : undefined);
const textList = (value: unknown) => texts(value, MAX_TEXTS);

/**
 * Reads just the given keys, so extra members of the stored object are ignored.
 */
function members<K extends string, V>(
  stored: unknown,
  keys: readonly K[],
  parse: (value: unknown) => V | undefined,
): Partial<Record<K, V>> | undefined {
  if (!isRecord(stored)) return undefined;
  const kept = keys.flatMap((key) => {
    const value = parse(stored[key]);
    return value === undefined ? [] : [[key, value] as const];
  });
  return kept.length > 0 ? (Object.fromEntries(kept) as Partial<Record<K, V>>) : undefined;
}

/**
 * Repeats are removed after trimming, and the limit counts distinct texts: ' a', 'a' and 'b' count
 * as two.
 */
function texts(stored: unknown, limit: number): string[] | undefined {
  if (!Array.isArray(stored)) return undefined;
  const kept = new Set<string>();
  for (const value of stored) {
    const text = boundedText(value, MAX_TEXT);
    if (text !== undefined) kept.add(text);
    if (kept.size === limit) break;
  }
  return kept.size > 0 ? [...kept] : undefined;
}

function boundedText(value: unknown, maxLength: number): string | undefined {
  const text = typeof value === 'string' ? value.trim() : '';
  return text !== '' && text.length <= maxLength ? text : undefined;
}

/**
 * Accepts http and https addresses without a user name or password, so that no login is kept in
 * the cache. URL.parse gives null for a bad address and does not throw. The trimmed text is
 * returned, not the form that URL would write.
 */
function webAddress(value: unknown): string | undefined {
  const text = boundedText(value, 2048);
  const url = text && URL.parse(text);
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? text : undefined;
}
