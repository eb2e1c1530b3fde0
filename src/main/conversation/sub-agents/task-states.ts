import type { SubAgentSuspension } from '../../../shared/agent-spawn-frame.ts';
import { type A2ATaskState, isTerminalTaskState } from '../../../shared/session-rows.ts';
import type { SubAgentRunStatus, SubAgentTurnResult } from './contracts.ts';

export function runStatusOf(taskState: A2ATaskState): SubAgentRunStatus {
  switch (taskState) {
    case 'TASK_STATE_SUBMITTED':
    case 'TASK_STATE_WORKING':
      return 'running';
    case 'TASK_STATE_INPUT_REQUIRED':
    case 'TASK_STATE_AUTH_REQUIRED':
      return 'waiting';
    case 'TASK_STATE_COMPLETED':
      return 'done';
    case 'TASK_STATE_CANCELED':
      return 'interrupted';
    case 'TASK_STATE_REJECTED':
    case 'TASK_STATE_FAILED':
      return 'error';
  }
}

/** A child that lacked an authorization has failed: nobody can give it one afterwards. */
export function subAgentResultTaskState(
  result: Pick<SubAgentTurnResult, 'ok' | 'stopReason' | 'suspension'>,
): A2ATaskState {
  if (result.ok) return validSuspension(result.suspension) ? 'TASK_STATE_INPUT_REQUIRED' : 'TASK_STATE_COMPLETED';
  return result.stopReason === 'interrupted' ? 'TASK_STATE_CANCELED' : 'TASK_STATE_FAILED';
}

export const isResumableTaskState = (taskState: unknown): boolean => taskState === 'TASK_STATE_INPUT_REQUIRED';

export { isTerminalTaskState };

/** Only what can be answered holds a child back: it says what it waits for, and where the answer goes. */
export function validSuspension(suspension: SubAgentSuspension | undefined): SubAgentSuspension | undefined {
  if (suspension?.reason !== 'budget' && suspension?.reason !== 'question') return undefined;
  return suspension.prompt?.trim() && suspension.resumeId ? suspension : undefined;
}
