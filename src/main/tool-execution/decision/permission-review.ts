/*
 * Turns a call into the material that a reviewer judges, and the reviewer's verdict back into a
 * permission decision. reviewPermission joins the shared question, the conditions of judgement and
 * the decision under review, sends them through the permission manager, and has the manager
 * resolve the verdict against that decision. The shared question and the scope are built
 * separately because the check of remembered answers sends them too, for a narrower review without
 * the conditions and the decision.
 */
import type { ReviewerContextRecord } from '../../../shared/approval.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { type PermissionDecision, PermissionContractError } from '../../permissions/contracts.ts';
import { auditInputOf } from '../audit/audit-rows.ts';
import type { ReviewInvocation, RoutineScope } from '../ports.ts';
import type { ToolCall } from '../tool-call.ts';
import { untilAborted } from '../until-aborted.ts';

const CONTEXT_VERSION = '1';
const REVIEWER_FRAMEWORK_VERSION = '1';

/** Under which conditions the call is judged: for the reviewer, and for the user who is asked after all. */
export function evaluationContextOf(call: ToolCall): ReviewerContextRecord {
  // Without a permission manager the mode is given as 'strict'. The lists are copied, so the
  // record keeps what held when it was made.
  const { tool, category, cwd, permissionContext, allowedDirectories, targets, services } = call;
  return {
    version: CONTEXT_VERSION,
    reviewerFrameworkVersion: REVIEWER_FRAMEWORK_VERSION,
    policyMode: services.permissionManager?.getMode() ?? 'strict',
    headless: permissionContext.headless === true,
    source: tool.source,
    category,
    trustOrigin: permissionContext.trustOrigin,
    executionCwd: cwd,
    allowedDirectories: [...allowedDirectories],
    pathFields: [...(tool.pathFields ?? [])],
    targetFilePaths: [...targets],
    sensitivePathsAdjacent: [...call.sensitivePathsAdjacent],
  };
}

/** The part of a review's question that is the same whatever it is asked for. */
export function reviewInvocationOf(call: ToolCall): ReviewInvocation {
  // Group 'g1' and tool use 't7' give the invocation id 'g1:t7'. Only an undefined user intent
  // leaves the conversation out; an empty text still counts as a message.
  const { tool, category, input, cwd, sessionId, meta, permissionContext, audit, shell } = call;
  const { userIntent } = permissionContext;
  return definedFields<ReviewInvocation>({
    invocationId: `${meta.groupId}:${meta.toolUseId}`,
    sessionId,
    source: tool.source,
    category,
    pathFields: tool.pathFields ?? [],
    finalInput: input,
    auditInput: auditInputOf(input, audit),
    executionCwd: cwd,
    allowedDirectories: call.allowedDirectories,
    sensitivePathsAdjacent: call.sensitivePathsAdjacent,
    trustOrigin: permissionContext.trustOrigin,
    conversationContext: userIntent === undefined ? undefined : { recentUserMessage: userIntent },
    approvalCacheKey: call.approvalCacheKey,
    approvalMemory: call.approvalMemory,
    mcpServerId: tool.mcpServerId,
    pluginId: tool.pluginId,
    workerId: tool.workerId,
    hostShellExecutionPlan: shell?.plan,
    disposableSubstrate: permissionContext.disposableSubstrate,
  });
}

/**
 * A missing plugin list leaves the field out, whereas an empty one becomes an empty set: no
 * restriction stated is kept apart from nothing allowed.
 */
export const routineScopeOf = ({ permissionContext, allowedDirectories }: ToolCall): RoutineScope => {
  const { allowedPluginIds } = permissionContext;
  return {
    ...(allowedPluginIds && { allowedPluginIds: new Set(allowedPluginIds) }),
    additionalDirectories: [...allowedDirectories],
  };
};

/** Lets the automatic reviewer look at a call whose decision wants that. */
export async function reviewPermission(call: ToolCall, decision: PermissionDecision): Promise<PermissionDecision> {
  // A missing manager is an error, but a decision that wants no reviewer, or a manager that has
  // none, hands the decision back unchanged.
  const { permissionManager: manager } = call.services;
  if (!manager) throw new PermissionContractError('Permission review requires the permission manager');
  if (!decision.reviewer || !manager.dispatchReviewer) return decision;
  const { permissionContext, signal, tool } = call;
  const { currentTaskStep, userIntent, rationaleAvailable, headless } = permissionContext;
  call.reportReview('reviewing');
  try {
    // The conversation given last replaces the one from the shared question and adds the current
    // task step. Without a user message the step isn't sent either.
    const review = await untilAborted(
      signal,
      manager.dispatchReviewer(
        tool.name,
        {
          ...reviewInvocationOf(call),
          rationaleAvailable: rationaleAvailable === true,
          evaluationContext: evaluationContextOf(call),
          permissionDecision: decision,
          ...(userIntent !== undefined && {
            conversationContext: { recentUserMessage: userIntent, ...(currentTaskStep && { currentTaskStep }) },
          }),
        },
        routineScopeOf(call),
        { lane: headless ? 'headless' : 'foreground-auto', ...(signal && { abortSignal: signal }) },
      ),
    );
    const reviewed = manager.resolveReviewedPermission(decision, review);
    // Whatever isn't 'allow' is reported as needing approval, a denial included.
    call.reportReview(reviewed.decision === 'allow' ? 'auto_approved' : 'needs_approval', {
      verdictLevel: review.verdict.level,
      reason: reviewed.reason,
    });
    return reviewed;
  } catch (error) {
    // The error is rethrown in either case, so a review that fails never counts as a permission.
    if (signal?.aborted) call.reportReview('failed', { reason: 'Permission review cancelled.' });
    throw error;
  }
}
