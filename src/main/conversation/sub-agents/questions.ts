/*
 * Takes a question from a child to its parent in steps that must follow one another: reserve the
 * wait, send, prepare the turn's result for storage, store it, commit. The wait on the active
 * child is the shared state; its token guards cancelling, and its stage shows that a question is
 * on its way. A failure in the last steps turns the suspended result into an error, so the child
 * does not wait for an answer that cannot come.
 */
import { randomUUID } from 'node:crypto';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { createLogger } from '../../logging/logger.ts';
import type { QuestionWait, SubAgentTurnResult } from './contracts.ts';
import type { AgentSend, AgentSendAnswer, AgentSendDrop } from './message-ports.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { validSuspension } from './task-states.ts';

const log = createLogger('sub-agents');

// A child asks its parent and stops until the answer comes. The question and the child's own wait lie in two stores, so
// the question is only staged at first: it is delivered once the wait is stored, or else taken back.

const OUTSTANDING = 'question-already-outstanding';

export function reserveQuestionWait(
  { activeChildren }: SubAgentState,
  childSessionId: string,
  question: string,
): { ok: true; token: string } | { ok: false; reason: string } {
  const child = activeChildren.get(childSessionId);
  // A wait hangs on a running turn, since the end of that turn is what settles it.
  if (!child?.loop.hasActiveTurn()) return { ok: false, reason: 'unknown-sender' };
  if (child.questionWait) return { ok: false, reason: OUTSTANDING };
  const token = randomUUID();
  // As the parent will read it, or the two could not be compared.
  child.questionWait = { token, prompt: maskSensitiveData(question).masked.trim() };
  return { ok: true, token };
}

/**
 * The token makes sure that a caller removes its own reservation and not a later one.
 */
export function cancelQuestionWait({ activeChildren }: SubAgentState, childSessionId: string, token: string): void {
  const child = activeChildren.get(childSessionId);
  // A question that is on its way already is taken back when the child's turn is settled.
  if (child?.questionWait?.token === token && !child.questionWait.stage) delete child.questionWait;
}

export async function sendAgentMessage(state: SubAgentState, send: AgentSend): Promise<AgentSendAnswer> {
  const { agentMessageBus: bus } = state.deps;
  const { senderChildSessionId, recipient, messageId } = send;
  const dropped = (reason: string): AgentSendAnswer => ({ ok: false, disposition: 'dropped', reason });
  if (!bus) {
    log.warn('a2a agent message dropped: message bus unavailable');
    return dropped('message-bus-unavailable');
  }
  // A message that expects no reply needs no reservation and goes straight to the bus.
  if (!send.waitForReply) return bus.send(send);

  // Used once the bus is known to exist, so that a refusal is also entered in its audit.
  const drop = (reason: string) => {
    bus.auditToolDrop({ senderChildSessionId, recipient, messageId, reason });
    return dropped(reason);
  };
  const sender = state.activeChildren.get(senderChildSessionId);
  const wait = sender?.questionWait;
  // Refuses both a question that was never reserved and a second one sent while the first is
  // staged.
  if (!wait || wait.stage) return drop(OUTSTANDING);
  const staged = await bus.stageQuestion(send);
  if (!staged.ok) return staged.result;

  const { stage, result } = staged;
  // Compares what the bus will really deliver, not what the child passed in. If "Which one?" was
  // reserved and "Which?" would be delivered, the question is taken back.
  const asked = result.ok ? result.canonicalMessage.parts[0]?.text?.trim() : undefined;
  // Staging takes time, in which the child may have ended or its reservation may have been
  // cancelled or replaced. Comparing the objects themselves detects all of these.
  const isCurrent = state.activeChildren.get(senderChildSessionId) === sender && sender.questionWait === wait;
  if (!isCurrent || asked !== wait.prompt) return drop((await takeBack(state, stage)) ? 'aborted' : 'storage-failed');
  // From here on the stage belongs to the wait, and the end of the turn either commits it or takes
  // it back.
  wait.stage = stage;
  return result;
}

export function auditAgentSendDrop({ deps }: SubAgentState, drop: AgentSendDrop): void {
  deps.agentMessageBus?.auditToolDrop(drop);
}

async function takeBack({ deps }: SubAgentState, stage: object): Promise<boolean> {
  try {
    // Only an explicit true counts as taken back; a missing bus and a thrown error both count as
    // failure.
    return (await deps.agentMessageBus?.rollbackStagedQuestion(stage)) === true;
  } catch {
    return false;
  }
}

export async function prepareQuestionStageForPersistence(
  state: SubAgentState,
  wait: QuestionWait | undefined,
  result: SubAgentTurnResult,
): Promise<SubAgentTurnResult> {
  const suspension = validSuspension(result.suspension);
  const isQuestion = suspension?.reason === 'question';
  if (wait?.stage) {
    // The turn ends with the very question that was staged, so the stage is kept for the commit
    // after storing.
    if (isQuestion && suspension.prompt === wait.prompt) return result;
    const { stage } = wait;
    // Detached before the rollback is awaited, so that nothing can commit this stage meanwhile.
    delete wait.stage;
    if (!(await takeBack(state, stage))) {
      return questionDeliveryFailure(result, 'sub-agent question staging rollback failed');
    }
  }
  // Reached without a usable stage. A result that is no question passes unchanged, but a question
  // has nothing behind it to deliver and becomes an error.
  return isQuestion ? questionDeliveryFailure(result, 'sub-agent question delivery was not staged') : result;
}

/**
 * Must run after the suspended result is stored; otherwise the parent could answer a child that
 * has no record of waiting.
 */
export async function commitQuestionStageAfterPersistence(
  { deps }: SubAgentState,
  wait: QuestionWait | undefined,
  result: SubAgentTurnResult,
): Promise<SubAgentTurnResult> {
  if (result.suspension?.reason !== 'question') return result;
  const { agentMessageBus: bus } = deps;
  if (!wait?.stage || !bus) {
    return questionDeliveryFailure(result, 'sub-agent question delivery commit is unavailable');
  }
  // A rejected promise is treated like a refused commit, so the caller receives a failed result
  // and no exception.
  const reason = await bus.commitStagedQuestion(wait.stage).then(
    (answer) => (answer.ok ? undefined : answer.reason),
    () => 'storage-failed',
  );
  if (reason === undefined) return result;
  return questionDeliveryFailure(result, `sub-agent question delivery commit failed: ${reason}`);
}

/** A child whose question reaches nobody cannot wait for an answer. */
export function questionDeliveryFailure(result: SubAgentTurnResult, error: string): SubAgentTurnResult {
  // The suspension has to go as well as the success, or the child would be failed and waiting at
  // once.
  const { suspension: _suspension, incomplete: _incomplete, ...rest } = result;
  return { ...rest, ok: false, error, stopReason: 'error' };
}
