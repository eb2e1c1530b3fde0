/*
 * Records the policy in force as a frozen snapshot, and decides whether the difference between two
 * snapshots is what the user's answer saved. `getRationalePolicySnapshot` registers what it
 * issues, and `approveRationalePolicyTransition` accepts registered snapshots alone, takes the
 * saved change from the gate and answers with a token. `detailsOfPolicyTransition` turns that
 * token back into its facts. Both registries go by object identity and hold their keys weakly, so
 * a copy is worth nothing and an entry goes when its object does.
 */
import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { approvalsGeneration } from '../../permissions/answers/approval-memory.ts';
import { type ApprovalPolicyMutation, canonicalFolders } from '../../permissions/approval/policy-changes.ts';
import type { ApprovalDecision } from '../../permissions/contracts.ts';
import { digestOf } from './contracts/canonical-record.ts';
import { isDigest } from './contracts/fields.ts';

// A call is allowed under the policy of that moment. When it runs, the policy may differ only by what the user changed on
// the very card that allowed it.

interface HasGeneration {
  getGeneration(): string;
}

export interface RationalePolicySources {
  readonly permissionManager?: { getPolicyEpoch(): string } | undefined;
  readonly hookRunner: HasGeneration;
  readonly scriptHookManager?: HasGeneration | undefined;
  readonly additionalDirectories: readonly string[];
}

export interface RationalePolicySnapshot {
  /** Also rises when the reviewer or the categories that it judges are set anew. */
  readonly permission: string;
  readonly hooks: string;
  readonly scriptHooks: string;
  readonly approvals: string;
  readonly additionalDirectories: readonly string[];
  /**
   * A digest over the other members, so comparing two epochs compares the whole policy.
   */
  readonly epoch: string;
}

/** Stands for a change that the user approved; what it was, only this module knows. */
export interface ApprovedPolicyTransition {
  readonly kind: 'approved-policy-transition';
}

interface TransitionDetails {
  readonly decision: ApprovalDecision;
  readonly actionDigest: string;
  readonly requestId: string;
  readonly beforeEpoch: string;
  readonly currentEpoch: string;
}

const issuedSnapshots = new WeakSet<RationalePolicySnapshot>();
const transitions = new WeakMap<ApprovedPolicyTransition, TransitionDetails>();

export function getRationalePolicySnapshot(sources: RationalePolicySources): RationalePolicySnapshot {
  const { permissionManager, hookRunner, scriptHookManager, additionalDirectories } = sources;
  // A source that is absent is given a fixed word, so the digest covers a text for it and not a
  // gap.
  const parts = {
    permission: permissionManager?.getPolicyEpoch() ?? 'unmanaged',
    hooks: hookRunner.getGeneration(),
    scriptHooks: scriptHookManager?.getGeneration() ?? 'unwired',
    approvals: approvalsGeneration(),
    additionalDirectories: Object.freeze(canonicalFolders(additionalDirectories)),
  };
  // Freezing reaches one level deep, which is why the folder list was frozen separately above.
  const snapshot = Object.freeze({ ...parts, epoch: digestOf(parts) });
  issuedSnapshots.add(snapshot);
  return snapshot;
}

export function approveRationalePolicyTransition(change: {
  readonly before: RationalePolicySnapshot;
  readonly after: RationalePolicySnapshot;
  readonly decision: ApprovalDecision;
  readonly requestId: string;
  readonly actionDigest: string;
  readonly approvalGate: {
    consumeApprovalPolicyMutation?(decision: ApprovalDecision): ApprovalPolicyMutation | undefined;
  };
}): ApprovedPolicyTransition | null {
  const { before, after, decision, requestId, actionDigest, approvalGate } = change;
  const isAnswered =
    issuedSnapshots.has(before) &&
    issuedSnapshots.has(after) &&
    decision.requestId === requestId &&
    decision.choice !== 'deny-once' &&
    isDigest(actionDigest);
  // The change is taken from the gate only after ticket, choice and digest have passed, so a
  // mismatched request leaves it there. Once taken it is used up, even if the comparison below
  // refuses it.
  const mutation = isAnswered ? approvalGate.consumeApprovalPolicyMutation?.(decision) : undefined;
  if (!mutation) return null;
  const { permission, approvals } = mutation;
  // New hooks or script hooks are refused whatever was saved. Permission and approvals may each
  // differ, but only by the step that the saved change names.
  const isApproved =
    before.hooks === after.hooks &&
    before.scriptHooks === after.scriptHooks &&
    isChange(permission, before.permission, after.permission) &&
    isChange(approvals, before.approvals, after.approvals) &&
    // A call that needs another folder is never justified, so no card of a justified one opens any.
    canonicalJsonEqual(before.additionalDirectories, after.additionalDirectories);
  if (!isApproved) return null;
  const token = Object.freeze({ kind: 'approved-policy-transition' } as const);
  // The facts are kept beside the token and not in it, so whoever holds the token cannot read or
  // alter them there.
  transitions.set(token, {
    decision,
    actionDigest,
    requestId,
    beforeEpoch: before.epoch,
    currentEpoch: after.epoch,
  });
  return token;
}

/**
 * An unchanged value needs no saved change. Otherwise both ends must agree: a change from 1 to 2
 * explains exactly that step, and not one from 1 to 3, where something else was changed as well.
 */
const isChange = (change: { from: string; to: string } | undefined, from: string, to: string): boolean =>
  from === to || (change?.from === from && change.to === to);

/**
 * Undefined for an object that was not issued here, even if it has the same `kind`.
 */
export const detailsOfPolicyTransition = (token: ApprovedPolicyTransition): TransitionDetails | undefined =>
  transitions.get(token);
