/*
 * Gathers what is known about a judged call into the one record that the approval gate puts before
 * a person. The call must already carry its decision and the permission issued for it; the rest is
 * read from the call, its services and its remembered scope, and nothing is written back. Groups
 * of facts that apply only to some calls are spread in at the end. The fixed one-time answer is
 * shared with the browser site guard.
 */
import { randomUUID } from 'node:crypto';
import { definedFields } from '../../../shared/defined-fields.ts';
import type { ShownSandbox } from '../../../shared/approval.ts';
import { type ApprovalRequest, PermissionContractError } from '../../permissions/contracts.ts';
import { offersFloorSessionAllow } from '../../permissions/decide-permission.ts';
import { captureToolApprovalWait } from '../ceiling.ts';
import { browserApprovalCardFacts } from './browser-calls.ts';
import { folderQuestionOf } from './folder-access.ts';
import { evaluationContextOf } from './permission-review.ts';
import { computeRuleVerdict, sandboxCapabilityOf } from './rule-verdict.ts';
import type { ToolCall } from '../tool-call.ts';

/** Only an explicit answer, given for this one call, counts. */
export const ONE_TIME_ANSWER = {
  forceExplicit: true,
  allowedChoices: ['allow-once', 'deny-once'],
  durableApprovalRecordAllowed: false,
} as const satisfies Partial<ApprovalRequest>;

/** The question about a call, with all that helps a person to answer it. */
export function approvalRequestOf(call: ToolCall): ApprovalRequest {
  const { tool, category, input, permissionContext, sessionId, signal, targets, services, shell, approvalMemory } =
    call;
  const { decision, issued } = call;
  // Checked before anything is read from the decision, so a call that was never judged can't reach
  // a person as a question.
  if (!decision || !issued) throw new PermissionContractError('An approval request requires an issued decision');
  const { userOwnedSurface } = issued.pipelineRequest;
  const prefix = call.request.options.approvalReasonPrefix;
  const { reviewer, forceModal } = decision;
  // The rule verdict is worked out only where nothing stronger speaks. A reviewer that gave an
  // outcome but no verdict still leaves room for it; a forced modal or a surface of the user
  // doesn't.
  const isJudgedByRules = !reviewer?.verdict && !forceModal && !userOwnedSurface;
  const rules = isJudgedByRules ? computeRuleVerdict(call) : undefined;
  const isTerminal = approvalMemory.kind === 'key' && approvalMemory.scope.kind === 'terminal-command';
  // An answer remembered by arguments has no scope, so this stays undefined for it, and the
  // terminal facts below are never asked for.
  const scope = approvalMemory.kind === 'key' ? approvalMemory.scope : undefined;
  // Later spreads win over earlier fields. For a forced modal the one-time choices therefore
  // replace those that the folder question or the browser facts have set, and only then may the
  // session allowance be added. Spreading `false` adds nothing. Only the first target is shown,
  // even when the call has several.
  return definedFields<ApprovalRequest>({
    id: randomUUID(),
    sessionId: permissionContext.unattributedApproval ? undefined : sessionId,
    sourcePluginId: tool.source === 'plugin' ? tool.pluginId : undefined,
    category: 'tool',
    kind: 'tool',
    toolName: tool.name,
    toolCategory: category,
    source: tool.source,
    trustOrigin: permissionContext.trustOrigin === 'unknown' ? undefined : permissionContext.trustOrigin,
    args: input,
    reason: prefix ? `${prefix} ${call.question}` : call.question,
    approvalReasonPrefix: prefix,
    createdAt: Date.now(),
    abortSignal: signal,
    // The question may come from inside another call, whose clocks then stop too.
    toolApprovalWait: captureToolApprovalWait(),
    remoteControllerAuthority: permissionContext.remoteControllerAuthority,
    remoteControllerOrigin: permissionContext.remoteControllerAuthority?.kind,
    ownerUnattended: permissionContext.ownerUnattended === true ? true : undefined,
    target: targets[0] === undefined ? undefined : { filePath: targets[0] },
    sensitivePathPattern: targets[0] === undefined ? undefined : services.sensitivePatternNear?.(targets[0]),
    evaluationContext: evaluationContextOf(call),
    approvalCacheKey: call.approvalCacheKey,
    approvalMemory,
    approvalPurpose: call.approvalPurpose,
    userOwnedSurface: userOwnedSurface?.kind,
    verifiedShellCommand: shell?.verifiedCommand,
    hostShellExecutionPermitBinding: shell?.permitBinding,
    reviewerVerdict: reviewer?.verdict,
    reviewerOutcome: reviewer?.outcome,
    reviewerApprovalBasis: reviewer?.approvalBasis,
    ruleVerdict: rules?.verdict,
    approvalRuleBasis: rules?.basis,
    ...(shell && !permissionContext.disposableSubstrate
      ? { executionPlan: shell.shownPlan as ApprovalRequest['executionPlan'] }
      : { sandboxCapability: sandboxCapabilityOf(call) satisfies ShownSandbox }),
    ...(call.outsidePath !== undefined && folderQuestionOf(call.outsidePath)),
    ...browserApprovalCardFacts(tool, approvalMemory),
    ...(forceModal && ONE_TIME_ANSWER),
    ...(forceModal && offersFloorSessionAllow(issued) && { floorSessionAllowed: true as const }),
    ...(isTerminal && services.hostTerminalFacts?.(tool, scope, input['command'])),
  });
}
