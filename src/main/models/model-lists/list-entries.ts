/*
 * Turns the model lists that servers send into uniform ModelListEntry values.
 * parseStandardModelListResponse takes the raw entries out of a payload,
 * parseStandardModelListEntries reads them, and modelListPayloadIsComplete tells whether more
 * pages remain. Fields with several spellings go through first, which tries them in order and
 * skips values of the wrong kind, so a malformed field is left out without spoiling its entry. An
 * entry needs a usable id to be kept.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { PRICING_FIELDS, type ModelListEntry, type ReportedPricing } from '../../../shared/models/model-list.ts';
import { isPositiveSafeInteger } from '../../../shared/safe-integer.ts';

// Servers describe their models in many dialects; this reads what they have in common.

type Fields = Readonly<Record<string, unknown>>;

/**
 * Longer descriptions are cut, while text refuses what exceeds TEXT_LIMIT. This limit must stay
 * above that one, or the cut would make an over-long text look short enough.
 */
const DESCRIPTION_LIMIT = 4096;
const TEXT_LIMIT = 256;

/** No model costs this much for one token: such a number is the price of a million. */
const HIGHEST_TOKEN_PRICE = 0.01;

/**
 * The spellings under which each price is looked up, in the order in which they are tried.
 */
const PRICE_SOURCES: Record<keyof ReportedPricing, readonly string[]> = {
  prompt: ['prompt', 'input'],
  completion: ['completion', 'output'],
  request: ['request'],
  image: ['image'],
  webSearch: ['web_search', 'webSearch'],
  internalReasoning: ['internal_reasoning', 'internalReasoning'],
  inputCacheRead: ['input_cache_read', 'inputCacheRead'],
  inputCacheWrite: ['input_cache_write', 'inputCacheWrite'],
};
/**
 * These are not prices for a token, so the ceiling for a token price does not apply to them.
 */
const PRICED_BY_USE = new Set<keyof ReportedPricing>(['request', 'image', 'webSearch']);

/** The entries of a payload: a list, or a record that holds one. */
export function parseStandardModelListResponse(payload: unknown): unknown[] {
  if (Array.isArray(payload)) return payload;
  if (!isRecord(payload)) return [];
  // The first array wins, even an empty one, and data comes before models. A null in data does not
  // hide a list in models.
  return [payload.data, payload.models].find((list) => Array.isArray(list)) ?? [];
}

/** Whether these entries are all that the server has. */
export function modelListPayloadIsComplete(payload: unknown, entryCount: number): boolean {
  // A bare list has no paging marks, so it counts as complete.
  if (!isRecord(payload)) return true;
  const { has_more: hasMore, next, nextPageToken, next_page_token: nextPage, total } = payload;
  // A cursor for a next page means that more is to come, and so does a total above the count: 100
  // entries of a total of 120 are incomplete. A total that is not a number says nothing.
  return hasMore !== true && !next && !nextPageToken && !nextPage && (typeof total !== 'number' || total <= entryCount);
}

export function parseStandardModelListEntries(entries: readonly unknown[]): ModelListEntry[] {
  const byId = new Map<string, ModelListEntry>();
  for (const value of entries) {
    const entry = parseEntry(value);
    // Of several entries with the same id the first stays, and the result keeps the server's
    // order.
    if (entry && !byId.has(entry.id)) byId.set(entry.id, entry);
  }
  return [...byId.values()];
}

function parseEntry(value: unknown): ModelListEntry | undefined {
  // A list may hold bare ids. A string is then treated like a record that has nothing but an id.
  const fields: Fields = isRecord(value) ? value : { id: value };
  const id = text(fields.id);
  if (!id) return undefined;
  const top = record(fields.top_provider);
  const limits = record(fields.limits);
  const architecture = record(fields.architecture);
  const name = first(text, fields.display_name, fields.displayName, fields.name);
  const pricing = parsePricing(record(fields.pricing));
  // A name that only repeats the id is left out, and withoutAbsent removes the keys of whatever
  // was not found.
  return withoutAbsent({
    id,
    name: name === id ? undefined : name,
    provider: first(text, fields.provider, fields.publisher),
    ownedBy: text(fields.owned_by),
    description: first(longText, fields.description, fields.summary),
    contextLength: first(
      tokens,
      fields.context_length,
      fields.contextLength,
      top.context_length,
      limits.max_input_tokens,
      fields.max_input_tokens,
      fields.max_model_len,
    ),
    maxOutputTokens: first(tokens, fields.max_tokens, fields.max_output_tokens, limits.max_output_tokens),
    inputModalities: first(texts, architecture.input_modalities, fields.supported_input_modalities),
    outputModalities: first(texts, architecture.output_modalities, fields.supported_output_modalities),
    supportedParameters: texts(fields.supported_parameters),
    pricing,
    tags: parseTags(id, fields, text(top.name), pricing),
  });
}

