/*
 * Decides who reviews a tool call and turns the outcome into one ReviewerDispatchResult. A
 * dispatch first answers with a failed review while the reviewer is being rebuilt or its settings
 * are invalid. After that the calls part ways: one issued for a user-owned surface with the choice
 * auto is put to the policy again and goes to the surface review, others go to the judge chain.
 * The host lends the policy pipeline, the issued requests and the breaker, while the judge is
 * installed through setJudge and read anew on each dispatch.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import type { ReviewInvocation, ReviewOptions, RoutineScope } from '../../tool-execution/ports.ts';
import {
  PermissionContractError,
  type PermissionDecision,
  type PermissionHostContext,
  type ProjectRules,
  type ReviewerDispatchResult,
} from '../contracts.ts';
import type { ReviewerInstallation } from '../installed-reviewer.ts';
import type { IssuedPermissionRequest } from '../issued-decisions.ts';
import type { JudgeCircuitBreaker } from '../judge-breaker.ts';
import { reviewerResultFromJudge } from '../judge-evidence.ts';
import { readPermissionSettings } from '../settings/permission-settings.ts';
import { dispatchJudge } from './dispatch-judge.ts';
import { reviewSurfaceAction } from './review-surface-action.ts';
import type { JudgeConfiguration } from './judge.ts';

// Puts a call to whoever reviews calls in the user's place. A reviewer that is missing or fails never lets a call pass and
// never fails it either: the user is asked, or, where nobody can be, the call is refused.

export const INVALID_REVIEWER =
  'Permission reviewer settings are invalid; choose llm or disabled in Permissions settings.';

/** What the permission manager lends to the review. */
export interface ReviewHost {
  /**
   * May be undefined: a surface action then ends as an ask with the outcome unavailable, not as an
   * error.
   */
  readonly reviewer: ReviewerInstallation | undefined;
  readonly judgeBreaker: JudgeCircuitBreaker;
  getMode(): string;
  readonly projectRuleScopes: ProjectRules;
  pipelineResult(request: IssuedPermissionRequest['request'], context?: PermissionHostContext): PermissionDecision;
  issuedRequestOf(decision: PermissionDecision): IssuedPermissionRequest | undefined;
  forgetDecision(decision: PermissionDecision): void;
}

export interface InstalledJudge {
  readonly configuration: JudgeConfiguration;
  readonly resolveRootSession: (sessionId: string) => string;
}

export class ReviewDispatch {
  readonly #host: ReviewHost;
  #judge: InstalledJudge | undefined;
  /**
   * Stays true after a failed rebuild, and dispatch looks at it before anything else.
   */
  #isReconfiguring = false;

  constructor(host: ReviewHost) {
    this.#host = host;
  }

  get judge(): InstalledJudge | undefined {
    return this.#judge;
  }

  setJudge(configuration: JudgeConfiguration, resolveRootSession: (sessionId: string) => string): void {
    this.#judge = { configuration, resolveRootSession };
  }

  /** Until it is done, or when it fails, half of an old and half of a new reviewer would be at work. */
  async reconfigure(build: () => Promise<void>): Promise<void> {
    // Raised before build starts and lowered only once it resolves. There is no finally: a
    // rejected build leaves the flag up, so dispatch keeps giving failed reviews until a later
    // reconfigure succeeds.
    this.#isReconfiguring = true;
    await build();
    this.#isReconfiguring = false;
  }

