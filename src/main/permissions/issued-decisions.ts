/*
 * Issues permission decisions and keeps, for each, the frozen evidence and the policy epoch that
 * it was made under. A draft is completed with what the host and the policy say now, decided, and
 * recorded under the decision object. Review, remembered answers and the recheck look up that
 * record, add their piece and go through the same issuing again. If the epoch has moved in the
 * meantime, an admission denial is added to the evidence. Review and recheck spend the old
 * decision, so callers must go on with the one they get back.
 */
import type { UserOwnedSurface, UserOwnedSurfaceChoice } from '../../shared/permission-vocabulary.ts';
import {
  type CodedReason,
  type PermissionDecision,
  PermissionContractError,
  type PermissionHostContext,
  type PermissionPipelineRequest,
  type ReviewerDispatchResult,
} from './contracts.ts';
import { decidePermission } from './decide-permission.ts';
import { isJudgeEvidence, reviewerEvidenceOf } from './judge-evidence.ts';
import { type BrowserScopeTest, hostContextOf, hostTerminalEvidence, userOwnedSurfaceOf } from './surface-evidence.ts';

// Every decision that counts was issued here. It is known by the very object, together with the evidence that it was made
// from. Whatever comes later (a review, a remembered answer, the moment before the call runs) decides that evidence anew
// with its one new piece, so nothing that a caller adds gets past a rule or a floor.

/** As it is handed in; what only the policy knows is filled in when it is issued. */
export type PipelineDraft = Omit<PermissionPipelineRequest, 'userOwnedSurface' | 'automationPause' | 'agentBrowser'>;

/**
 * Enough to decide the same call again: the evidence, the epoch to compare with, and the host
 * context from which the surface is read anew.
 */
export interface IssuedPermissionRequest {
  readonly request: PermissionPipelineRequest;
  readonly policyEpoch: string;
  readonly hostTerminalContext: PermissionHostContext | undefined;
}

/** The policy, as it stands at that moment. */
export interface PolicyNow {
  /**
   * Compared for equality only, so it has to change whenever a decision made earlier may no longer
   * hold.
   */
  getPolicyEpoch(): string;
  /** Why the stored policy can't be read. */
  storeError(): string | undefined;
  /**
   * A non-empty answer means paused, and it becomes the `kind` of the pause in the request.
   */
  automationPause(sessionId: string | undefined): string | undefined;
  surfaceChoice(sessionId: string | undefined, kind: UserOwnedSurface): UserOwnedSurfaceChoice;
  isIssuedBrowserScope: BrowserScopeTest;
}

export class IssuedDecisions {
  readonly #policy: PolicyNow;
  /**
   * Keyed by object identity: a spread copy of a decision is unknown here, even with equal
   * members. Being weak, the map does not keep abandoned decisions alive.
   */
  readonly #issued = new WeakMap<PermissionDecision, IssuedPermissionRequest>();

  constructor(policy: PolicyNow) {
    this.#policy = policy;
  }

  get(decision: PermissionDecision): IssuedPermissionRequest | undefined {
    return this.#issued.get(decision);
  }

  forget(decision: PermissionDecision): void {
    this.#issued.delete(decision);
  }

  issue(draft: PipelineDraft, context: PermissionHostContext = {}): PermissionDecision {
    const host = hostContextOf(context);
    const request = this.#freeze(draft, host);
    const { outcome, reasonCode, reason, requiresCodeCheckpoint, reviewRequired } = decidePermission(request);
    const isLeakOfAgentBrowser = request.agentBrowser && request.exfiltration !== undefined;
    // An 'ask-forced' outcome becomes a plain 'ask' with `forceModal`. An ordinary 'ask' gets the
    // flag only for a manual rerun, or when the agent's browser may carry data out; 'allow' and
    // 'deny' don't get it.
    const forceModal = outcome === 'ask-forced' || (outcome === 'ask' && (request.manualRerun || isLeakOfAgentBrowser));
    const decision: PermissionDecision = {
      decision: outcome === 'sandbox-auto' ? 'allow' : outcome === 'ask-forced' ? 'ask' : outcome,
      reason,
      reasonCode,
      pipelineRequest: request,
      ...(requiresCodeCheckpoint && { requiresCodeCheckpoint }),
      ...(forceModal && { forceModal }),
      ...(reviewRequired && { reviewer: { route: request.headless ? 'headless' : 'foreground-auto' } as const }),
    };
    // Nothing is awaited between the policy reads in `#freeze` and this one, so no other task can
    // change the policy halfway through.
    const policyEpoch = this.#policy.getPolicyEpoch();
    this.#issued.set(decision, { request, policyEpoch, hostTerminalContext: host });
    return decision;
  }