function parsePricing(pricing: Fields): ReportedPricing | undefined {
  const found = PRICING_FIELDS.flatMap((field) => {
    const highest = PRICED_BY_USE.has(field) ? Number.POSITIVE_INFINITY : HIGHEST_TOKEN_PRICE;
    // With a prompt of 3 and an input of 0.000003, the first is above the ceiling and the second
    // is taken. If no spelling fits, the field is left out.
    const price = first((value) => priceText(value, highest), ...PRICE_SOURCES[field].map((name) => pricing[name]));
    return price === undefined ? [] : [[field, price] as const];
  });
  // Gives undefined and not an empty object, so that the entry has no pricing key at all.
  return found.length > 0 ? Object.fromEntries(found) : undefined;
}

function priceText(value: unknown, highest: number): string | undefined {
  const plain = typeof value === 'number' ? String(value) : typeof value === 'string' ? value.trim() : '';
  // String writes a small number such as 0.0000003 as 3e-7, so the pattern has to allow an
  // exponent. Signs and currency marks do not match.
  const price = /^\d+(?:\.\d+)?(?:e[+-]?\d+)?$/i.test(plain) ? Number(plain) : Number.NaN;
  // NaN fails every comparison, so an unreadable price ends as undefined. The text is returned and
  // not the number, which keeps the digits as they were sent.
  return price <= highest ? plain : undefined;
}

function parseTags(
  id: string,
  fields: Fields,
  topProvider: string | undefined,
  pricing: ReportedPricing | undefined,
): ModelListEntry['tags'] {
  // Put in lower case because the comparisons below are written in small letters.
  const provider = (first(text, fields.provider, fields.owned_by) ?? topProvider ?? '').toLowerCase();
  // A missing price counts as 1, so both must be present and zero. A prompt price of 0 alone does
  // not make a model free.
  const costsNothing = Number(pricing?.prompt ?? 1) === 0 && Number(pricing?.completion ?? 1) === 0;
  // A false is turned into undefined, so that withoutAbsent leaves only the tags that hold.
  const tags = {
    free: id.endsWith(':free') || id === 'openrouter/free' || costsNothing || undefined,
    router:
      id.startsWith('openrouter/') ||
      provider.includes('router') ||
      Boolean(fields.route) ||
      Boolean(fields.routing) ||
      undefined,
    local: /^(?:ollama|lmstudio|lm-studio)\//.test(id) || /ollama|lm studio/.test(provider) || undefined,
  } as NonNullable<ModelListEntry['tags']>;
  return Object.values(tags).some(Boolean) ? withoutAbsent(tags) : undefined;
}

/**
 * Only undefined means not found. An empty list read by texts is therefore a result and ends the
 * search.
 */
function first<T>(read: (value: unknown) => T | undefined, ...values: unknown[]): T | undefined {
  for (const value of values) {
    const found = read(value);
    if (found !== undefined) return found;
  }
  return undefined;
}

const record = (value: unknown): Fields => (isRecord(value) ? value : {});
const tokens = (value: unknown) => (isPositiveSafeInteger(value) ? value : undefined);
const longText = (value: unknown) =>
  typeof value === 'string' ? value.trim().slice(0, DESCRIPTION_LIMIT) || undefined : undefined;
/**
 * Refused and not cut when too long, since a shortened id would no longer name the same model.
 */
const text = (value: unknown) => {
  const found = longText(value);
  return found && found.length <= TEXT_LIMIT ? found : undefined;
};
/**
 * Entries that are not strings are skipped, and the rest of the list is kept.
 */
const texts = (value: unknown) =>
  Array.isArray(value) ? (value as unknown[]).filter((entry) => typeof entry === 'string') : undefined;

/**
 * The cast holds as long as only optional fields of T can be undefined.
 */
function withoutAbsent<T extends object>(fields: T): T {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T;
}
