/*
 * Settles an approval for a surface that belongs to the user. The permission is rechecked after
 * the answer, and the user's choice for the surface is stored; any choice but 'auto' ends there.
 * With 'auto' the reviewer may decide, and if the matter is still open, the user is asked a second
 * time, with a recheck after that answer too. Both rechecks keep an answer from outliving a policy
 * that has changed meanwhile.
 */
import { randomUUID } from 'node:crypto';
import type { ApprovalDecision, ApprovalRequest, PermissionDecision } from '../../permissions/contracts.ts';
import { ONE_TIME_ANSWER } from './approval-request.ts';
import { isAllowed } from './gate-answer.ts';
import type { GateOfCalls, PermissionsOfCalls } from '../ports.ts';

// The user's own browser tabs and terminals. Who allows an action there also says how the next ones are to be handled;
// "auto" hands them to the reviewer, and what it does not allow comes back to the user.

export interface SurfaceApproval {
  readonly manager: PermissionsOfCalls;
  readonly gate: GateOfCalls;
  readonly permission: PermissionDecision;
  readonly decision: ApprovalDecision;
  readonly request: ApprovalRequest;
  readonly sessionId: string | undefined;
  readonly review: (decision: PermissionDecision) => Promise<PermissionDecision>;
}

export interface SurfaceApprovalResult {
  readonly permission: PermissionDecision;
  readonly decision: ApprovalDecision;
  /**
   * Stays unset when this module had nothing to settle; false means that no person's approval
   * carries the result.
   */
  readonly humanApproved?: boolean;
}

export async function approveUserOwnedSurface(approval: SurfaceApproval): Promise<SurfaceApprovalResult> {
  const { manager, gate, decision, request, sessionId, review } = approval;
  const { userOwnedSurface: surface } = request;
  if (!surface || !sessionId || !isAllowed(decision)) {
    return { permission: approval.permission, decision };
  }
  // The policy may have changed while the question was open. If it now denies, or demands a modal
  // that this request wasn't, the allowing answer is turned into 'deny-once' under the same
  // request id.
  const permission = manager.recheckPermission(approval.permission);
  if (permission.decision === 'deny' || (permission.forceModal && !request.forceExplicit)) {
    const refusal = { requestId: decision.requestId, choice: 'deny-once' } as const;
    return { permission, decision: refusal, humanApproved: false };
  }
  // This question already followed a review. Stopping here keeps it from using up another choice
  // and starting the next review.
  if (request.userOwnedSurfaceReviewFallback) return { permission, decision, humanApproved: true };

  const choice = gate.consumeUserOwnedSurfaceChoice?.(decision, sessionId, surface);
  if (!choice) throw new Error('User-owned surface approval receipt is unavailable.');
  // Stored before the next recheck, so that the recheck runs with the new choice in place.
  manager.setUserOwnedSurfaceChoice(sessionId, surface, choice);
  if (choice !== 'auto') return { permission, decision, humanApproved: true };

  const now = manager.recheckPermission(permission);
  const reviewed = now.decision === 'ask' && now.reviewer ? await review(now) : now;
  if (reviewed.decision === 'deny') throw new Error(reviewed.reason);
  // The user chose 'auto', but it was the reviewer or the policy that allowed this action, hence
  // false.
  if (reviewed.decision === 'allow') return { permission: reviewed, decision, humanApproved: false };
  return askAfterReview(approval, reviewed);
}

async function askAfterReview(
  { manager, gate, request }: SurfaceApproval,
  reviewed: PermissionDecision,
): Promise<SurfaceApprovalResult> {
  // Read before the wait, to be compared afterwards. If the epoch goes from 4 to 5 while the
  // question is open, the answer counts only if the gate accepts that very transition.
  const before = manager.getPolicyEpoch();
  const answer = await gate.requestAndWait({
    ...request,
    id: randomUUID(),
    userOwnedSurfaceReviewFallback: true,
    reason: reviewed.reason,
    createdAt: Date.now(),
    ...(reviewed.forceModal && ONE_TIME_ANSWER),
  });
  request.abortSignal?.throwIfAborted();
  const after = manager.getPolicyEpoch();
  if (before !== after && !gate.allowsPolicyTransition?.(answer, before, after)) {
    throw new Error('Permission policy changed while approval was pending.');
  }
  const permission = manager.recheckPermission(reviewed);
  if (permission.decision === 'deny') throw new Error(permission.reason);
  // Only a one-time approval counts as the person's own yes to this action.
  return { permission, decision: answer, humanApproved: answer.choice === 'allow-once' && isAllowed(answer) };
}
