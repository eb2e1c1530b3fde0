import { NO_APPROVER_REASON, type ApprovalDecision } from '../contracts.ts';

// Why the gate decided by itself. It is no member of the decision, so that no answer can claim it.
const expired = new WeakSet<ApprovalDecision>();
const hostRejected = new WeakSet<ApprovalDecision>();

/** Nobody answered in time, or there was nobody to ask. */
export const isExpiredApprovalDecision = (decision: ApprovalDecision): boolean => expired.has(decision);
/** There was an answer, and it was not one that the card offered. */
export const isHostRejectedApprovalDecision = (decision: ApprovalDecision): boolean => hostRejected.has(decision);

/** Whatever its choice says, no person agreed. */
export const isNonConsentingDecision = (decision: ApprovalDecision): boolean =>
  isExpiredApprovalDecision(decision) || isHostRejectedApprovalDecision(decision);

export function denial(requestId: string, reason: string, mark?: 'expired' | 'host-rejected'): ApprovalDecision {
  const decision = Object.freeze({ requestId, choice: 'deny-once' as const, rememberPattern: reason });
  if (mark === 'expired') expired.add(decision);
  if (mark === 'host-rejected') hostRejected.add(decision);
  return decision;
}

export const nobodyToAsk = (requestId: string): ApprovalDecision => denial(requestId, NO_APPROVER_REASON, 'expired');
