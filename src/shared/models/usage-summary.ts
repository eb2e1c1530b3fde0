import type { SubscriptionRuntimeId } from '../subscription-runtimes.ts';

// What the user spent, as the dashboard, the table export and remote surfaces show it.

/** The columns of the exported table, in their order. */
export const USAGE_COST_COLUMNS = [
  'inputTokens',
  'outputTokens',
  'cacheReadTokens',
  'cacheWriteTokens',
  'totalTokens',
  'cost',
  'unknownCostTurns',
] as const;

export type UsageCostTotals = Record<(typeof USAGE_COST_COLUMNS)[number], number>;

export const SUBSCRIPTION_TOKEN_COUNTS = [
  'inputTokens',
  'outputTokens',
  'totalTokens',
  'cacheReadTokens',
  'cacheWriteTokens',
  'reasoningOutputTokens',
] as const;

/** Tokens of the user's own plans: they have no price. */
export type SubscriptionTokenTotals = Record<(typeof SUBSCRIPTION_TOKEN_COUNTS)[number], number>;

interface Periods<T> {
  today: T;
  thisWeek: T;
  thisMonth: T;
}

export interface UsageSummary extends Periods<UsageCostTotals> {
  perVendor: ({ vendor: string; model: '*' } & UsageCostTotals)[];
  perModel: ({ vendor: string; model: string } & UsageCostTotals)[];
  trend: ({ date: string } & UsageCostTotals)[];
  topConversations: ({ sessionId: string; turns: number; firstInput: string } & UsageCostTotals)[];
  subscription: Periods<SubscriptionTokenTotals> & {
    perRuntime: ({ provider: SubscriptionRuntimeId; model: '*' } & SubscriptionTokenTotals)[];
    perModel: ({ provider: SubscriptionRuntimeId; model: string } & SubscriptionTokenTotals)[];
    trend: ({ date: string } & SubscriptionTokenTotals)[];
    sources: Record<'provider-reported' | 'local-estimate', SubscriptionTokenTotals>;
  };
  generatedAt: string;
}
