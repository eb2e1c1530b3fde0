// What went wrong with a model that was asked for a judgement: whether to ask again, and what to call it.
import type { ReviewerOutcome } from '../../permissions/contracts.ts';

const PASSING = [
  ...['429', 'rate limit', 'rate-limit', /\b5\d\d\b/, 'etimedout', 'econnreset', 'enotfound', 'econnrefused'],
  ...['network', 'fetch failed', 'timeout', 'socket'],
];

const holds = (text: string, signs: readonly (string | RegExp)[]) =>
  signs.some((sign) => (typeof sign === 'string' ? text.includes(sign) : sign.test(text)));

export function isTransientReviewerError(error: unknown): boolean {
  if (!(error instanceof Error)) return true;
  const message = error.message.toLowerCase();
  if (error.name === 'AbortError' || message.includes('aborted')) return false;
  return holds(message, PASSING) || !/\b4\d\d\b/.test(message);
}

export function reviewerFailureOutcome(error: unknown): Extract<ReviewerOutcome, 'error' | 'timeout' | 'unavailable'> {
  const { name = '', message = '' } = error instanceof Error ? error : {};
  const text = message.toLowerCase();
  if (name === 'TimeoutError' || holds(text, ['timeout', 'timed out', 'etimedout'])) return 'timeout';
  return holds(text, ['enotfound', 'econnrefused', 'fetch failed', /\b50[234]\b/]) ? 'unavailable' : 'error';
}

/** False when the wait was cut short. */
export async function abortableSleep(milliseconds: number, signal?: AbortSignal): Promise<boolean> {
  if (milliseconds <= 0) return true;
  if (signal?.aborted) return false;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => resolve(true), milliseconds);
  const stop = () => resolve(false);
  signal?.addEventListener('abort', stop, { once: true });
  try {
    return (await promise) && signal?.aborted !== true;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  }
}
