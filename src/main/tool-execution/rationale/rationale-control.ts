/*
 * Prepares a risky tool call for being justified by the model, and checks what comes back before
 * the turn relies on it. materializeRationale builds a candidate from the call, hands it to the
 * runtime of the rationale batch, and returns the control only if it passes isBoundTo. The
 * candidate also carries callbacks into the same call, through which the runtime can ask the user,
 * list a denial or report what became of a reviewer's verdict. An error while the candidate is
 * built or materialized leads to undefined, but an answer that belongs to something else throws.
 * The comparison of actions in isActionOf is exported, since a resumed call must pass it too.
 */
import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { denial, nobodyToAsk } from '../../permissions/approval/decision-marks.ts';
import type { ApprovalDecision, PermissionDecision } from '../../permissions/contracts.ts';
import { prepareQuestion } from '../decision/ask-person.ts';
import { listDenial } from '../rerun/recently-denied.ts';
import { sandboxCapabilityOf } from '../decision/rule-verdict.ts';
import { NO_TARGET } from './contracts/fields.ts';
import type { ActionIdentity, RationaleRequiredControl } from './contracts/records.ts';
import {
  createRationaleExecutorControlOutcome,
  isRationaleEligible,
  isValidRationaleRequiredControl,
} from './contracts/required-control.ts';
import { createRationaleTicketStateRecord } from './contracts/ticket.ts';
import { createTriggeringBatchDisposition } from './contracts/triggering-batch.ts';
import type {
  CandidateIdentity,
  MaterializedControl,
  RationaleCandidate,
  RationaleRuntime,
  ReviewerChoice,
} from './rationale-candidate.ts';
import { candidateIdentityOf, eligibilityContextOf } from './sealed-resume.ts';
import { CallRefusal, type RationaleBatch, type ToolCall } from '../tool-call.ts';

const log = createLogger('rationale');

/**
 * Where the reviewer found a call too risky, the model may be asked for its reasons before the user is. Answers what the
 * turn does that with, or nothing: then the user is asked at once.
 */
export async function materializeRationale(call: ToolCall): Promise<RationaleRequiredControl | undefined> {
  const { rationaleBatch } = call.request;
  const runtime = rationaleBatch?.runtime as RationaleRuntime | undefined;
  // A call with an outsidePath never gets this far, whatever the runtime offers.
  if (!rationaleBatch || !runtime?.materializeRationaleControl || call.outsidePath !== undefined) return undefined;
  let made: MaterializedControl | null = null;
  let candidate: RationaleCandidate | undefined;
  try {
    candidate = candidateOf(call, rationaleBatch, runtime);
    made = candidate ? await runtime.materializeRationaleControl(candidate) : null;
  } catch (error) {
    // An ordinary call can be too large to be sealed. It is asked about like any other.
    log.warn('a risky call is put to the user without its reasons: %s', errorMessageOf(error));
  }
  if (!made || !candidate) return undefined;
  // The ticket already exists at this point, so it is aborted before the throw. A rejected abort
  // is swallowed so that the binding error is the one that surfaces. This check stands outside the
  // try above, otherwise a mismatch would be logged and treated like an ordinary call.
  if (!isBoundTo(candidate, made)) {
    await Promise.resolve(runtime.abort(made.ticket.ticketId)).catch(() => undefined);
    throw new Error('host rationale materialization is not bound to the executor candidate');
  }
  return made.control;
}

function candidateOf(
  call: ToolCall,
  { batchId, originalToolUseIds, completedToolUseIds }: RationaleBatch,
  { requestAnchor, rationaleProvenance }: RationaleRuntime,
): RationaleCandidate | undefined {
  const now = Date.now();
  // The permission must have been issued before this runs; the assertion does not check it.
  const permission = call.issued!;
  const identity = candidateIdentityOf(call);
  const eligibilityContext = eligibilityContextOf(call);
  const { invocationTrustOrigin } = identity;
  const facts = { permission, anchor: requestAnchor, invocationTrustOrigin, rationaleProvenance, now };
  if (!isRationaleEligible({ ...facts, ...eligibilityContext })) return undefined;
  // The input as the model sent it and the input as it stands now are both carried along, and
  // isBoundTo expects both in the sealed action.
  const { id: toolUseId, input: originalInput } = call.request.toolUse;
  return {
    ...identity,
    now,
    requestAnchor,
    rationaleProvenance,
    triggeringBatchDisposition: createTriggeringBatchDisposition({
      batchId,
      originalToolUseIds,
      triggeringToolUseId: toolUseId,
      completedToolUseIds,
    }),
    toolUseId,
    originalInput,
    finalInput: call.input,
    sandboxCapability: sandboxCapabilityOf(call),
    permission,
    eligibilityContext,
    // These closures hold on to the call, so a question, denial or choice that comes later still
    // lands on it.
    requestHumanApproval: (question) => askAboutTicket(call, question),
    recordTerminalDenial: (reason) => listDenial(call, reason),
    reportReviewerChoice: (choice) => reportReviewerChoice(call, permission, choice),
  };
}

