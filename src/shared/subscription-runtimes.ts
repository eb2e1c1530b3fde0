// Programs that answer chat on the user's own plan instead of an API key. What windows, settings and the
// model calls all need to know about them: which one is chosen, and what a round of it used.
export const SUBSCRIPTION_RUNTIME_IDS = ['codex', 'chatgpt-plan', 'kimi-code', 'grok-build', 'claude-code'] as const;
export type SubscriptionRuntimeId = (typeof SUBSCRIPTION_RUNTIME_IDS)[number];

export interface SubscriptionRuntimeSelection {
  readonly kind: 'subscription';
  readonly provider: SubscriptionRuntimeId;
  readonly model?: string;
}

/** The tokens of one round that no API bill will show. */
export interface TurnUsageRecord {
  provider: SubscriptionRuntimeId;
  model: string;
  source: 'provider-reported' | 'local-estimate';
  billable: false;
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
  reasoningOutputTokens?: number;
  contextWindow?: number;
}

export const isSubscriptionRuntimeId = (value: unknown): value is SubscriptionRuntimeId =>
  SUBSCRIPTION_RUNTIME_IDS.some((id) => id === value);
