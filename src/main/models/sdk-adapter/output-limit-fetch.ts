/*
 * Wraps a fetch function to correct or to watch the token limits in a serialized JSON request. The
 * enforcing wrapper parses the body, replaces max_tokens and, where needed, the thinking budget,
 * and rejects before sending when the values cannot be used. The observing wrapper reports what it
 * reads and passes the request on unchanged. Both read the body through bodyOf, whose errors one
 * lets through and the other swallows.
 */
import { isRecord } from '../../../shared/is-record.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';

// On the Claude protocol the SDK adds the thinking budget to the output limit, or cuts the limit to what it believes
// of a model. What the user set is final, so the request is corrected on its way out.
export interface OutputLimitShape {
  outputTokenLimit: number;
  /** The limit is a ceiling that the endpoint itself reported. */
  reportedCeiling: boolean;
  /**
   * When set, the body must carry enabled thinking with a budget of at least 1024, or the request
   * is rejected.
   */
  numericThinking: boolean;
  interleavedThinking: boolean;
}

export interface ObservedLimits {
  outputTokenLimit: number;
  thinkingBudgetTokens?: number;
}

const MIN_THINKING_BUDGET = 1_024;

export function enforceOutputLimitFetch(shape: OutputLimitShape, next: FetchFunction): FetchFunction {
  return async (url, init) => next(url, { ...init, body: JSON.stringify(withLimit(bodyOf(init), shape)) });
}

function bodyOf(init: RequestInit | undefined): Record<string, unknown> {
  if (typeof init?.body !== 'string') throw new Error('Output limit request must contain a serialized JSON body');
  let body: unknown;
  try {
    body = JSON.parse(init.body);
  } catch (error) {
    throw new Error('Output limit request must contain valid serialized JSON', { cause: error });
  }
  if (!isRecord(body)) throw new Error('Output limit request must contain a JSON object');
  return body;
}

function withLimit(body: Record<string, unknown>, shape: OutputLimitShape): Record<string, unknown> {
  const requested = body.max_tokens;
  if (!isPositive(requested)) throw new Error('Output limit request has an invalid output limit');
  // With a limit of 2000, a request for 5 stays at 5; if the 2000 is a reported ceiling, it is
  // raised to 2000.
  const limit = shape.reportedCeiling ? shape.outputTokenLimit : Math.min(requested, shape.outputTokenLimit);
  if (!shape.numericThinking) return { ...body, max_tokens: limit };

  const thinking = isRecord(body.thinking) ? body.thinking : {};
  const budget = thinking.budget_tokens;
  if (thinking.type !== 'enabled' || !isPositive(budget) || budget < MIN_THINKING_BUDGET) {
    throw new Error('Output limit request has invalid thinking limits');
  }
  // Interleaved thinking may have a budget above max_tokens, so the budget is left as it is.
  if (shape.interleavedThinking) return { ...body, max_tokens: limit };
  // The budget must stay below the limit yet reach 1024, so 1025 is the smallest limit that works.
  if (limit <= MIN_THINKING_BUDGET) {
    throw new Error('Output token limit must exceed 1024 when numeric thinking is not interleaved');
  }
  // A limit of 8000 cuts a budget of 16000 to 7999, while a budget of 5000 stays.
  return { ...body, max_tokens: limit, thinking: { ...thinking, budget_tokens: Math.min(budget, limit - 1) } };
}

const isPositive = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

/**
 * Where this wrapper sits in a chain decides what it sees: outside the enforcing one it reports
 * the values before correction, inside it those after.
 */
export function observeOutputLimitFetch(observe: (limits: ObservedLimits) => void, next: FetchFunction): FetchFunction {
  return async (url, init) => {
    try {
      const { max_tokens: outputTokenLimit, thinking } = bodyOf(init);
      const budget = isRecord(thinking) && thinking.type === 'enabled' ? thinking.budget_tokens : undefined;
      if (isPositive(outputTokenLimit)) {
        observe({ outputTokenLimit, ...(isPositive(budget) && { thinkingBudgetTokens: budget }) });
      }
    } catch {
      // who watches does not disturb
    }
    // Outside the try, so a failure of the request itself still reaches the caller.
    return next(url, init);
  };
}
