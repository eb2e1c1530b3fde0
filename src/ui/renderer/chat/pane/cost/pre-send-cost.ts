/*
 * Estimates what sending a draft will cost, before it is sent. The size of the input comes from
 * the last count found in the transcript, or from a rough count of the history if there is none,
 * and the draft is added to it. That input is priced twice, with a full-length answer for the
 * maximum and with an answer of recent average length for the expected total. The level is derived
 * from the expected total, and the hook memoizes both for the interface.
 */
import { useMemo } from 'react';
import { computeCost } from '../../../../../shared/models/cost.ts';
import { knownModelPricing, type ModelRates } from '../../../../../shared/models/pricing.ts';
import type { OutputTokenLimit } from '../../../../../shared/models/model-limits.ts';
import { estimateTokens } from '../../../../../shared/models/token-estimate.ts';
import type { TranscriptEntries, TranscriptEntry } from '../../../../../shared/transcript-entries.ts';

export interface CostInput {
  entries: TranscriptEntries;
  draftTokens: number;
  vendor: string;
  pricing: ModelRates;
  maxOutputTokens: number;
  outputLimitSource?: OutputTokenLimit['effectiveSource'];
}

export interface CostEstimate {
  /** What the model will read. */
  inputTokens: number;
  /** The most that it may write. */
  outputTokens: number;
  inputCost: number;
  outputCost: number;
  total: number;
  pricingKnown: boolean;
  pricingSource?: string;
  catalogListsZero?: string;
  outputLimitSource?: OutputTokenLimit['effectiveSource'];
  /** What it will probably write, by the latest turns. */
  expected: { tokens: number; basis: 'none' | 'recent-turns'; total: number };
}

export type CostLevel = 'muted' | 'trivial' | 'low' | 'medium' | 'high';

const RECENT_TURNS = 5;

export function estimateCost(input: CostInput): CostEstimate {
  const { entries, vendor, pricing, maxOutputTokens, outputLimitSource } = input;
  const rates = knownModelPricing(pricing)?.rates;
  // A reported 0 is kept, because only a missing report falls back to counting the history.
  const inputTokens = (reportedInput(entries) ?? historyTokens(entries)) + input.draftTokens;
  const outputTokens = Math.max(0, maxOutputTokens);
  const inputCost = rates ? computeCost({ inputTokens, outputTokens: 0 }, rates, vendor) : 0;
  // The rates of an answer may depend on how long the question was.
  const total = rates ? computeCost({ inputTokens, outputTokens }, rates, vendor) : 0;
  // Taken as a difference, so that input and output always add up to the total.
  const outputCost = total - inputCost;

  const recent = recentOutputs(entries);
  // The divisor is at least 1, so a transcript without finished turns gives 0 and not NaN.
  const mean = recent.reduce((sum, tokens) => sum + tokens, 0) / Math.max(1, recent.length);
  // Rounded up first, then capped: an average of 280 under a limit of 50 becomes 50.
  const tokens = Math.min(Math.ceil(mean), outputTokens);
  // The maximum answer's cost is spread evenly over its tokens. If 1000 tokens cost 0.01, an
  // expected 280 add 0.0028. A limit of 0 would otherwise divide by zero.
  const perToken = outputTokens === 0 ? 0 : outputCost / outputTokens;
  return {
    inputTokens,
    outputTokens,
    inputCost,
    outputCost,
    total,
    pricingKnown: rates !== undefined,
    ...(pricing.source === 'unknown'
      ? pricing.catalogListsZero && { catalogListsZero: pricing.catalogListsZero }
      : { pricingSource: pricing.source }),
    ...(outputLimitSource && { outputLimitSource }),
    expected: {
      tokens,
      basis: recent.length === 0 ? 'none' : 'recent-turns',
      total: inputCost + tokens * perToken,
    },
  };
}

/**
 * Each bound belongs to the higher level: exactly 0.01 is low, 0.1 is medium and 1 is high. The
 * price check comes first, since an unknown price has a total of 0 and would pass for trivial.
 */
export function costLevel({ pricingKnown, expected }: CostEstimate): CostLevel {
  if (!pricingKnown) return 'muted';
  if (expected.total < 0.01) return 'trivial';
  if (expected.total < 0.1) return 'low';
  return expected.total < 1 ? 'medium' : 'high';
}

/** What the provider counted last; nothing before it has counted anything. */
function reportedInput(entries: TranscriptEntries): number | undefined {
  // Both kinds carry an input count, and the later one wins; the average of answers uses turn
  // summaries alone.
  const last = entries.findLast((entry) => entry.kind === 'turn_summary' || entry.kind === 'context_usage');
  return last && Math.max(0, last.tokensIn);
}

const historyTokens = (entries: TranscriptEntries): number =>
  entries.reduce((sum, entry) => {
    const record = estimatedRecord(entry);
    return record ? sum + estimateTokens(JSON.stringify(record)) : sum;
  }, 0);

/**
 * Reduces an entry to the parts worth counting. Other kinds give undefined and add nothing to the
 * sum.
 */
function estimatedRecord(entry: TranscriptEntry): object | undefined {
  switch (entry.kind) {
    case 'user':
    case 'assistant':
    case 'reasoning':
    case 'system':
      return { kind: entry.kind, text: entry.text };
    case 'tool_group': {
      // A missing input or result becomes an empty value, so its key stays in the JSON that is
      // counted.
      const tools = entry.tools.map(({ input = {}, result = '' }) => ({ input, result }));
      return { kind: 'tool_group', tools };
    }
    default:
      return undefined;
  }
}

/**
 * Walks back from the newest entry and stops at five usable counts. A turn with a negative or
 * non-finite count is skipped without using up a place.
 */
function recentOutputs(entries: TranscriptEntries): number[] {
  const outputs: number[] = [];
  for (let at = entries.length - 1; at >= 0 && outputs.length < RECENT_TURNS; at -= 1) {
    const entry = entries[at]!;
    if (entry.kind === 'turn_summary' && Number.isFinite(entry.tokensOut) && entry.tokensOut >= 0)
      outputs.push(entry.tokensOut);
  }
  return outputs;
}

/** What the next turn will cost. A growing answer changes nothing of it before it has ended. */
export function usePreSendCostEstimate(
  input: CostInput & { enabled?: boolean },
): { estimate: CostEstimate; level: CostLevel } | undefined {
  const { entries, draftTokens, vendor, pricing, maxOutputTokens, outputLimitSource, enabled = true } = input;
  // The fields are listed one by one, so a new input object with the same values does not
  // recompute. The entries are compared by identity.
  return useMemo(() => {
    if (!enabled) return undefined;
    const limit = outputLimitSource && { outputLimitSource };
    const estimate = estimateCost({ entries, draftTokens, vendor, pricing, maxOutputTokens, ...limit });
    return { estimate, level: costLevel(estimate) };
  }, [entries, draftTokens, vendor, pricing, maxOutputTokens, outputLimitSource, enabled]);
}
