/*
 * Asks the classifier whether an action in the user's browser or terminal follows from the user's
 * message and the current task step. Missing context or a missing classifier ends the review
 * before any model is called. An answer must arrive in time and have the right shape, and only one
 * that says consistent leads to allow; other results ask the user. Cancellation by the caller is
 * the exception: it is thrown, not turned into a result.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SurfaceReviewContext } from '../../shell-analysis/risk/surface-review.ts';
import type { ReviewInvocation } from '../../tool-execution/ports.ts';
import type { PermissionHostContext, ReviewerDispatchResult, ReviewerOutcome } from '../contracts.ts';
import type { IssuedPermissionRequest } from '../issued-decisions.ts';
import type { ReviewHost } from './review-dispatch.ts';

// In the user's own browser or terminal the question is not how risky an action is, but whether it follows from what the
// user asked for.
const log = createLogger('surface-review');

/**
 * Counted in UTF-16 units: a reason of 200 is accepted, while one of 201 makes the whole answer
 * malformed.
 */
const MAX_REASON = 200;

export async function reviewSurfaceAction(
  host: ReviewHost,
  { request: issued, hostTerminalContext }: IssuedPermissionRequest,
  request: ReviewInvocation,
  rootSession: string,
  signal?: AbortSignal,
): Promise<ReviewerDispatchResult> {
  // Every result is built here, so allow goes with level low, and ask with high.
  const finish = (consistent: boolean, reason: string, outcome: ReviewerOutcome): ReviewerDispatchResult => {
    const decision = consistent ? 'allow' : 'ask';
    const { judgeBreaker } = host;
    // Only a fresh answer is recorded: a timeout or a missing message says nothing about the
    // action and must not move the breaker. pauseReason is asked further down, after the
    // recording.
    const breakerTripped = outcome === 'fresh' && judgeBreaker.record(rootSession, decision, request.invocationId);
    return {
      verdict: { level: consistent ? 'low' : 'high', reason },
      outcome,
      cacheReason: 'miss-not-found',
      judge: definedFields({
        judged: true,
        mode: 'active',
        decision,
        applied: true,
        source: 'judge',
        rationale: reason,
        breakerTripped,
        pause: judgeBreaker.pauseReason(rootSession),
      } as const),
    };
  };
  // An absent context and a blank message are treated alike, since the classifier would have
  // nothing to compare the action with.
  const { recentUserMessage = '', currentTaskStep = '' } = request.conversationContext ?? {};
  if (recentUserMessage.trim() === '') return finish(false, 'The user request is missing.', 'unavailable');
  if (currentTaskStep.trim() === '') return finish(false, 'The current task step is missing.', 'unavailable');
  const { classifier, unavailableReason } = host.reviewer ?? {};
  if (!classifier?.reviewUserOwnedSurface || classifier.isDisabled || unavailableReason) {
    return finish(false, 'Logical consistency review is unavailable.', 'unavailable');
  }

  const action: SurfaceReviewContext = {
    surface: issued.userOwnedSurface!.kind,
    toolName: issued.tool.name,
    userRequest: recentUserMessage,
    currentTaskStep,
    target: targetOf(hostTerminalContext),
    action: request.finalInput,
  };
  // Kept apart from the caller's signal, because the catch block must know which of the two fired.
  const timeout = AbortSignal.timeout(TOOL_TIMEOUT_POLICY.reviewerHttpTimeoutMs);
  const either = AbortSignal.any(signal ? [signal, timeout] : [timeout]);
  let answer: unknown;
  try {
    answer = await classifier.reviewUserOwnedSurface(action as never, either);
  } catch (error) {
    // Comes first, so that a cancelled call isn't logged and reported as a failed review.
    signal?.throwIfAborted();
    log.warn('an action was not reviewed: %s', errorMessageOf(error));
    const isMalformed = error instanceof Error && 'code' in error && error.code === 'malformed';
    // The timeout is checked before the error itself: a malformed error that arrives after the
    // time ran out counts as timeout.
    const outcome = timeout.aborted ? 'timeout' : isMalformed ? 'malformed' : 'error';
    return finish(false, 'Logical consistency review could not confirm the action.', outcome);
  }
  // The classifier may still return an answer after the caller cancelled. It is dropped before it
  // can reach the breaker.
  signal?.throwIfAborted();
  return isAnswer(answer)
    ? finish(answer.consistent, answer.reason, 'fresh')
    : finish(false, 'Logical consistency review returned invalid output.', 'malformed');
}

function targetOf({ hostTerminalTurn: turn, userOwnedBrowser }: PermissionHostContext = {}): unknown {
  // A terminal turn wins over a browser when both are present; with neither, the target is
  // undefined.
  return turn ? { shell: turn.shell, cwd: turn.physicalCwd, tabId: turn.tabId } : userOwnedBrowser;
}

/**
 * The answer comes from a model, so its shape is checked before use. The string 'true' for
 * consistent, or a reason made of spaces, is turned down.
 */
const isAnswer = (value: unknown): value is { consistent: boolean; reason: string } =>
  isRecord(value) &&
  typeof value.consistent === 'boolean' &&
  typeof value.reason === 'string' &&
  value.reason.trim() !== '' &&
  value.reason.length <= MAX_REASON;
