/*
 * Translates between a thinking budget in tokens and the named levels that models take. The rungs
 * are the shared scale: a budget is matched to the nearest one, and an output limit cuts off those
 * that do not fit below it. Claude models get a separate reading of their catalogue entry, which
 * decides between a numeric budget, adaptive thinking and neither.
 */
import { isNonNegativeSafeInteger } from '../safe-integer.ts';
import type { CatalogEffort, CatalogModel } from './catalog.ts';
import { normalizeLlmOutputTokenLimit } from './token-limits.ts';
import { requestedLlmThinkingBudgetTokens } from './vendor-settings.ts';

// The user sets one thinking budget in tokens; models want levels, budgets or nothing.

export const REASONING_RUNGS = [
  { key: 'low', budget: 4_000 },
  { key: 'medium', budget: 8_000 },
  { key: 'high', budget: 16_000 },
  { key: 'xhigh', budget: 32_000 },
  { key: 'max', budget: 64_000 },
] as const;

export type ReasoningRung = (typeof REASONING_RUNGS)[number];
export type ReasoningEffort = CatalogEffort;

/** From the least effort to the most. */
export const REASONING_EFFORTS: readonly ReasoningEffort[] = [
  'none',
  'minimal',
  ...REASONING_RUNGS.map((rung) => rung.key),
];

export function isReasoningEffort(value: unknown): value is ReasoningEffort {
  return REASONING_EFFORTS.some((effort) => effort === value);
}

export function assertReasoningEffort(effort: unknown): asserts effort is ReasoningEffort {
  if (!isReasoningEffort(effort)) throw new Error('Invalid reasoning effort');
}

/** The nearest rung; between two, the cheaper one. */
export function reasoningEffortForBudget(budget: number): ReasoningRung['key'] {
  // Negative, fractional and NaN budgets are refused, since no distance to them would make sense.
  if (!isNonNegativeSafeInteger(budget)) throw new Error('Invalid reasoning budget');
  const distance = (rung: ReasoningRung) => Math.abs(rung.budget - budget);
  // The strict comparison keeps the earlier rung on a tie: 6,000 lies 2,000 from both low and
  // medium and gives low, while 6,001 gives medium.
  return REASONING_RUNGS.reduce((best: ReasoningRung, rung) => (distance(rung) < distance(best) ? rung : best)).key;
}

/** Thinking counts towards the answer, so a budget has to leave room below the output limit. */
export function getLlmThinkingBudgetRungs(outputTokenLimit: unknown, includeMax = false): ReasoningRung[] {
  const limit = normalizeLlmOutputTokenLimit(outputTokenLimit);
  // The budget must be strictly less than the limit, so a limit of 16,000 leaves low and medium
  // but not high.
  return REASONING_RUNGS.filter((rung) => rung.budget < limit && (includeMax || rung.key !== 'max'));
}

export function getLlmThinkingBudgetLimit(outputTokenLimit: unknown): number {
  const highest = getLlmThinkingBudgetRungs(outputTokenLimit, true).at(-1);
  // Below the smallest rung the limit is one token less than the output: 4,000 gives 3,999.
  return highest?.budget ?? Math.max(0, normalizeLlmOutputTokenLimit(outputTokenLimit) - 1);
}

export function normalizeLlmThinkingBudgetTokens(budget: unknown, outputTokenLimit: unknown): number {
  // The request is capped, not moved to a rung: with an output limit of 16,000 the cap is 8,000,
  // and 5,000 would stay as it is.
  return Math.min(requestedLlmThinkingBudgetTokens(budget), getLlmThinkingBudgetLimit(outputTokenLimit));
}

export interface ClaudeRequestShape {
  numericThinking: boolean;
  adaptiveThinking: boolean;
  interleavedThinking: boolean;
}

/**
 * An unknown model, or one that does not reason, gets false throughout. A numeric budget takes
 * precedence over effort levels, so numeric and adaptive are never both true, and interleaving
 * needs the numeric form.
 */
export function claudeRequestShape(model: CatalogModel | undefined): ClaudeRequestShape {
  const reasoning = model?.reasoning?.supported ? model.reasoning : undefined;
  const numericThinking = reasoning?.budgetTokens !== undefined;
  return {
    numericThinking,
    adaptiveThinking: !numericThinking && (reasoning?.effort?.length ?? 0) > 0,
    interleavedThinking: numericThinking && model?.interleaved === true,
  };
}

export function claudeBetaHeaders({ interleavedThinking }: { interleavedThinking: boolean }): string[] {
  return interleavedThinking ? ['interleaved-thinking-2025-05-14'] : [];
}
