import type { TurnUsageRecord } from './subscription-runtimes.ts';

export interface TokenUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
  reasoningTokens?: number;
}

export interface ModelUsage {
  vendorProvider: string;
  vendorModel: string;
  /** The price that held when the turn ran. */
  pricing?: unknown;
  tokenUsage: TokenUsage;
}

/** What one turn took, shown under its answer and kept with it. */
export interface TurnSummary {
  turnDurationMs: number;
  toolCount: number;
  cumulativeToolMs: number;
  tokensIn: number;
  freshInputTokens: number;
  tokensOut: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
  vendorProvider?: string;
  vendorModel?: string;
  usageByModel?: ModelUsage[];
  subscriptionUsage?: TurnUsageRecord[];
  breakdown?: Record<string, unknown>;
  endedByEndTurn?: true;
  /** The answer ends where the model's output limit cut it. */
  cutAtLengthLimit?: true;
}
