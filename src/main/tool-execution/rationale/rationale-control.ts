import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { NO_APPROVER_REASON } from '../../permissions/contracts.ts';
import { approvalRequestOf } from '../decision/approval-request.ts';
import { nobodyToAsk } from '../../permissions/approval/decision-marks.ts';
import { listDenial } from '../rerun/recently-denied.ts';
import { sandboxCapabilityOf } from '../decision/rule-verdict.ts';
import { NO_TARGET } from './contracts/fields.ts';
import type { RationaleRequiredControl } from './contracts/records.ts';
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
} from './rationale-candidate.ts';
import { candidateIdentityOf, eligibilityContextOf } from './sealed-resume.ts';
import type { RationaleBatch, ToolCall } from '../tool-call.ts';

const log = createLogger('rationale');

/**
 * Where the reviewer found a call too risky, the model may be asked for its reasons before the user is. Answers what the
 * turn does that with, or nothing: then the user is asked at once.
 */
export async function materializeRationale(call: ToolCall): Promise<RationaleRequiredControl | undefined> {
  const { rationaleBatch } = call.request;
  const runtime = rationaleBatch?.runtime as RationaleRuntime | undefined;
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
  const permission = call.issued!;
  const identity = candidateIdentityOf(call);
  const eligibilityContext = eligibilityContextOf(call);
  const { invocationTrustOrigin } = identity;
  const facts = { permission, anchor: requestAnchor, invocationTrustOrigin, rationaleProvenance, now };
  if (!isRationaleEligible({ ...facts, ...eligibilityContext })) return undefined;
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
    requestHumanApproval: async ({ id, abortSignal }) => {
      const { approvalGate } = call.services;
      if (!call.canAskPerson || !approvalGate) return nobodyToAsk(id);
      return approvalGate.requestAndWait({ ...approvalRequestOf(call), id, ...(abortSignal && { abortSignal }) });
    },
    recordTerminalDenial: (reason) => listDenial(call, reason || NO_APPROVER_REASON),
  };
}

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

/** What comes back is tied to this very call, or an approval of it could be spent on another. */
function isBoundTo(candidate: RationaleCandidate, made: MaterializedControl): boolean {
  const { action, control, ticket, executorControl } = made;
  const { eligibilityContext: currentEligibilityContext, requestAnchor, triggeringBatchDisposition } = candidate;
  const { toolUseId, toolName, originalInput, finalInput, canonicalTargets } = candidate;
  const now = Date.now();
  return (
    isValidRationaleRequiredControl(control, { now, currentEligibilityContext }) &&
    canonicalJsonEqual(control.action, action) &&
    IDENTITY.every((field) => canonicalJsonEqual(action[field] ?? null, candidate[field] ?? null)) &&
    canonicalJsonEqual(action.canonicalTargets, canonicalTargets.length > 0 ? canonicalTargets : [NO_TARGET]) &&
    canonicalJsonEqual(control.anchor, requestAnchor) &&
    canonicalJsonEqual(control.sealedAction, { toolUseId, toolName, originalInput, finalInput }) &&
    canonicalJsonEqual(control.triggeringBatchDisposition, triggeringBatchDisposition) &&
    canonicalJsonEqual(ticket, createRationaleTicketStateRecord(control, now)) &&
    canonicalJsonEqual(executorControl, createRationaleExecutorControlOutcome(control, now))
  );
}
