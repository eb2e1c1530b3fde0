import { t } from '../i18n/translate.ts';
import { isPositiveSafeInteger } from './safe-integer.ts';

interface LlmStatus {
  phase: string;
  to?: string;
  attempt?: number;
  maxAttempts?: number;
}

/** The passing line for a model that is tried again or replaced; empty when there is nothing to say. */
export function llmStatusText({ phase, to, attempt, maxAttempts }: LlmStatus): string {
  if (phase === 'fallback') return t('useChatState.llmStatusFallback', { to: to ? ` (${to})` : '' });
  const isCounted = isPositiveSafeInteger(attempt) && isPositiveSafeInteger(maxAttempts) && attempt <= maxAttempts;
  return phase === 'retry' && isCounted ? t('useChatState.llmStatusRetry', { attempt, max: maxAttempts }) : '';
}
