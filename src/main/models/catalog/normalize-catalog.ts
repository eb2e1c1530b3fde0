/*
 * Works in two steps: the first cuts the published data down to the wanted providers and members,
 * the second checks each model and renames its members for the catalogue. Two kinds of trouble are
 * kept apart throughout. A small fault is passed to a note and costs one value, while a ModelFault
 * is caught in the provider loop and costs the model; any other error passes through. Ids are
 * sorted in both steps, so the order of the published data does not show in the result.
 */
import { isRecord } from '../../../shared/is-record.ts';
import type {
  CatalogCost,
  CatalogModel,
  CatalogRates,
  CatalogReasoning,
  ModelCatalog,
} from '../../../shared/models/catalog.ts';
import { validTokenCount } from '../../../shared/models/model-limits.ts';
import { isReasoningEffort, type ReasoningEffort } from '../../../shared/models/reasoning-levels.ts';

// Turns the published model data into the catalogue. One bad model costs that model, never the document.

type Fields = Readonly<Record<string, unknown>>;
type Note = (message: string) => void;

export interface CatalogDiagnostic {
  provider: string;
  model?: string;
  message: string;
}

/** The model cannot be used; all else that goes wrong is a fault of this code and ends the normalisation. */
class ModelFault extends Error {}

/**
 * A member that the normaliser is to read must be listed here too, or it is cut away by the
 * picking and looks as if it had never been published.
 */
const MODEL_MEMBERS = [
  'id',
  'name',
  'family',
  'canonical_model_id',
  'limit',
  'modalities',
  'attachment',
  'tool_call',
  'structured_output',
  'temperature',
  'reasoning',
  'reasoning_options',
  'interleaved',
  'cost',
  'status',
  'release_date',
] as const;

const STATUSES = ['alpha', 'beta', 'deprecated'] as const;

function requireDocument(document: unknown): Fields {
  if (!isRecord(document)) throw new Error('the published model data is not an object');
  return document;
}

/** Keeps what the normaliser reads, so that the hash of the input does not change with the rest. */
export function pickUpstreamProviders(document: unknown, providerIds: readonly string[]): Record<string, unknown> {
  const published = requireDocument(document);
  const picked: Record<string, unknown> = {};
  for (const id of providerIds.toSorted()) {
    // Asking for an own member keeps an id such as "constructor" from finding something inherited.
    const provider = Object.hasOwn(published, id) ? published[id] : undefined;
    // Skipped without a word here; the normaliser finds the provider missing and reports it.
    if (!isRecord(provider) || !isRecord(provider.models)) continue;
    // Compares plain strings, not by locale, so the order is the same on every machine. A model
    // that is no object is passed on as it is, so that the normaliser can name it as dropped.
    const models = Object.entries(provider.models)
      .toSorted(([a], [b]) => (a < b ? -1 : 1))
      .map(([key, model]) => [key, isRecord(model) ? pickMembers(model) : model]);
    picked[id] = { ...(typeof provider.api === 'string' && { api: provider.api }), models: Object.fromEntries(models) };
  }
  return picked;
}

const pickMembers = (model: Fields) =>
  Object.fromEntries(MODEL_MEMBERS.filter((key) => model[key] !== undefined).map((key) => [key, model[key]]));

export function normalizeCatalogProviders(
  picked: unknown,
  providerIds: readonly string[],
): { providers: ModelCatalog['providers']; diagnostics: CatalogDiagnostic[] } {
  const document = requireDocument(picked);
  const providers: ModelCatalog['providers'] = {};
  const diagnostics: CatalogDiagnostic[] = [];
  for (const provider of providerIds.toSorted()) {
    const published = Object.hasOwn(document, provider) ? document[provider] : undefined;
    if (!isRecord(published) || !isRecord(published.models)) {
      diagnostics.push({ provider, message: 'provider is missing or has no models' });
      continue;
    }
    const models: [string, CatalogModel][] = [];
    for (const id of Object.keys(published.models).toSorted()) {
      // Notes go straight into the shared list, so those made before a model fails stay there,
      // ahead of the message that it was dropped.
      const note: Note = (message) => void diagnostics.push({ provider, model: id, message });
      try {
        models.push([id, normalizeCatalogModel(id, published.models[id], note)]);
      } catch (error) {
        if (!(error instanceof ModelFault)) throw error;
        note(`model dropped: ${error.message}`);
      }
    }
    // The provider is kept even when every one of its models was dropped; its models are then an
    // empty object.
    providers[provider] = { models: Object.fromEntries(models) };
  }
  return { providers, diagnostics };
}