async function askAboutTicket(
  call: ToolCall,
  { id, purpose, abortSignal }: Parameters<RationaleCandidate['requestHumanApproval']>[0],
): Promise<ApprovalDecision> {
  const { approvalGate } = call.services;
  if (!call.canAskPerson || !approvalGate) return nobodyToAsk(id);
  try {
    const { request } = await prepareQuestion(call);
    // The id and abortSignal come after the spread on purpose: they replace those of the prepared
    // question, so the answer is filed under the id that the runtime passed in.
    return await approvalGate.requestAndWait({
      ...request,
      id,
      abortSignal,
      ...(purpose && { approvalPurpose: purpose }),
    });
  } catch (error) {
    // Only a CallRefusal counts as an answer. Other errors go up to the caller instead of passing
    // for a denial.
    if (!(error instanceof CallRefusal)) throw error;
    return denial(id, error.message, 'host-rejected'); // a hook or a new rule has answered before the user could
  }
}

/** As long as the model could still answer it, a refusal was not counted. */
export function reportReviewerChoice(call: ToolCall, { reviewer }: PermissionDecision, choice: ReviewerChoice): void {
  const { requestId, verdict, outcome } = reviewer ?? {};
  // A verdict of another level, or a high one with an outcome other than fresh or cache, is not
  // reported. Neither is one without a session or request id.
  const isRefusal = verdict?.level === 'high' && (outcome === 'fresh' || outcome === 'cache');
  if (!call.sessionId || !requestId || !isRefusal) return;
  call.services.permissionManager?.resolveReviewerChoice?.(call.sessionId, requestId, choice);
}

/**
 * The satisfies clause rejects a name that CandidateIdentity lacks, but does not notice one that
 * is left out: a field added there is not compared until it is listed here. The targets are
 * compared separately in isActionOf.
 */
const IDENTITY = [
  'toolName',
  'toolVersion',
  'source',
  'category',
  'pluginId',
  'mcpServerId',
  'workerId',
  'approvalCacheKey',
  'invocationTrustOrigin',
  'sandboxExecutionPlan',
] as const satisfies (keyof CandidateIdentity)[];

/**
 * An absent field and a null one count as equal, so a call without pluginId matches an action
 * whose pluginId is null, but not one that names a plugin. A call with no targets must meet
 * [NO_TARGET] in the action; an empty list there does not match.
 */
export const isActionOf = (action: ActionIdentity, call: CandidateIdentity): boolean =>
  IDENTITY.every((field) => canonicalJsonEqual(action[field] ?? null, call[field] ?? null)) &&
  canonicalJsonEqual(action.canonicalTargets, call.canonicalTargets.length > 0 ? call.canonicalTargets : [NO_TARGET]);

/** What comes back is tied to this very call, or an approval of it could be spent on another. */
function isBoundTo(candidate: RationaleCandidate, made: MaterializedControl): boolean {
  const { action, control, ticket, executorControl } = made;
  const { eligibilityContext: currentEligibilityContext, requestAnchor, triggeringBatchDisposition } = candidate;
  const { toolUseId, toolName, originalInput, finalInput } = candidate;
  // One reading of the clock serves all the checks below. The ticket and the executor outcome are
  // built again from the control and compared whole, so neither can differ from the control it
  // came with.
  const now = Date.now();
  return (
    isValidRationaleRequiredControl(control, { now, currentEligibilityContext }) &&
    canonicalJsonEqual(control.action, action) &&
    isActionOf(action, candidate) &&
    canonicalJsonEqual(control.anchor, requestAnchor) &&
    canonicalJsonEqual(control.sealedAction, { toolUseId, toolName, originalInput, finalInput }) &&
    canonicalJsonEqual(control.triggeringBatchDisposition, triggeringBatchDisposition) &&
    canonicalJsonEqual(ticket, createRationaleTicketStateRecord(control, now)) &&
    canonicalJsonEqual(executorControl, createRationaleExecutorControlOutcome(control, now))
  );
}