  /** Right before the call runs. The old decision is spent. */
  recheck(decision: PermissionDecision): { decision: PermissionDecision; isUnchanged: boolean } {
    const issued = this.#issued.get(decision);
    if (!issued) throw new PermissionContractError('Permission recheck requires an issued pipeline request');
    // Spent before anything is decided again, so a second recheck of the same object throws.
    this.#issued.delete(decision);
    // Has to be compared with the old record; the decision issued next carries the current epoch.
    const isUnchanged = !this.#isStale(issued);
    const again = this.#again(issued, {}, 'Permission policy changed before execution.');
    // After a policy change the earlier reviewer and deny reasons are left behind, as they belong
    // to a decision under the old policy.
    if (!isUnchanged) return { decision: again, isUnchanged };
    const { reviewer, denyReasons } = decision;
    // A review's evidence is already part of the request and was weighed again; only these members
    // of the decision itself have to be carried over.
    return { decision: this.#with(again, { reviewer, denyReasons }), isUnchanged };
  }

  resolveReviewed(decision: PermissionDecision, review: ReviewerDispatchResult): PermissionDecision {
    const issued = this.#issued.get(decision);
    if (!issued || !decision.reviewer) throw new Error('Permission review requires an issued pipeline request');
    // Checked before the old decision is deleted, so a malformed review throws and leaves that
    // decision issued.
    if (!isJudgeEvidence(review.judge)) {
      throw new PermissionContractError('Permission review requires valid judge evidence');
    }
    this.#issued.delete(decision);
    // A stale review counts as failed here, and `#again` adds the policy denial as well.
    const reviewer = reviewerEvidenceOf(review, this.#isStale(issued));
    const reviewed = this.#again(issued, { reviewer }, 'Permission policy changed during review.');
    const { requestId, verdict, outcome, approvalBasis } = review;
    return this.#with(reviewed, {
      reviewer: {
        route: decision.reviewer.route,
        ...(requestId !== undefined && { requestId }),
        verdict,
        outcome,
        ...(approvalBasis !== undefined && { approvalBasis }),
      },
    });
  }

  /** The old decision stays issued. */
  resolveRemembered(decision: PermissionDecision, remembered: string): PermissionDecision {
    const issued = this.#issued.get(decision);
    if (!issued) throw new Error('Permission memory requires an issued pipeline request');
    // The remembered answer joins the existing rules under its own key and replaces none of the
    // others, so a deny found earlier is still weighed.
    const rules = { ...issued.request.rules, remembered };
    return this.#again(issued, { rules }, 'Permission policy changed during approval lookup.');
  }

  #isStale(issued: IssuedPermissionRequest): boolean {
    return issued.policyEpoch !== this.#policy.getPolicyEpoch();
  }

  /**
   * Decides old evidence anew with `added` laid over it. The denial for a changed policy is spread
   * last, so it also replaces an admission denial that the request already had.
   */
  #again(issued: IssuedPermissionRequest, added: Partial<PipelineDraft>, ifStale: string): PermissionDecision {
    const admissionDenial = this.#isStale(issued) && { code: 'policy-changed', reason: ifStale };
    return this.issue(
      { ...issued.request, ...added, ...(admissionDenial && { admissionDenial }) },
      issued.hostTerminalContext,
    );
  }

  /** Members that belong to the decision and not to its evidence. */
  #with(decision: PermissionDecision, members: Partial<PermissionDecision>): PermissionDecision {
    // Undefined members are dropped, because spreading them would wipe out values that the new
    // decision has. With nothing left, the same object goes back.
    const given = Object.entries(members).filter(([, member]) => member !== undefined);
    if (given.length === 0) return decision;
    const extended = { ...decision, ...Object.fromEntries(given) };
    // The extended decision is a new object, so the record must move to it; without this step the
    // next lookup would find nothing.
    this.#issued.set(extended, this.#issued.get(decision)!);
    this.#issued.delete(decision);
    return extended;
  }

  #freeze(draft: PipelineDraft, host: PermissionHostContext | undefined): PermissionPipelineRequest {
    const seen = host
      ? hostTerminalEvidence(host, draft.admissionDenial, draft.floor)
      : { admissionDenial: draft.admissionDenial, floor: draft.floor };
    // The surface is worked out from the host context each time, never from the draft.
    const surface = userOwnedSurfaceOf(host, this.#policy.isIssuedBrowserScope);
    const sessionId = host?.sessionId ?? draft.sessionId;
    const pause = this.#policy.automationPause(draft.sessionId);
    // `draft` may be the request of an earlier decision: what is read anew must not survive from it.
    const { userOwnedSurface: _surface, automationPause: _pause, ...kept } = draft as PermissionPipelineRequest;
    // The surface and the pause are written only when there is one, which is why the old ones had
    // to be taken out of `kept`. `agentBrowser`, `admissionDenial` and `floor` are written every
    // time, even when undefined, and so replace the old value by themselves.
    return Object.freeze({
      ...frozenCopies(kept),
      agentBrowser: host?.agentBrowser === true,
      admissionDenial: seen.admissionDenial ?? surface.admissionDenial ?? this.#unreadableStore(),
      floor: seen.floor && Object.freeze({ ...seen.floor }),
      ...(surface.kind && {
        userOwnedSurface: Object.freeze({
          kind: surface.kind,
          choice: this.#policy.surfaceChoice(sessionId, surface.kind),
        }),
      }),
      ...(pause && {
        automationPause: Object.freeze({
          kind: pause,
          reason: 'Automated approval is paused for this turn; human approval is required.',
        }),
      }),
    });
  }

  #unreadableStore(): CodedReason | undefined {
    const reason = this.#policy.storeError();
    return reason === undefined ? undefined : { code: 'policy-unreadable', reason };
  }
}

/** Whoever made the records may go on changing them. */
function frozenCopies<T extends object>(record: T): T {
  // Copies and freezes arrays and objects at every depth below the record; the outermost copy is
  // left for the caller to freeze. Only own enumerable string keys survive, so an instance of a
  // class comes out as a plain object. A record that contains itself would recurse until the stack
  // overflows.
  const copyOf = (value: unknown): unknown => {
    if (Array.isArray(value)) return Object.freeze(value.map(copyOf));
    return typeof value === 'object' && value !== null ? Object.freeze(frozenCopies(value)) : value;
  };
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, copyOf(value)])) as T;
}