/**
 * Checks that the id equals the key it is published under, then builds the entry. Name, family,
 * status and release date are dropped with a note when malformed, flags without one. A wrong shape
 * of id, limit, modalities, reasoning or cost throws and loses the model.
 */
export function normalizeCatalogModel(id: string, value: unknown, note: Note): CatalogModel {
  if (!isRecord(value)) throw new ModelFault('not an object');
  if (value.id === undefined) throw new ModelFault('id is missing');
  if (!isModelId(value.id)) throw new ModelFault('id is not a model id');
  if (value.id !== id) throw new ModelFault('id does not match its key');

  const text = (key: string, limit: number): string | undefined => {
    const member = value[key];
    // An absent member passes through without a note; an empty string, null or a text over the
    // limit gets one.
    if (member === undefined || (typeof member === 'string' && member !== '' && member.length <= limit)) return member;
    note(`${key} is malformed or too long`);
    return undefined;
  };
  const flag = (key: string) => (typeof value[key] === 'boolean' ? value[key] : undefined);

  if (value.canonical_model_id !== undefined && !isModelId(value.canonical_model_id)) {
    throw new ModelFault('canonical_model_id is not a model id');
  }
  const limit = optionalRecord(value.limit, 'limit');
  const modalities = optionalRecord(value.modalities, 'modalities');
  const name = text('name', 256);
  const status = text('status', 64);
  const knownStatus = STATUSES.find((known) => known === status);
  if (status !== undefined && !knownStatus) note(`unknown status ${JSON.stringify(status)} dropped`);
  const releaseDate = text('release_date', 10);
  // Takes a year, a year and month, or a full date: "2026-01" passes, "2026-1" is noted and left
  // out.
  const isDate = releaseDate !== undefined && /^\d{4}(?:-\d{2}(?:-\d{2})?)?$/.test(releaseDate);
  if (releaseDate !== undefined && !isDate) note('release_date is not a date');

  return withoutAbsent({
    id,
    limits: withoutAbsent({
      context: validTokenCount(limit?.context),
      input: validTokenCount(limit?.input),
      output: validTokenCount(limit?.output),
    }),
    name: name === id ? undefined : name,
    family: text('family', 64),
    canonicalId: value.canonical_model_id,
    modalities: modalities && { input: texts(modalities.input), output: texts(modalities.output) },
    attachment: flag('attachment'),
    toolCall: flag('tool_call'),
    structuredOutput: flag('structured_output'),
    temperature: flag('temperature'),
    reasoning: normalizeCatalogReasoning(value, note),
    interleaved: normalizeInterleaved(value.interleaved),
    cost: normalizeCatalogCost(value.cost),
    status: knownStatus,
    releaseDate: isDate ? releaseDate : undefined,
  });
}

/**
 * Without a reasoning member the options are not even looked at, so a model with options alone
 * gets no entry. Once reasoning is false, any options contradict it, even an empty list, and the
 * model is dropped.
 */
export function normalizeCatalogReasoning(model: Fields, note: Note): CatalogReasoning | undefined {
  const { reasoning: supported, reasoning_options: options } = model;
  if (supported === undefined) return undefined;
  if (typeof supported !== 'boolean') throw new ModelFault('reasoning is not a boolean');
  const reasoning: CatalogReasoning = { supported };
  if (options === undefined) return reasoning;
  if (!supported) throw new ModelFault('reasoning_options on a model without reasoning');
  if (!Array.isArray(options)) throw new ModelFault('reasoning_options is not a list');

  for (const [index, option] of (options as unknown[]).entries()) {
    const path = `reasoning_options[${index}]`;
    if (!isRecord(option)) throw new ModelFault(`${path} is not an object`);
    switch (option.type) {
      case 'toggle':
        reasoning.toggle = true;
        break;
      case 'effort': {
        if (!Array.isArray(option.values)) throw new ModelFault(`${path}.values is not a list`);
        const efforts = acceptedEfforts(option.values, (value) =>
          note(`${path}.values: unknown effort ${JSON.stringify(value)} dropped`),
        );
        // When no level is left, effort stays unset instead of becoming an empty list. A later
        // option of the same type replaces an earlier one.
        if (efforts.length > 0) reasoning.effort = efforts;
        break;
      }
      case 'budget_tokens': {
        const { min, max } = option;
        if (min !== undefined && typeof min !== 'number') throw new ModelFault(`${path}.min is not a number`);
        // A minimum of 0 does not count as a token count: 0 to 5 becomes a maximum of 5 alone.
        reasoning.budgetTokens = withoutAbsent({ min: validTokenCount(min), max: validTokenCount(max) });
        break;
      }
      default:
        note(`${path}: unknown control ${JSON.stringify(option.type)} dropped`);
    }
  }
  return reasoning;
}

