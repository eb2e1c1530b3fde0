/*
 * Turns a stored price record of unknown shape back into ModelRates, or undefined when a price in
 * it does not hold. parseResolvedModelPricing checks the source and passes the rates to
 * parseRates, which requires the base prices and then takes one of three ways: surcharge, tiers or
 * flat. Failure travels up as undefined through each helper, so no half-read record gets out.
 */
import { isRecord } from '../is-record.ts';
import { isPricingOverrideRate as isRate } from './pricing-overrides.ts';
import type { ModelRates, PriceTier, TokenRates } from './pricing.ts';

// A finished turn keeps the prices that it was made under. They come back from files of any age, so
// each member is checked, and a record that is wrong in one place is not trusted in another.

const PRICED_SOURCES = ['user', 'endpoint-report', 'model-catalog', 'pricing-catalog'] as const;
/**
 * The prices a tier may change; reasoning is not among them, which withSurcharge has to respect.
 */
const TIER_PRICES = ['inputPer1M', 'outputPer1M', 'cacheReadPer1M', 'cacheWritePer1M'] as const;

type Fields = Readonly<Record<string, unknown>>;

const asFields = (value: unknown): Fields | undefined => (isRecord(value) ? value : undefined);

export function parseResolvedModelPricing(value: unknown): ModelRates | undefined {
  const record = asFields(value);
  if (!record) return undefined;
  // An unknown price is a valid answer without rates, unlike undefined, which means the record
  // could not be read.
  if (record.source === 'unknown') {
    const { catalogListsZero } = record;
    return { source: 'unknown', ...(typeof catalogListsZero === 'string' && { catalogListsZero }) };
  }
  const source = PRICED_SOURCES.find((candidate) => candidate === record.source);
  const stored = asFields(record.rates);
  const rates = stored && parseRates(stored);
  if (!source || !rates) return undefined;
  const { catalogEntry } = record;
  // A label that is no string is dropped, while a bad rate rejects the whole record.
  return { source, rates, ...(typeof catalogEntry === 'string' && { catalogEntry }) };
}

function parseRates(stored: Fields): TokenRates | undefined {
  const { inputPer1M, outputPer1M, reasoningRateScope } = stored;
  if (!isRate(inputPer1M) || !isRate(outputPer1M)) return undefined;
  // Missing optional prices are fine and give an empty object; undefined comes back only for a
  // price that is present and bad.
  const optional = pickRates(stored, ['cacheReadPer1M', 'cacheWritePer1M', 'reasoningPer1M']);
  if (!optional || (reasoningRateScope !== undefined && reasoningRateScope !== 'output')) return undefined;
  const rates: TokenRates = {
    inputPer1M,
    outputPer1M,
    ...optional,
    ...(reasoningRateScope === 'output' && { reasoningRateScope }),
  };
  // Looked at before the tiers, so that a record with both forms reaches withSurcharge and is
  // refused there.
  if (stored.surchargeInputThreshold !== undefined) return withSurcharge(rates, stored);
  if (stored.tiers === undefined) return rates;
  const tiers = parseTiers(stored.tiers);
  return tiers && { ...rates, tiers };
}

function parseTiers(value: unknown): PriceTier[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const tiers = (value as unknown[]).map((entry) => {
    const stored = asFields(entry);
    const prices = stored && pickRates(stored, TIER_PRICES);
    return prices && isRate(stored.afterInputTokens)
      ? { afterInputTokens: stored.afterInputTokens, ...prices }
      : undefined;
  });
  // One bad tier rejects them all, since skipping it would price long prompts wrongly. An empty
  // list passes.
  return tiers.every((tier) => tier !== undefined) ? tiers : undefined;
}

/** The form of older releases: long prompts cost a multiple. It becomes the tier that it meant. */
function withSurcharge(rates: TokenRates, stored: Fields): TokenRates | undefined {
  const threshold = stored.surchargeInputThreshold;
  // A multiplier that was not stored leaves the price as it is.
  const inputTimes = stored.surchargeInputMultiplier ?? 1;
  const outputTimes = stored.surchargeOutputMultiplier ?? 1;
  if (!isRate(threshold) || !isRate(inputTimes) || !isRate(outputTimes) || stored.tiers !== undefined) return undefined;
  if (rates.reasoningPer1M !== undefined && outputTimes !== 1) return undefined; // a tier has no reasoning price
  // With input at 3, output at 15, multipliers of 2 and 1.5 and no cache prices, the tier charges
  // 6 for input, 22.5 for output and 6 for both cache prices, which start from the input price.
  const tier: PriceTier = {
    afterInputTokens: threshold,
    inputPer1M: rates.inputPer1M * inputTimes,
    outputPer1M: rates.outputPer1M * outputTimes,
    cacheReadPer1M: (rates.cacheReadPer1M ?? rates.inputPer1M) * inputTimes,
    cacheWritePer1M: (rates.cacheWritePer1M ?? rates.inputPer1M) * inputTimes,
  };
  return { ...rates, tiers: [tier] };
}

function pickRates<K extends string>(stored: Fields, keys: readonly K[]): Partial<Record<K, number>> | undefined {
  // Only undefined counts as missing; a stored null is present and has to pass isRate.
  const present = keys.filter((key) => stored[key] !== undefined);
  if (!present.every((key) => isRate(stored[key]))) return undefined;
  return Object.fromEntries(present.map((key) => [key, stored[key]])) as Partial<Record<K, number>>;
}
