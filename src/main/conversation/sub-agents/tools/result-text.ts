/*
 * Turns a run's result into the text its parent reads: the error or summary, or a fallback when
 * both are blank, followed by a request if the child is suspended.
 */
import { t } from '../../../../i18n/runtime.ts';
import type { SubAgentTurnResult } from '../contracts.ts';
import { subAgentResultTaskState } from '../task-states.ts';

/** What a run hands back to its parent. */
export function subAgentResultText(
  result: Pick<SubAgentTurnResult, 'ok' | 'summary' | 'error' | 'stopReason' | 'suspension'>,
  resumeId: string,
): string {
  const { error, summary, suspension } = result;
  // A non-empty error wins over the summary.
  const said = error || summary;
  const taskState = subAgentResultTaskState(result);
  const text = said.trim() === '' ? t('be_agentSpawn.emptySummaryFallback', { taskState, resumeId }) : said;
  if (!suspension) return text;
  // The child's own prompt is used for a question; other reasons get the fixed sentence.
  const request =
    suspension.reason === 'question'
      ? (suspension.prompt ?? 'answer the sub-agent question')
      : 'send any message to continue, or treat this partial result as done';
  return `${text}\n\n[Input required: ${request}]`;
}
