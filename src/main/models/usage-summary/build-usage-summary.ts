/*
 * Folds the audit rows of finished turns into one summary of spending and one of plan tokens. A
 * single pass finds the day of each row and adds its amounts to the periods, vendors, models, days
 * and sessions it belongs to. Plan usage and priced usage are handled one after the other, so a
 * row may feed both, one or neither. The totals are changed in place while the rows are read, and
 * they are sorted only after the last row.
 */
import { addDaysToDayKey, dayKeyOf } from '../../../shared/day-key.ts';
import { computeCost } from '../../../shared/models/cost.ts';
import type { PricingOverride } from '../../../shared/models/pricing-overrides.ts';
import { knownModelPricing, resolveModelPricing } from '../../../shared/models/pricing.ts';
import {
  SUBSCRIPTION_TOKEN_COUNTS,
  USAGE_COST_COLUMNS,
  type SubscriptionTokenTotals,
  type UsageCostTotals,
  type UsageSummary,
} from '../../../shared/models/usage-summary.ts';
import { normalizeSubscriptionUsageTelemetry } from '../../../shared/subscription-runtimes.ts';
import { turnModelUsages, type TurnAuditRow, type TurnModelUsage } from './turn-model-usages.ts';

const TOP_CONVERSATIONS = 5;

/**
 * Each call makes a new object. The totals are changed in place, so a shared one would mix the
 * counts of different groups.
 */
const zeroes = <K extends string>(names: readonly K[]) =>
  Object.fromEntries(names.map((name) => [name, 0])) as Record<K, number>;

/**
 * A missing amount counts as 0. A name that totals lacks would turn into NaN there, so both sides
 * have to use the same columns.
 */
function add<K extends string>(totals: Record<K, number>, amounts: Readonly<Partial<Record<K, number>>>): void {
  for (const [name, amount] of Object.entries(amounts) as [K, number | undefined][]) totals[name] += amount ?? 0;
}

/** Totals by a key, each made when it is first met. */
class Groups<Head extends object, Totals> {
  readonly #groups = new Map<string, Head & Totals>();
  readonly #zero: () => Totals;

  constructor(zero: () => Totals) {
    this.#zero = zero;
  }