/**
 * The set removes repeats and keeps the order of first mention: low, null, "null", low, huge, high
 * gives low and high, with huge reported. Null in either spelling is passed over silently.
 */
function acceptedEfforts(values: readonly unknown[], onUnknown: (value: unknown) => void): ReasoningEffort[] {
  const efforts = new Set<ReasoningEffort>();
  for (const value of values) {
    if (value === null || value === 'null') continue;
    if (isReasoningEffort(value)) efforts.add(value);
    else onUnknown(value);
  }
  return [...efforts];
}

export function normalizeCatalogCost(cost: unknown): CatalogCost | undefined {
  const published = optionalRecord(cost, 'cost');
  if (!published) return undefined;
  // Sorted by threshold whatever the published order, so sizes 50 and 20 come out as 20 and 50.
  const tiers = contextTiers(published).toSorted((a, b) => a.afterInputTokens - b.afterInputTokens);
  const normalized = withoutAbsent({
    ...rates(published),
    reasoning: price(published.reasoning),
    tiers: tiers.length > 0 ? tiers : undefined,
  });
  // A cost without one usable price or tier counts as no cost at all.
  return Object.keys(normalized).length > 0 ? normalized : undefined;
}

function contextTiers(cost: Fields): NonNullable<CatalogCost['tiers']> {
  if (cost.tiers !== undefined && !Array.isArray(cost.tiers)) throw new ModelFault('cost.tiers is not a list');
  const tiers = ((cost.tiers ?? []) as unknown[]).flatMap((entry, index) => {
    const tier = isRecord(entry) ? entry.tier : undefined;
    if (!isRecord(entry) || !isRecord(tier)) throw new ModelFault(`cost.tiers[${index}] is not a tier`);
    // Tiers of another type are skipped before their size is checked, so they cannot cost the
    // model. A tier without a type counts as a context tier.
    if (tier.type !== undefined && tier.type !== 'context') return [];
    const afterInputTokens = validTokenCount(tier.size);
    if (afterInputTokens === undefined) throw new ModelFault(`cost.tiers[${index}].tier.size is missing`);
    return [{ afterInputTokens, ...rates(entry) }];
  });
  const over200k = cost.context_over_200k;
  // The single price above 200,000 tokens serves only when no context tier was found, which
  // includes a list holding nothing but other types.
  if (tiers.length > 0 || over200k === undefined) return tiers;
  if (!isRecord(over200k)) throw new ModelFault('cost.context_over_200k is not an object');
  return [{ afterInputTokens: 200_000, ...rates(over200k) }];
}

/**
 * Zero is kept as a price; negative, infinite or non-numeric values are treated as absent, without
 * a note.
 */
const price = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;

const rates = (cost: Fields): CatalogRates =>
  withoutAbsent({
    input: price(cost.input),
    output: price(cost.output),
    cacheRead: price(cost.cache_read),
    cacheWrite: price(cost.cache_write),
  });

function normalizeInterleaved(value: unknown): CatalogModel['interleaved'] {
  if (value === true) return true;
  return isRecord(value) && typeof value.field === 'string' ? { field: value.field } : undefined;
}

const isModelId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 256 && /^\S+$/.test(value);

/**
 * Absent is fine, but a wrong shape loses the model; null is not absent and fails as well.
 */
function optionalRecord(value: unknown, name: string): Fields | undefined {
  if (value === undefined || isRecord(value)) return value;
  throw new ModelFault(`${name} is not an object`);
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? (value as unknown[]).filter((entry) => typeof entry === 'string') : [];

/**
 * Looks at the top level only and removes undefined alone: null, false, 0 and empty objects stay.
 */
function withoutAbsent<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}