  async dispatch(
    toolName: string,
    request: ReviewInvocation,
    _scope: RoutineScope,
    options: ReviewOptions,
  ): Promise<ReviewerDispatchResult> {
    const host = this.#host;
    const { permissionDecision: decision } = request;
    // The caller's lane wins over the route in the decision, and whatever is not headless counts
    // as foreground. With no lane and the route headless, a failed review denies; with neither
    // given, it asks.
    const lane = (options.lane ?? decision?.reviewer?.route) === 'headless' ? 'headless' : 'foreground';
    const unavailable = this.#unavailableReason();
    if (unavailable) return failedReview(unavailable, lane === 'headless' ? 'deny' : 'ask');

    const issued = decision && host.issuedRequestOf(decision);
    let logicalSurface = false;
    // Only a decision that the host itself issued, for a surface whose choice is auto, takes this
    // path.
    if (issued?.request.userOwnedSurface?.choice === 'auto') {
      const now = this.#decideAnew(issued);
      // The policy may have changed since the decision was issued. If it no longer wants a surface
      // review, for instance because a rule now settles the call, no judge is asked: the result
      // carries the policy's new reason and is marked rule-decided.
      if (now.decision.reasonCode !== 'user-owned-surface-review' || !now.decision.reviewer) {
        const verdict = { level: 'high', reason: now.decision.reason } as const;
        const judge = { judged: false, skip: 'rule-decided' } as const;
        return { verdict, outcome: 'unavailable', cacheReason: 'miss-not-found', judge };
      }
      assertSameAction(now.request, toolName, request);
      // A missing reviewer also enters this branch, since undefined is not disabled, and the
      // surface review then reports itself unavailable. Only a classifier that is explicitly
      // disabled leaves the action to the judge chain.
      if (!host.reviewer?.classifier.isDisabled) {
        return reviewSurfaceAction(host, now, request, this.#rootOf(request), options.abortSignal);
      }
      // Tells the judge chain that this is a surface action, already matched with its issued
      // request.
      logicalSurface = true;
    } else if (decision?.pipelineRequest.userOwnedSurface) {
      // Reached when the decision names a surface but was not issued by the host, or was issued
      // with a choice other than auto. Such a call must not slip into the ordinary review.
      throw new PermissionContractError('Logical review requires an issued surface request');
    }

    const isScopeAssessment = options.purpose === 'approval-scope';
    const extras = { lane, logicalSurface, isScopeAssessment, rootSession: this.#rootOf(request) } as const;
    // Without a signal from the caller, one that never aborts stands in, so the check in the catch
    // block needs no special case.
    const signal = options.abortSignal ?? new AbortController().signal;
    try {
      const run = await dispatchJudge(host, this.#judge, toolName, request, extras, signal);
      // Both the incoming request and the issued one must say true. If just one of them does,
      // requestId stays undefined.
      const mayJustify = request.rationaleAvailable === true && issued?.request.rationaleAvailable === true;
      const requestId = mayJustify ? request.invocationId : undefined;
      return definedFields({ ...reviewerResultFromJudge(run), requestId });
    } catch (error) {
      // A broken contract is thrown even when the caller has cancelled. Another error becomes a
      // denial only if the signal is aborted; otherwise it goes up to the caller.
      if (error instanceof PermissionContractError || !signal.aborted) throw error;
      return failedReview('reviewer cancelled by caller', 'deny');
    }
  }

  #unavailableReason(): string | undefined {
    if (this.#isReconfiguring) {
      return 'Permission reviewer reconfiguration did not complete; automatic review is unavailable.';
    }
    // Settings are read on each dispatch, so a repaired setting counts from the next call on.
    return readPermissionSettings().fault?.kind === 'reviewer-mode-invalid' ? INVALID_REVIEWER : undefined;
  }

  #rootOf({ sessionId = 'unknown' }: ReviewInvocation): string {
    // Without a judge, or when it knows no root, a session counts as its own root. Calls without a
    // session id share the id 'unknown'.
    return this.#judge?.resolveRootSession(sessionId) ?? sessionId;
  }

  /** Only to see what the policy says by now: the caller's own decision stays as it is. */
  #decideAnew({ request, hostTerminalContext }: IssuedPermissionRequest): IssuedPermissionRequest & {
    readonly decision: PermissionDecision;
  } {
    const decision = this.#host.pipelineResult(request, hostTerminalContext);
    // Must come before forgetDecision, because the issued request is looked up by this very
    // decision. The copy returned below outlives the forgetting.
    const issued = this.#host.issuedRequestOf(decision)!;
    this.#host.forgetDecision(decision);
    return { ...issued, decision };
  }
}

function assertSameAction(
  { tool, sessionId }: IssuedPermissionRequest['request'],
  toolName: string,
  request: ReviewInvocation,
): void {
  // An issued surface request covers one tool, from one source, in one session. The same tool name
  // from another source is refused, and so is a blank invocation id.
  const isSame = tool.name === toolName && tool.source === request.source && sessionId === request.sessionId;
  if (isSame && request.invocationId.trim() !== '') return;
  throw new PermissionContractError('Logical review requires its issued surface action');
}

/**
 * The level is high and the source is fallback, so a failure can be told from a judge's own
 * answer. The decision can be ask or deny, but its type leaves no room for allow.
 */
function failedReview(reason: string, decision: 'ask' | 'deny'): ReviewerDispatchResult {
  return {
    verdict: { level: 'high', reason },
    outcome: 'error',
    cacheReason: 'miss-not-found',
    judge: {
      judged: true,
      mode: 'active',
      decision,
      applied: true,
      source: 'fallback',
      fallback: 'error',
      rationale: reason,
      breakerTripped: false,
    },
  };
}
