/*
 * Turns a token usage and rates per million tokens into one amount. computeCost cleans the counts,
 * lets ratesForPrompt pick a tier by prompt size, prices output with reasoning, and then prices
 * the input in one of two ways, depending on the vendor. Claude usage must have gone through
 * normalizeAiSdkUsageForCost exactly once before: a second pass would subtract the cached tokens
 * again.
 */
import type { TokenUsage } from '../turn-summary.ts';
import type { TokenRates } from './pricing.ts';

// What a token usage costs. Claude counts cached input beside the input, every other vendor within it.

const CLAUDE_CACHE_READ_SHARE = 0.1;
const CLAUDE_CACHE_WRITE_SHARE = 1.25;

/**
 * Missing, NaN, infinite and negative counts become 0, so they cannot spoil a sum.
 */
const count = (value: number | undefined) => (Number.isFinite(value) && value! > 0 ? value! : 0);

/** The model SDK adds Claude's cached tokens to the input; taken out once, when a usage is recorded. */
export function normalizeAiSdkUsageForCost<T extends TokenUsage | undefined>(usage: T, vendor: string): T {
  if (!usage || vendor !== 'claude') return usage;
  const cached = count(usage.cacheReadTokens) + count(usage.cacheWriteTokens);
  return { ...usage, inputTokens: Math.max(0, count(usage.inputTokens) - cached) };
}

export function computeCost(usage: TokenUsage, base: TokenRates, vendor: string): number {
  const isClaude = vendor === 'claude';
  const input = count(usage.inputTokens);
  const output = count(usage.outputTokens);
  const cacheRead = count(usage.cacheReadTokens);
  const cacheWrite = count(usage.cacheWriteTokens);
  const reasoning = Math.min(output, count(usage.reasoningTokens));

  const rates = ratesForPrompt(base, isClaude ? input + cacheRead + cacheWrite : input);
  // With the scope 'output', any reasoning moves the whole output to the reasoning rate: of 100
  // output tokens with 20 for reasoning, all 100 move, otherwise just the 20.
  const reasoningPriced = base.reasoningRateScope === 'output' && reasoning > 0 ? output : reasoning;
  const outputCost =
    (output - reasoningPriced) * rates.outputPer1M + reasoningPriced * (base.reasoningPer1M ?? rates.outputPer1M);

  if (isClaude) {
    const readRate = rates.cacheReadPer1M ?? CLAUDE_CACHE_READ_SHARE * rates.inputPer1M;
    const writeRate = rates.cacheWritePer1M ?? CLAUDE_CACHE_WRITE_SHARE * rates.inputPer1M;
    return (input * rates.inputPer1M + cacheRead * readRate + cacheWrite * writeRate + outputCost) / 1_000_000;
  }
  // Cached tokens are capped by the input that is left: input 100, read 80 and write 50 are priced
  // as 80 read, 20 written and 0 plain.
  const read = Math.min(input, cacheRead);
  const write = Math.min(input - read, cacheWrite);
  const inputCost =
    (input - read - write) * rates.inputPer1M +
    read * (rates.cacheReadPer1M ?? rates.inputPer1M) +
    write * (rates.cacheWritePer1M ?? rates.inputPer1M);
  return (inputCost + outputCost) / 1_000_000;
}

function ratesForPrompt(base: TokenRates, promptTokens: number): TokenRates {
  // The bound is exclusive: a prompt of exactly afterInputTokens is not in the tier yet. Tiers may
  // stand in any order, as the highest one reached is picked below.
  const reached = (base.tiers ?? []).filter((tier) => tier.afterInputTokens < promptTokens);
  if (reached.length === 0) return base;
  const tier = reached.reduce((highest, next) => (next.afterInputTokens > highest.afterInputTokens ? next : highest));
  return {
    ...base,
    inputPer1M: tier.inputPer1M ?? base.inputPer1M,
    outputPer1M: tier.outputPer1M ?? base.outputPer1M,
    cacheReadPer1M: tier.cacheReadPer1M ?? base.cacheReadPer1M,
    cacheWritePer1M: tier.cacheWritePer1M ?? base.cacheWritePer1M,
  };
}