  /**
   * The head matters only when the key is new; later calls get the first one back. The result is
   * the live object in the map, so whatever the caller adds to it stays counted.
   */
  at(key: string, head: Head): Head & Totals {
    const known = this.#groups.get(key);
    if (known) return known;
    const made = { ...head, ...this.#zero() };
    this.#groups.set(key, made);
    return made;
  }

  sorted(compare: (a: Head & Totals, b: Head & Totals) => number): (Head & Totals)[] {
    // The sort is stable: groups that compare as equal keep the order in which they were first
    // met.
    return [...this.#groups.values()].toSorted(compare);
  }
}

/**
 * Compares by code unit and not by locale. Day keys have year and month first, so this puts them
 * in order of time.
 */
const byText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
const byDate = (a: { date: string }, b: { date: string }) => byText(a.date, b.date);
const byCost = (a: UsageCostTotals, b: UsageCostTotals) => b.cost - a.cost;
const byTokens = (a: { totalTokens: number }, b: { totalTokens: number }) => b.totalTokens - a.totalTokens;

/** Days and weeks are those of the user's calendar; a week begins on Monday. */
export function periodStarts(now: number): { today: string; thisWeek: string; thisMonth: string } {
  const today = dayKeyOf(now);
  // getDay gives 0 for Sunday, and the shift makes Monday 0 and Sunday 6. On a Wednesday, 3 + 6 =
  // 9 leaves 2 days to go back.
  const daysSinceMonday = (new Date(now).getDay() + 6) % 7;
  return { today, thisWeek: addDaysToDayKey(today, -daysSinceMonday), thisMonth: `${today.slice(0, 7)}-01` };
}

export function buildUsageSummary(
  rows: Iterable<TurnAuditRow>,
  now: number = Date.now(),
  overrides: readonly PricingOverride[] = [],
): UsageSummary {
  const starts = periodStarts(now);
  const cost = () => zeroes(USAGE_COST_COLUMNS);
  const tokens = () => zeroes(SUBSCRIPTION_TOKEN_COUNTS);

  const periods = { today: cost(), thisWeek: cost(), thisMonth: cost() };
  const perVendor = new Groups<{ vendor: string; model: '*' }, UsageCostTotals>(cost);
  const perModel = new Groups<{ vendor: string; model: string }, UsageCostTotals>(cost);
  const trend = new Groups<{ date: string }, UsageCostTotals>(cost);
  // The head carries turns as well, which the loop raises by hand since it is not among the cost
  // columns passed to add.
  const sessions = new Groups<{ sessionId: string; turns: number; firstInput: string }, UsageCostTotals>(cost);

  type Runtime = UsageSummary['subscription']['perRuntime'][number]['provider'];
  const planPeriods = { today: tokens(), thisWeek: tokens(), thisMonth: tokens() };
  const perRuntime = new Groups<{ provider: Runtime; model: '*' }, SubscriptionTokenTotals>(tokens);
  const perPlanModel = new Groups<{ provider: Runtime; model: string }, SubscriptionTokenTotals>(tokens);
  const planTrend = new Groups<{ date: string }, SubscriptionTokenTotals>(tokens);
  const sources = { 'provider-reported': tokens(), 'local-estimate': tokens() };

  // The week and the month have a lower bound only. They are tested apart because a week can begin
  // in the month before: if the 1st is a Wednesday, a row of the day before counts for the week
  // but not for the month.
  function inPeriods<T>(of: Record<'today' | 'thisWeek' | 'thisMonth', T>, date: string): T[] {
    return [
      ...(date === starts.today ? [of.today] : []),
      ...(date >= starts.thisWeek ? [of.thisWeek] : []),
      ...(date >= starts.thisMonth ? [of.thisMonth] : []),
    ];
  }

  for (const row of rows) {
    const time = Date.parse(row.timestamp);
    // A row whose time cannot be read belongs to no day, so it is left out of all totals.
    if (Number.isNaN(time)) continue;
    const date = dayKeyOf(time);

    for (const value of Array.isArray(row.subscriptionUsage) ? (row.subscriptionUsage as unknown[]) : []) {
      const usage = normalizeSubscriptionUsageTelemetry(value);
      // Only the record that fails the check is dropped; the others in the same row still count.
      if (!usage) continue;
      const { provider, model, source } = usage;
      // Picks the token counts alone, so that provider, model and source are not added up as
      // numbers.
      const amounts = Object.fromEntries(SUBSCRIPTION_TOKEN_COUNTS.map((name) => [name, usage[name]]));
      for (const totals of [
        ...inPeriods(planPeriods, date),
        sources[source],
        perRuntime.at(provider, { provider, model: '*' }),
        perPlanModel.at(`${provider}/${model}`, { provider, model }),
        planTrend.at(date, { date }),
      ]) {
        add<(typeof SUBSCRIPTION_TOKEN_COUNTS)[number]>(totals, amounts);
      }
    }

    const usages = turnModelUsages(row);
    // Leaving before the session is looked up keeps turns with plan usage alone out of the
    // conversations.
    if (usages.length === 0) continue;
    const { sessionId } = row;
    // The input of the first counted row stays, so which one is kept depends on the order of the
    // rows.
    const session = sessions.at(sessionId, { sessionId, turns: 0, firstInput: row.input ?? '' });
    // Counted once for the row, outside the loop over its models: a turn that used three models is
    // still one turn.
    session.turns += 1;
    for (const usage of usages) {
      const { vendor, model } = usage;
      const amounts = costOf(usage, overrides);
      for (const totals of [
        ...inPeriods(periods, date),
        perVendor.at(vendor, { vendor, model: '*' }),
        perModel.at(`${vendor}/${model}`, { vendor, model }),
        trend.at(date, { date }),
        session,
      ]) {
        add<(typeof USAGE_COST_COLUMNS)[number]>(totals, amounts);
      }
    }
  }

  // Periods are spread to the top level. Conversations of equal cost, such as those without a
  // known price, are ranked by tokens before the list is cut to five.
  return {
    ...periods,
    perVendor: perVendor.sorted(byCost),
    perModel: perModel.sorted(byCost),
    trend: trend.sorted(byDate),
    topConversations: sessions.sorted((a, b) => byCost(a, b) || byTokens(a, b)).slice(0, TOP_CONVERSATIONS),
    subscription: {
      ...planPeriods,
      perRuntime: perRuntime.sorted((a, b) => byTokens(a, b) || byText(a.provider, b.provider)),
      perModel: perPlanModel.sorted(
        (a, b) => byTokens(a, b) || byText(a.provider, b.provider) || byText(a.model, b.model),
      ),
      trend: planTrend.sorted(byDate),
      sources,
    },
    generatedAt: new Date(now).toISOString(),
  };
}

function costOf(usage: TurnModelUsage, overrides: readonly PricingOverride[]): UsageCostTotals {
  const { vendor, model, tokenUsage } = usage;
  const { inputTokens, outputTokens, cacheReadTokens = 0, cacheWriteTokens = 0 } = tokenUsage;
  // A turn that was not priced when it ran stays so: today's price is not what it cost.
  const pricing =
    vendor === 'unknown'
      ? undefined
      : knownModelPricing(usage.pricing ?? resolveModelPricing(vendor, model, overrides));
  // Claude counts cached tokens beside the input, the others within it.
  const besideInput = vendor === 'claude' ? cacheReadTokens + cacheWriteTokens : 0;
  // With 100 in, 20 out, 30 read from the cache and 10 written, Claude's total is 160 and another
  // vendor's is 120. Without a price the cost is 0, and unknownCostTurns tells this apart from a
  // turn that was free.
  return {
    inputTokens,
    outputTokens,
    cacheReadTokens,
    cacheWriteTokens,
    totalTokens: inputTokens + outputTokens + besideInput,
    cost: pricing ? computeCost(tokenUsage, pricing.rates, vendor) : 0,
    unknownCostTurns: pricing ? 0 : 1,
  };
}
