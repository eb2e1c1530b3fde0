/*
 * Settles the price of a model from up to three sources and says which one it came from. An
 * override of the user ends the search; otherwise the catalogue's price and the endpoint's report
 * are both brought into the same TokenRates shape and weighed against each other. A price of zero
 * for both input and output counts as no price, so such a model ends as unknown instead of free.
 * Callers tell the outcomes apart by the source field.
 */
import { activeModelCatalog, type CatalogCost } from './catalog.ts';
import { allowsImplicitModelLimits, catalogEntryName, resolveCatalogKey } from './catalog-lookup.ts';
import type { ReportedPricing } from './model-list.ts';
import type { PricingOverride } from './pricing-overrides.ts';

// Which prices hold for a model: the user's, the endpoint's or the catalogue's. All are for a million tokens.

export interface PriceTier {
  /** The tier holds for prompts of more tokens than this. */
  afterInputTokens: number;
  inputPer1M?: number;
  outputPer1M?: number;
  cacheReadPer1M?: number;
  cacheWritePer1M?: number;
}

export interface TokenRates {
  inputPer1M: number;
  outputPer1M: number;
  cacheReadPer1M?: number;
  cacheWritePer1M?: number;
  reasoningPer1M?: number;
  /** The reasoning price holds for the whole output of a call that reasoned. */
  reasoningRateScope?: 'output';
  /**
   * Tiers built from the catalogue are in ascending order of their threshold.
   */
  tiers?: PriceTier[];
}

export interface KnownModelRates {
  /** "pricing-catalog" stands only in records of older releases. */
  source: 'user' | 'endpoint-report' | 'model-catalog' | 'pricing-catalog';
  rates: TokenRates;
  catalogEntry?: string;
}

export interface UnknownModelRates {
  source: 'unknown';
  /** The catalogue has the model, at no price. */
  catalogListsZero?: string;
}

export type ModelRates = KnownModelRates | UnknownModelRates;

/**
 * One price above zero is enough, so a model with free input and paid output still counts as
 * priced.
 */
const listsPrice = (rates: TokenRates | undefined): rates is TokenRates =>
  rates !== undefined && (rates.inputPer1M > 0 || rates.outputPer1M > 0);

export function resolveModelPricing(
  vendor: string,
  model: string,
  overrides: readonly PricingOverride[] = [],
  route?: { reported?: ReportedPricing; baseUrl?: string },
): ModelRates {
  // Names must match exactly, including case. An override counts even when its prices are zero,
  // because listsPrice is not asked here.
  const override = overrides.find((candidate) => candidate.vendor === vendor && candidate.model === model);
  if (override) {
    // Vendor and model are taken out so that the rates hold nothing but prices.
    const { vendor: _vendor, model: _model, ...rates } = override;
    return { source: 'user', rates };
  }

  const entry = resolveCatalogKey(activeModelCatalog(), vendor, model);
  const listed = entry && catalogRates(entry.model.cost, entry.provider);
  const reported = route?.reported && endpointRates(route.reported);
  // The endpoint knows its own prices, except where it is the vendor's own: there the catalogue is more complete.
  if (reported && !(listsPrice(listed) && allowsImplicitModelLimits(vendor, route.baseUrl))) {
    return { source: 'endpoint-report', rates: reported };
  }
  // A catalogue entry that lacks an input or output price ends here, without catalogListsZero:
  // that mark is kept for models listed at zero.
  if (!entry || !listed) return { source: 'unknown' };
  const catalogEntry = catalogEntryName(entry);
  return listsPrice(listed)
    ? { source: 'model-catalog', rates: listed, catalogEntry }
    : { source: 'unknown', catalogListsZero: catalogEntry };
}

export function knownModelPricing(pricing: ModelRates): KnownModelRates | undefined {
  return pricing.source === 'unknown' ? undefined : pricing;
}

function catalogRates(cost: CatalogCost | undefined, provider: string): TokenRates | undefined {
  // A missing price is not read as zero, since that would make the model look free.
  if (cost?.input === undefined || cost.output === undefined) return undefined;
  // A reasoning price of zero or none is left out, so it is not mistaken for free reasoning.
  const reasons = (cost.reasoning ?? 0) > 0;
  return {
    inputPer1M: cost.input,
    outputPer1M: cost.output,
    ...(cost.cacheRead !== undefined && { cacheReadPer1M: cost.cacheRead }),
    ...(cost.cacheWrite !== undefined && { cacheWritePer1M: cost.cacheWrite }),
    ...(reasons && { reasoningPer1M: cost.reasoning }),
    ...(reasons && provider === 'alibaba-cn' && { reasoningRateScope: 'output' as const }),
    ...(cost.tiers?.length && {
      tiers: cost.tiers
        .map(({ afterInputTokens, input, output, cacheRead, cacheWrite }) => ({
          afterInputTokens,
          ...(input !== undefined && { inputPer1M: input }),
          ...(output !== undefined && { outputPer1M: output }),
          ...(cacheRead !== undefined && { cacheReadPer1M: cacheRead }),
          ...(cacheWrite !== undefined && { cacheWritePer1M: cacheWrite }),
        }))
        .toSorted((a, b) => a.afterInputTokens - b.afterInputTokens),
    }),
  };
}

/** Endpoints state the price of one token as text. */
function perMillion(text: string | undefined): number | undefined {
  const plain = text?.trim() ?? '';
  // The pattern comes first because Number('') is 0, which would turn a missing price into a free
  // one. It also refuses signs and hexadecimal. As an example, '1.5e-5' becomes 15.
  const price = /^\d+(?:\.\d+)?(?:e[+-]?\d+)?$/i.test(plain) ? Number(plain) * 1_000_000 : Number.NaN;
  // Twelve digits cut off the noise that the multiplication can leave. A text such as '1e400'
  // passes the pattern but is infinite, and so yields no price.
  return Number.isFinite(price) ? Number(price.toPrecision(12)) : undefined;
}

function endpointRates(reported: ReportedPricing): TokenRates | undefined {
  const inputPer1M = perMillion(reported.prompt);
  const outputPer1M = perMillion(reported.completion);
  // Both main prices are needed; an unreadable cache or reasoning price is merely left out.
  if (inputPer1M === undefined || outputPer1M === undefined) return undefined;
  const cacheReadPer1M = perMillion(reported.inputCacheRead);
  const cacheWritePer1M = perMillion(reported.inputCacheWrite);
  const reasoningPer1M = perMillion(reported.internalReasoning);
  const rates: TokenRates = {
    inputPer1M,
    outputPer1M,
    ...(cacheReadPer1M !== undefined && { cacheReadPer1M }),
    ...(cacheWritePer1M !== undefined && { cacheWritePer1M }),
    ...(reasoningPer1M && { reasoningPer1M }),
  };
  // A report of zeros counts as no report, which leaves the decision to the catalogue.
  return listsPrice(rates) ? rates : undefined;
}
