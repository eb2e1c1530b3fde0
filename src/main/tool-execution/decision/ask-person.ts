/*
 * Takes a call that needs consent through the question and back, changing the call itself on the
 * way. First come the checks that need no person: permission hooks, the audit entry and a fresh
 * look at the rules. Then the gate waits for the answer, which counts only if the policy still
 * stands. An approval is written onto the call last, so returning normally means it may run.
 */
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { type ApprovalDecision, type ApprovalRequest, NO_APPROVER_REASON } from '../../permissions/contracts.ts';
import { approvalRequestOf } from './approval-request.ts';
import { toHookChainEntries } from '../audit/audit-rows.ts';
import { openAnsweredFolder } from './folder-access.ts';
import { isAllowed, refuseUnlessAnswered } from './gate-answer.ts';
import { reviewPermission } from './permission-review.ts';
import type { GateOfCalls, PermissionsOfCalls } from '../ports.ts';
import { scriptHookCallOf } from '../script-hooks.ts';
import { CallRefusal, denial, type ToolCall } from '../tool-call.ts';
import { untilAborted } from '../until-aborted.ts';
import { approveUserOwnedSurface } from './user-owned-surface.ts';

const POLICY_CHANGED = 'Permission policy changed before execution.';

/** Puts the call to the user. Whoever returns from here may run it; every other end throws. */
export async function askPerson(call: ToolCall): Promise<void> {
  const { request, before } = await prepareQuestion(call);
  await putQuestion(call, request, before);
}

/** Everything that can still refuse the call without a person, before one is disturbed. */
export async function prepareQuestion(call: ToolCall): Promise<{ request: ApprovalRequest; before: string }> {
  const { permissionManager: manager, audit } = call.services;
  const reason = call.question;
  if (!call.canAskPerson || !manager) {
    call.reportReview('failed', { reason });
    return call.deny(NO_APPROVER_REASON, 'no-approver');
  }
  call.reportReview('needs_approval', { reason });
  if (!call.sessionId) throw new CallRefusal('Automated approval is missing its session identity');
  // Read before the hooks and the audit, which both take time. A policy change during either, or
  // while the person thinks, then shows up as a difference after the answer.
  const before = manager.getPolicyEpoch();
  await runPermissionHooks(call);
  try {
    // No question is put that the audit couldn't record: a failed write refuses the call. Hooks
    // run earlier, so a call that they deny never gets this entry.
    await audit.auditPermissionAsk(call.audited, call.input, call.issued!);
  } catch (error) {
    const content = t('be_executor.auditChainBlock', { name: call.tool.name, error: errorMessageOf(error) });
    call.refuse(content, denial(errorMessageOf(error), 'audit-unavailable', call.decision));
  }
  call.signal?.throwIfAborted();
  recheckQuestion(call, manager);
  return { request: approvalRequestOf(call), before };
}

/** The question may have become needless, by a rule that now forbids the call. */
function recheckQuestion(call: ToolCall, manager: PermissionsOfCalls): void {
  // Only a denial ends the matter here. If the rules would now allow the call, the question is
  // still put.
  const again = call.decide(manager.recheckPermission(call.issued!));
  if (again.decision === 'deny') call.deny(again.reason, again.reasonCode);
}

async function runPermissionHooks(call: ToolCall): Promise<void> {
  const { services, signal, tool } = call;
  if (!services.scriptHooks) {
    // Without script hooks an ordinary tool goes on, but one that belongs to a plugin generation
    // is refused.
    if (!tool.pluginGeneration) return;
    throw new CallRefusal(`[plugin-hooks] script Hook manager is not wired for generation-owned tool '${tool.name}'`);
  }
  const chain = await untilAborted(signal, services.scriptHooks.runToolHooks('perm', scriptHookCallOf(call)));
  // Noted before the denial is looked at, so the chain also holds the hooks that blocked the call.
  call.hookChain.push(...toHookChainEntries('perm', chain));
  if (chain.decision !== 'deny') return;
  const { reason } = chain;
  call.refuse(t('be_executor.hookPermissionBlock', { reason }), denial(reason, 'hook-deny', call.decision));
}

async function putQuestion(call: ToolCall, request: ApprovalRequest, before: string): Promise<void> {
  const { permissionManager: manager, approvalGate: gate } = call.services as {
    permissionManager: PermissionsOfCalls;
    approvalGate: GateOfCalls;
  };
  const answer = await untilAborted(call.signal, gate.requestAndWait(request));
  call.signal?.throwIfAborted();
  const after = manager.getPolicyEpoch();
  // A changed epoch refuses the call unless the gate accepts this very step for this answer. A
  // gate without that method accepts none.
  if (before !== after && !gate.allowsPolicyTransition?.(answer, before, after)) refuseForPolicy(call);

  const surface = await approveUserOwnedSurface({
    manager,
    gate,
    permission: call.issued!,
    decision: answer,
    request,
    sessionId: call.sessionId,
    review: (decision) => reviewPermission(call, decision),
  });
  // Compared by identity: the same object means that no new permission was issued and the call's
  // decision stands.
  if (surface.permission !== call.issued) {
    const { decision, reason, reasonCode } = call.decide(surface.permission);
    if (decision === 'deny') call.deny(reason, reasonCode); // not the user's refusal: what they allowed is no longer there
  }
  refuseUnlessAnswered(call, surface.decision);
  // An undefined `humanApproved` leaves it to the answer: allowed is approved, anything else is
  // refused. An explicit false is different: if the call's decision is already `allow`, the call
  // goes on without being marked as approved by a person; otherwise it is refused.
  const humanApproved = surface.humanApproved ?? isAllowed(surface.decision);
  if (humanApproved) await approve(call, surface.decision, manager);
  else if (call.decision?.decision !== 'allow' || surface.humanApproved === undefined) {
    const content = `${request.reason} ${t('be_executor.refusedByUser')}`;
    call.refuse(content, denial(request.reason, 'user-denied', call.decision));
  }
}

async function approve(call: ToolCall, answer: ApprovalDecision, manager: PermissionsOfCalls): Promise<void> {
  // Comes first, so that a failure here leaves the call unapproved, and the epoch noted in
  // `takeApproval` is the one after the folder was dealt with.
  await openAnsweredFolder(call, answer);
  takeApproval(call, answer, manager);
}

/** From here on the call may run because a person said so, under the policy of this moment. */
export function takeApproval(call: ToolCall, answer: ApprovalDecision, manager: PermissionsOfCalls): void {
  const { shell, issued } = call;
  call.humanApproved = true;
  call.decision = {
    ...call.decision,
    decision: 'allow',
    reason: `user approved approval request (${answer.choice})`,
    reasonCode: 'user-approved',
  };
  call.approvedEpoch = manager.getPolicyEpoch();
  if (!shell) return;
  // Shell calls also need a permit made from this answer. Going without one is tolerated only
  // where the shell doesn't require explicit approval.
  call.permit = shell.issuePermit(answer, issued!);
  if (call.permit === undefined && shell.requiresExplicitApproval) {
    throw new CallRefusal('Host shell approval receipt is unavailable');
  }
}

/** The call may be as right as before: proposed again, it is judged by the rules as they are now. */
export function refuseForPolicy(call: ToolCall): never {
  const content = `${POLICY_CHANGED} ${t('be_executor.policyChanged')}`;
  return call.refuse(content, denial(POLICY_CHANGED, 'policy-changed', call.decision));
}
