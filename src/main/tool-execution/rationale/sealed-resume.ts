import type { PermissionDecision } from '../../permissions/contracts.ts';
import { takeApproval } from '../decision/ask-person.ts';
import type { SealedRationaleResumeRequest } from './contracts/records.ts';
import type { CandidateIdentity, SealedResumes } from './rationale-candidate.ts';
import { CallRefusal, type ToolCall } from '../tool-call.ts';

// A call that was held back, justified and allowed runs as the sealed record says. Whether it may still start is settled
// at the last moment, once; how it ended is written down in any case.

export interface ResumeContext {
  readonly request: SealedRationaleResumeRequest;
  readonly resumes: SealedResumes;
  /** Set when the start is committed: from then on the call counts as made. */
  started?: unknown;
  isFinished: boolean;
}

export const eligibilityContextOf = (call: ToolCall) => ({
  headless: !call.canAskPerson,
  forceModal: call.decision?.forceModal === true,
  approvalReasonPrefix: call.request.options.approvalReasonPrefix ?? null,
});

/** A call that the model proposed in a turn of the user has the model's words for its arguments. */
const invocationTrustOriginOf = ({ permissionContext }: ToolCall): string =>
  permissionContext.trustOrigin === 'user-keyboard' ? 'llm-tool-arg' : permissionContext.trustOrigin;

export function candidateIdentityOf(call: ToolCall): CandidateIdentity {
  const { tool, category, targets, approvalCacheKey, shell } = call;
  return {
    toolName: tool.name,
    toolVersion: tool.version,
    source: tool.source,
    category,
    ...(tool.pluginId && { pluginId: tool.pluginId }),
    ...(tool.mcpServerId && { mcpServerId: tool.mcpServerId }),
    ...(tool.workerId && { workerId: tool.workerId }),
    ...(approvalCacheKey !== undefined && { approvalCacheKey }),
    invocationTrustOrigin: invocationTrustOriginOf(call),
    canonicalTargets: [...targets],
    sandboxExecutionPlan: shell?.shownPlan ?? null,
  };
}

export async function passResumeGates(call: ToolCall): Promise<void> {
  const { resume } = call.request;
  if (!resume) return;
  const outcome = await resume.resumes.start(resume.request, {
    ...candidateIdentityOf(call),
    eligibilityContext: eligibilityContextOf(call),
    finalInput: call.input,
    permission: call.issued as PermissionDecision,
  });
  if (!outcome.ok) throw new CallRefusal(outcome.message);
  resume.started = outcome.started;
  call.resumePassed = true;
  const { permissionManager } = call.services;
  if (outcome.answer && permissionManager) takeApproval(call, outcome.answer, permissionManager);
  const { level: verdictLevel, reason } = resume.request.reevaluation?.reevaluatedVerdict ?? {};
  if (!outcome.answer && verdictLevel) call.reportReview('auto_approved', { verdictLevel, ...(reason && { reason }) });
}

export async function finishResume({ request }: ToolCall, succeeded: boolean): Promise<void> {
  const { resume } = request;
  if (resume?.started === undefined || resume.isFinished) return;
  resume.isFinished = true;
  await resume.resumes.finish(resume.started, succeeded);
}
