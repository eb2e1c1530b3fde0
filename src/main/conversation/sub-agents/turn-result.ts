/*
 * Turns the outcome of a child's turn into the result its parent receives. A stop reason is
 * settled first; from it follow whether the run succeeded, which error it carries and whether the
 * child waits for more input. Runs that have no turn to report on can get their result from
 * failedResult.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { TranscriptEntries } from '../../../shared/transcript-entries.ts';
import type { TurnResult } from '../contracts.ts';
import type { SubAgentTurnResult } from './contracts.ts';

/** What a child waits for when its budget is spent. */
const BUDGET_PROMPT = 'Send any message to continue, or treat the partial result as done.';

export interface TurnOutcome {
  childSessionId: string;
  toolCallCount: number;
  turnCount: number;
  entries: TranscriptEntries;
  turn?: TurnResult;
  /** The turn came to no answer. */
  failure?: unknown;
  /** Why the host ended the turn in the middle, if it did. */
  endedFor?: 'question' | 'time';
  question?: string;
}

/**
 * A stop reason that has no entry here counts as success, round-cap and input-required included.
 */
const FAILURES: Readonly<Record<string, string>> = {
  interrupted: 'sub-agent run was interrupted',
  'authorization-required': 'sub-agent needs an authorization that nobody can give here',
};

export function buildTurnResult(outcome: TurnOutcome): SubAgentTurnResult {
  const { childSessionId, toolCallCount, turnCount, entries, turn, failure, endedFor, question } = outcome;
  const summary = turn?.text ?? '';
  const common = { summary, childSessionId, toolCallCount, turnCount, entries };
  // No turn means no answer: the summary is empty and the error comes from the failure.
  if (!turn) return { ...common, ok: false, error: errorMessageOf(failure), stopReason: 'error' };

  // The host's reason replaces the turn's own. With endedFor 'time' the reason becomes
  // 'round-cap', so the result is ok, incomplete and suspended for its budget.
  const stopReason = endedFor ? STOPS[endedFor] : turn.stopReason;
  const { authorizationRequired } = turn;
  const error = FAILURES[stopReason ?? ''];
  const ok = error === undefined;
  const suspension = ok ? suspensionOf(childSessionId, stopReason, question) : undefined;
  return {
    ...common,
    ok,
    ...(!ok && { error: authorizationRequired ? `${error}: ${authorizationRequired.toolName}` : error }),
    ...(stopReason !== undefined && { stopReason }),
    ...(authorizationRequired && { authorizationRequired }),
    ...(suspension && { suspension }),
    ...(ok && stopReason === 'round-cap' && { incomplete: true }),
  };
}

const STOPS = { question: 'input-required', time: 'round-cap' } as const;

function suspensionOf(resumeId: string, stopReason: string | undefined, question: string | undefined) {
  if (stopReason === 'round-cap') return { reason: 'budget', prompt: BUDGET_PROMPT, resumeId } as const;
  // Without the text of a question there is nothing to answer, so the child is not suspended.
  if (stopReason === 'input-required' && question) return { reason: 'question', prompt: question, resumeId } as const;
  return undefined;
}

/**
 * The extra fields can replace the summary, counts and entries, but ok and error come after them
 * and cannot be overridden.
 */
export const failedResult = (childSessionId: string, error: string, more: Partial<SubAgentTurnResult> = {}) =>
  ({
    summary: error,
    childSessionId,
    toolCallCount: 0,
    turnCount: 0,
    entries: [],
    ...more,
    ok: false,
    error,
  }) satisfies SubAgentTurnResult;
