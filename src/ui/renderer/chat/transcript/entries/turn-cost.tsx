/*
 * Works out what a turn cost and shows it in a badge next to the token count. turnCost goes
 * through the usage of each model, prefers the price stored with that usage over the lookup it was
 * given, and adds up the amounts. It reads no context itself, so it can also be called outside a
 * component; TurnCost passes it the pricing and the active vendor.
 */
import { createContext, use } from 'react';
import { computeCost, normalizeAiSdkUsageForCost } from '../../../../../shared/models/cost.ts';
import { knownModelPricing, type ModelRates, resolveModelPricing } from '../../../../../shared/models/pricing.ts';
import { parseResolvedModelPricing } from '../../../../../shared/models/stored-pricing.ts';
import type { ModelUsage, TurnSummary } from '../../../../../shared/turn-summary.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { TEST_IDS } from '../../../kit/test-ids.ts';
import { TranscriptSettingsContext } from '../transcript-context.ts';

/** The prices of a model, with the user's corrections where the owner of the transcript knows them. */
const PricingContext = createContext((vendor: string, model: string): ModelRates => resolveModelPricing(vendor, model));

type Pricing = (vendor: string, model: string) => ModelRates;

/** What a turn cost, or nothing when the price of a model in it is not known. */
export function turnCost(summary: TurnSummary, pricing: Pricing, activeVendor?: string): number | undefined {
  if (summary.subscriptionUsage?.length) return undefined; // paid for with a plan
  let total = 0;
  for (const { vendorProvider, vendorModel, pricing: stored, tokenUsage } of usagesOf(summary, activeVendor)) {
    // A single model without a known price makes the whole result undefined, since a partial sum
    // would look like the full cost. Callers must keep undefined apart from 0, which is a real
    // total.
    const known = knownModelPricing(parseResolvedModelPricing(stored) ?? pricing(vendorProvider, vendorModel));
    if (!known) return undefined;
    total += computeCost(normalizeAiSdkUsageForCost(tokenUsage, vendorProvider), known.rates, vendorProvider);
  }
  return total;
}

function usagesOf(summary: TurnSummary, activeVendor: string | undefined): readonly ModelUsage[] {
  // The list per model comes first. Without it, one usage is built from the turn's totals, with
  // the active vendor standing in when the summary names none.
  if (summary.usageByModel?.length) return summary.usageByModel;
  const { freshInputTokens, tokensOut: outputTokens, cacheReadTokens = 0, cacheWriteTokens = 0 } = summary;
  const { vendorProvider = activeVendor ?? '', vendorModel = '' } = summary;
  // Input is counted here with the cache reads inside it: 100 fresh and 900 cached tokens give
  // inputTokens 1000, with cacheReadTokens 900 beside it.
  const inputTokens = freshInputTokens + cacheReadTokens;
  return [
    { vendorProvider, vendorModel, tokenUsage: { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens } },
  ];
}

export function TurnCost({ summary }: { summary: TurnSummary }) {
  const { t, locale } = useI18n();
  const pricing = use(PricingContext);
  const { showsCost, activeVendor } = use(TranscriptSettingsContext);
  const { freshInputTokens, tokensOut, cacheReadTokens = 0 } = summary;
  const total = freshInputTokens + cacheReadTokens + tokensOut;
  // Hooks must stay above this return, so that they run in the same order in every drawing.
  if (!showsCost || total === 0) return null; // a provider that was cut off never said how many there were
  const count = (value: number) => new Intl.NumberFormat(locale, { notation: 'compact' }).format(value);
  const cost = turnCost(summary, pricing, activeVendor);
  const detail = { input: count(freshInputTokens), output: count(tokensOut), cached: count(cacheReadTokens) };
  return (
    <span
      data-testid={TEST_IDS.tokenCostBadge}
      title={t('assistantCard.tokensDetail', detail)}
      className="ml-1 whitespace-nowrap tabular-nums"
    >
      {t('assistantCard.tokens', { count: count(total) })}
      {cost !== undefined && ` · ${formatCost(cost, locale)}`}
    </span>
  );
}

function formatCost(cost: number, locale: string): string {
  // Small sums keep two significant digits, as two decimals would round many of them to nothing:
  // in US English 0.01234 gives $0.012, and 12.3456 gives $12.35.
  const digits = cost < 1 ? { maximumSignificantDigits: 2 } : { maximumFractionDigits: 2 };
  return new Intl.NumberFormat(locale, { style: 'currency', currency: 'USD', ...digits }).format(cost);
}
