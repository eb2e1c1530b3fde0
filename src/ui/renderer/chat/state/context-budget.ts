/*
 * Works out how much of a model's context and of its token rate the next message would use. The
 * last token count found in the transcript, plus an estimate for the draft, is measured against
 * the usable context and against the rate limit, if one is known. The hook only memoizes; the
 * arithmetic sits in two pure functions that run without React.
 */
import { useMemo } from 'react';
import { getUsableContext } from '../../../../shared/models/context-window.ts';
import { hostTpmDefault } from '../../../../shared/models/vendors.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';

export interface ContextBudgetInput {
  entries: TranscriptEntries;
  /** In tokens, like every figure here. */
  contextWindow: number;
  inputLimit?: number | undefined;
  llmVendor?: string | undefined;
  llmModel?: string | undefined;
  /** What the message that is being written would add. */
  draftTokenEstimate?: number | undefined;
  enabled?: boolean;
}

export interface ContextBudget {
  usedTokens: number;
  contextBudget: number;
  /** A fraction: 1 means full. */
  contextOverflowPct: number;
  tpmLimit: number | undefined;
  tpmPct: number | undefined;
  isTpmOverflow: boolean;
  /**
   * The tighter of the two limits: a rate of 200,000 with a usable context of 160,000 gives
   * 160,000.
   */
  effectiveBudget: number;
}

/** How full the model's context will be with the next message. */
export function useContextBudget(input: ContextBudgetInput): ContextBudget {
  const { entries, contextWindow, inputLimit, llmVendor, llmModel, draftTokenEstimate, enabled = true } = input;
  // Memoized apart from the budget, so that a changing draft estimate does not scan the transcript
  // again.
  const reported = useMemo(() => reportedTokens(entries), [entries]);
  return useMemo(
    () => (enabled ? budgetOf(reported, { contextWindow, inputLimit, llmVendor, llmModel, draftTokenEstimate }) : NONE),
    [reported, contextWindow, inputLimit, llmVendor, llmModel, draftTokenEstimate, enabled],
  );
}

/**
 * One shared object for the disabled state, frozen because each caller gets the same one.
 */
const NONE: ContextBudget = Object.freeze({
  usedTokens: 0,
  contextBudget: 0,
  contextOverflowPct: 0,
  tpmLimit: undefined,
  tpmPct: undefined,
  isTpmOverflow: false,
  effectiveBudget: 0,
});

/** What the provider counted last, or what a compaction left: never far from the end. */
export function reportedTokens(entries: TranscriptEntries): number {
  for (let at = entries.length - 1; at >= 0; at -= 1) {
    const entry = entries[at]!;
    // Counts are not added up: the nearest report from the end stands alone, and a negative one
    // becomes 0.
    if (entry.kind === 'turn_summary' || entry.kind === 'context_usage') return Math.max(0, entry.tokensIn);
  }
  return 0;
}

export function budgetOf(
  reported: number,
  { contextWindow, inputLimit, llmVendor, llmModel = '', draftTokenEstimate = 0 }: Omit<ContextBudgetInput, 'entries'>,
): ContextBudget {
  // Rounds up, so 10.2 counts as 11; a negative, NaN or infinite estimate adds nothing.
  const draft = Number.isFinite(draftTokenEstimate) ? Math.max(0, Math.ceil(draftTokenEstimate)) : 0;
  const usedTokens = reported + draft;
  const contextBudget = getUsableContext(contextWindow, inputLimit);
  const tpmLimit = hostTpmDefault(llmVendor, llmModel);
  // Without a limit the share stays undefined rather than 0, and isTpmOverflow is then false.
  const tpmPct = tpmLimit ? usedTokens / tpmLimit : undefined;
  return {
    usedTokens,
    contextBudget,
    contextOverflowPct: contextBudget > 0 ? usedTokens / contextBudget : 0,
    tpmLimit,
    tpmPct,
    isTpmOverflow: tpmPct !== undefined && tpmPct >= 1,
    effectiveBudget: Math.min(tpmLimit ?? contextBudget, contextBudget),
  };
}
