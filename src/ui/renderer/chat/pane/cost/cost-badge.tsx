/*
 * Shows the probable price of an unsent message as a small label. The visible amount is the
 * expected total, and the cost level picks its colour. The hover title gives the input size and
 * the highest possible cost, unless the estimate carries a catalog entry to name instead.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { TEST_IDS } from '../../../kit/test-ids.ts';
import type { CostEstimate, CostLevel } from './pre-send-cost.ts';

const TONES: Readonly<Record<CostLevel, string>> = {
  muted: 'text-muted-foreground',
  trivial: 'text-muted-foreground',
  low: 'text-success',
  medium: 'text-warning',
  high: 'text-destructive',
};

/** What the message will probably cost, beside the button that sends it. */
export function CostBadge({ estimate, level }: { estimate: CostEstimate; level: CostLevel }) {
  const { t, locale } = useI18n();
  const { pricingKnown, expected, inputTokens, total, catalogListsZero } = estimate;
  // Without a known price the amounts in the estimate are 0, and showing them would read as free
  // of charge.
  if (!pricingKnown) return null;
  const money = (amount: number) => formatMoney(amount, locale);
  const detail = t('chatView.costEstimateDetail', {
    input: new Intl.NumberFormat(locale).format(inputTokens),
    max: money(total),
  });
  return (
    <span
      data-testid={TEST_IDS.tokenCostBadge}
      data-level={level}
      title={catalogListsZero ?? detail}
      className={`shrink-0 px-1 tabular-nums ${TONES[level]}`}
    >
      {t('chatView.costEstimate', { cost: money(expected.total) })}
    </span>
  );
}

/**
 * Below 0.1 a third decimal is allowed, so 0.004 does not shrink to 0.00; 0.25 keeps two.
 */
const formatMoney = (amount: number, locale: string): string =>
  new Intl.NumberFormat(locale, {
    style: 'currency',
    currency: 'USD',
    minimumFractionDigits: 2,
    maximumFractionDigits: amount < 0.1 ? 3 : 2,
  }).format(amount);
