import { errorMessageOf } from '../../../shared/error-message.ts';
import type { SessionMetadata } from '../../../shared/session-rows.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { cleanupTerminalChildSession } from './child-cleanup.ts';
import type { ActiveChild, SubAgentRun, SubAgentTurnResult } from './contracts.ts';
import { agentMessageOf, deliverToParent } from './parent-messages.ts';
import {
  commitQuestionStageAfterPersistence,
  prepareQuestionStageForPersistence,
  questionDeliveryFailure,
} from './questions.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { isTerminalTaskState, subAgentResultTaskState, validSuspension } from './task-states.ts';

const log = createLogger('sub-agents');

/**
 * The turn of a child is over. What it came to is stored before anybody hears of it: a parent that answers a question must
 * find a child that waits for the answer.
 */
export async function settleChild(
  state: SubAgentState,
  child: ActiveChild | undefined,
  run: SubAgentRun,
  given: SubAgentTurnResult,
  /** The child waits on disk as it did before: its turn never began. */
  isUntouched = false,
): Promise<SubAgentTurnResult> {
  const wait = child?.questionWait;
  let result = await prepareQuestionStageForPersistence(state, wait, asDecided(run, given));
  if (!isUntouched) {
    if (!(await store(state, run, result, result.turnCount)) && validSuspension(result.suspension)) {
      const failure = questionDeliveryFailure(result, 'sub-agent suspension could not be stored');
      result = await prepareQuestionStageForPersistence(state, wait, failure);
    }
    const committed = await commitQuestionStageAfterPersistence(state, wait, result);
    if (committed !== result) await store(state, run, (result = committed));
  }

  state.activeChildren.delete(run.childSessionId);
  state.trackedRuns.finalizeRun(run, result);
  if (child) await letGo(state, child, isTerminalTaskState(run.taskState) && !isUntouched);
  if (child) await reportToParent(state, child, run, result);
  return result;
}

/** Who stopped the run has said how it ended, even when the child was done in the same moment. */
function asDecided(run: SubAgentRun, result: SubAgentTurnResult): SubAgentTurnResult {
  if (!isTerminalTaskState(run.taskState) || !result.ok) return result;
  const { suspension: _suspension, incomplete: _incomplete, ...rest } = result;
  return { ...rest, ok: false, stopReason: 'interrupted', error: 'sub-agent run was interrupted' };
}

/** From here on it is too late to stop the run. */
function claimEnd(run: SubAgentRun, result: SubAgentTurnResult): void {
  if (!isTerminalTaskState(subAgentResultTaskState(result))) return;
  run.terminalCommitClaimed = true;
  delete run.abort;
}

async function store(state: SubAgentState, run: SubAgentRun, result: SubAgentTurnResult, rounds = 0): Promise<boolean> {
  claimEnd(run, result);
  // Whoever cancelled the run stores that, and is asked again when it failed. What was never stored stays so.
  if (run.cancellationPersistencePending || run.initialMetadataFailed) return false;
  const taskState = isTerminalTaskState(run.taskState) ? run.taskState : subAgentResultTaskState(result);
  const { childSessionId } = run;
  const { sessions } = state;
  if (!sessions.store.hasSessionMetadataFile(childSessionId)) return false; // deleted, or never begun
  try {
    await sessions.store.updateSessionMetadata(childSessionId, (current) => ({
      ...withState(current, taskState, result.suspension),
      cumulativeRounds: (current.cumulativeRounds ?? 0) + rounds,
    }));
    return true;
  } catch (error) {
    log.warn('the end of sub-agent %s could not be stored: %s', childSessionId, errorMessageOf(error));
    return false;
  }
}

export function withState(
  metadata: SessionMetadata,
  subAgentTaskState: NonNullable<SessionMetadata['subAgentTaskState']>,
  given?: SubAgentTurnResult['suspension'],
): SessionMetadata {
  const { subAgentSuspensionReason: _reason, subAgentSuspensionPrompt: _prompt, ...rest } = metadata;
  const suspension = subAgentTaskState === 'TASK_STATE_INPUT_REQUIRED' ? validSuspension(given) : undefined;
  return {
    ...rest,
    subAgentTaskState,
    ...(suspension && { subAgentSuspensionReason: suspension.reason, subAgentSuspensionPrompt: suspension.prompt }),
  };
}

/** A child that waits for an answer keeps what it started; it gets a new conversation around its session when it goes on. */
async function letGo(state: SubAgentState, { childSessionId, loop }: ActiveChild, isOver: boolean): Promise<void> {
  if (isOver) {
    loop.deps.endSessionScopedPermissions?.(childSessionId);
    await cleanupTerminalChildSession(state, childSessionId, state.trackedRuns.get(childSessionId)?.taskState);
  }
  loop.deps.permissionManager?.clearUserOwnedSurfaceChoices(childSessionId);
  loop.deps.updateApprovalSurface?.({ kind: 'release', sessionId: childSessionId });
}

/** Nobody waits for a child in the background, so its parent is told. A question has been delivered already. */
async function reportToParent(
  state: SubAgentState,
  { childSessionId, originSessionId, background, wireBinding }: ActiveChild,
  run: SubAgentRun,
  result: SubAgentTurnResult,
): Promise<void> {
  if (!background || wireBinding || !isSafeSessionId(originSessionId)) return;
  if (result.suspension?.reason === 'question') return;
  const { taskState } = run;
  const message = agentMessageOf(originSessionId, childSessionId, run.error ?? run.summary ?? '', {
    taskState,
    ...(run.suspension && { suspension: run.suspension }),
  });
  try {
    const delivery = { parentSessionId: originSessionId, childSessionId, message };
    await deliverToParent(state, delivery, { terminalReport: isTerminalTaskState(taskState) });
  } catch (error) {
    log.warn('sub-agent completion report failed for %s: %s', childSessionId, errorMessageOf(error));
  }
}
