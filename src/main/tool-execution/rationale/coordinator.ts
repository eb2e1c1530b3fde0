/*
 * Carries a refused call through its rationale round: a ticket is created and marked as requested,
 * the model's answer is read and shown to the reviewer, and the call is then approved
 * automatically, withdrawn or put to the user. An allowance is a consumed receipt, which
 * createSealedResume turns into one resume request. The shared state is the map of calls, each
 * holding the newest snapshot of its ticket; store moves name that snapshot as their expectation
 * and give nothing if it no longer fits. Because reviewer and user are awaited, the methods check
 * again afterwards that the conversation is still current.
 */
import type {
  RationaleCoordinatorRequest,
  RationaleEligibilityContext,
  RationaleRoundOutcome,
} from '../../conversation/rationale-ports.ts';
import {
  isExpiredApprovalDecision,
  isHostRejectedApprovalDecision,
} from '../../permissions/approval/decision-marks.ts';
import { type ApprovalDecision, NO_APPROVER_REASON } from '../../permissions/contracts.ts';
import type { RationaleScopeReviewer } from '../../permissions/review/rationale-scope-reviewer.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { isAllowed } from '../decision/gate-answer.ts';
import { untilAborted } from '../until-aborted.ts';
import { deriveActionEffects } from './action-effects.ts';
import { createActionIdentity } from './contracts/action-identity.ts';
import type { InMemoryHostAnchorRoundCasStore } from './contracts/anchor-round.ts';
import { NO_TARGET } from './contracts/fields.ts';
import { validateRationaleOnlyBatchDecision } from './contracts/rationale-round.ts';
import type {
  GenerationFailure,
  HostConsumedAllowOnceReceipt,
  HostRationaleTicketSnapshot,
  RationaleRequiredControl,
  RationaleResponse,
  RationaleTicketEventName,
  RationaleTicketStateRecord,
  RequestAnchor,
  ReviewerScopeReevaluation,
  SealedRationaleResumeRequest,
} from './contracts/records.ts';
import { createRationaleExecutorControlOutcome, createRationaleRequiredControl } from './contracts/required-control.ts';
import { createReviewerScopeReevaluation, isReviewerAutoApproveEligible } from './contracts/reevaluation.ts';
import { createSealedRationaleResumeRequest } from './contracts/sealed-resume-request.ts';
import { createRationaleUiAuditProjection } from './contracts/ui-audit-projection.ts';
import type { DurableRationaleAuditAdapter } from './durable-audit.ts';
import type { DurableHostInvocationStartCasStore } from './invocation-journal.ts';
import {
  approveRationalePolicyTransition,
  type ApprovedPolicyTransition,
  detailsOfPolicyTransition,
  type RationalePolicySnapshot,
} from './policy-snapshot.ts';
import type { MaterializedControl, RationaleCandidate, RationaleRuntime } from './rationale-candidate.ts';
import { createResumeGates } from './resume-gates.ts';
import { type InProcessRationaleTicketStore, toRationaleTicketCasExpectation as asSeen } from './ticket-store.ts';

// Leads the risky calls of one request of the user from the reviewer's refusal to the one start that they may get: by the
// reviewer who has heard the model's reason, or by the user. Each move is made in the ticket store, which allows it once.

export interface CoordinatorNeeds {
  readonly tickets: InProcessRationaleTicketStore;
  readonly anchorRounds: InMemoryHostAnchorRoundCasStore;
  readonly invocations: Pick<DurableHostInvocationStartCasStore, 'commitStart' | 'commitTerminal' | 'abandonStart'>;
  readonly audit: Pick<DurableRationaleAuditAdapter, 'appendInvocation' | 'appendProjection'>;
  readonly scopeReviewer: RationaleScopeReviewer;
  readonly approvalGate: Parameters<typeof approveRationalePolicyTransition>[0]['approvalGate'];
  readonly getPolicySnapshot: () => RationalePolicySnapshot;
  readonly getRegistryGeneration: () => string;
  readonly getSandboxGeneration: () => string;
  /** Fires when the conversation is left: nothing of it starts any more. */
  readonly left: AbortSignal;
  /**
   * Asked anew at every check, together with the left signal; either one saying no stops the
   * coordinator from starting anything.
   */
  readonly isSessionCurrent: () => boolean;
}

/** One call on its way. */
export interface JustifiedCall {
  readonly candidate: RationaleCandidate;
  readonly control: RationaleRequiredControl;
  /**
   * Must be replaced after a move that the call goes on from, since the next expectation is built
   * from it and an outdated one is turned down.
   */
  snapshot: HostRationaleTicketSnapshot;
  /**
   * Kept when the second look came out 'fresh' and otherwise null, because the projection refuses
   * a response beside a failed rationale.
   */
  response: RationaleResponse | null;
  reevaluation: ReviewerScopeReevaluation | null;
  /** The user's, where it was they who allowed the call. */
  answer?: ApprovalDecision;
  /** What their card changed in the policy. */
  transition?: ApprovedPolicyTransition | null;
  /**
   * Present once the allowance has been consumed. From then on the ticket is terminal, and abort()
   * has to release the receipt instead of moving the ticket.
   */
  receipt?: HostConsumedAllowOnceReceipt;
  resumeRequest?: SealedRationaleResumeRequest;
}

/**
 * A failure means that the reviewer is not asked at all. Without one, the response is what the
 * model chose, which need not be to resubmit.
 */
interface Justification {
  readonly failure?: GenerationFailure;
  readonly response: RationaleResponse | null;
}

export class RationaleCoordinator implements RationaleRuntime {
  readonly requestAnchor: RequestAnchor;
  readonly rationaleProvenance: RationaleCoordinatorRequest['rationaleProvenance'];
  readonly resumes: NonNullable<RationaleRuntime['resumes']>;
  readonly #needs: CoordinatorNeeds;
  readonly #getUserRoleTexts: () => readonly string[];
  /**
   * Keyed by ticket ID. A call leaves the map when it is aborted or denied; an allowed one stays,
   * so that its resume can still find it.
   */
  readonly #calls = new Map<string, JustifiedCall>();

  constructor(request: RationaleCoordinatorRequest, needs: CoordinatorNeeds) {
    this.requestAnchor = request.requestAnchor as RequestAnchor;
    this.rationaleProvenance = request.rationaleProvenance;
    // Passed on as a function and read at each use, so messages are looked up as they stand at
    // that time.
    this.#getUserRoleTexts = () => request.getUserRoleTexts();
    this.#needs = needs;
    this.resumes = createResumeGates({
      ...needs,
      // Once the conversation is no longer current, the gates find no call, even though the map
      // may still hold it.
      callOf: (ticketId) => (this.#isCurrent ? this.#calls.get(ticketId) : undefined),
      isUnchanged: (call) => this.#isUnchanged(call),
      isCurrent: () => this.#isCurrent,
      forget: (ticketId) => void this.abort(ticketId),
    });
  }

  /**
   * Gives null when the conversation has gone, the round is not granted, the ticket is already
   * known or the store refuses it. The map is filled last, so a call is found by the other methods
   * only after its ticket has been requested.
   */
  async materializeRationaleControl(candidate: RationaleCandidate): Promise<MaterializedControl | null> {
    if (!this.#isCurrent) return null;
    const { tickets, anchorRounds: hostAnchorRoundCas } = this.#needs;
    const { now, requestAnchor: anchor, triggeringBatchDisposition } = candidate;
    const { toolUseId, toolName, originalInput, finalInput } = candidate;
    const action = this.#identify(candidate);
    // The action is identified before this because the reservation is made for that action. The
    // control in turn needs the reservation, so the three steps cannot change places.
    const anchorRoundReservation = hostAnchorRoundCas.tryReserve({
      anchor,
      action,
      triggeringBatchDisposition,
      round: 1,
      now,
    });
    if (!anchorRoundReservation || this.#calls.has(anchorRoundReservation.ticketId)) return null;
    const control = createRationaleRequiredControl({
      ...{ anchor, action, triggeringBatchDisposition, anchorRoundReservation, hostAnchorRoundCas, now },
      sealedAction: { toolUseId, toolName, originalInput, finalInput },
      eligibilityContext: candidate.eligibilityContext,
      permission: candidate.permission,
    });
    const executorControl = createRationaleExecutorControlOutcome(control, now);
    const created = tickets.create({ sessionId: anchor.sessionId, control, now });
    // The call keeps this later snapshot for its next move, while the result returns
    // created.ticket, the record from before the request.
    const snapshot = created && tickets.requestRationale(asSeen(created), now);
    if (!snapshot) return null;
    this.#calls.set(control.ticketId, { candidate, control, snapshot, response: null, reevaluation: null });
    return { action, control, ticket: created.ticket, executorControl };
  }

  /** The model has answered, or has not. */
  async handleRationaleRoundResult({
    ticketId,
    result,
    abortSignal,
  }: {
    ticketId: string;
    result: RationaleRoundOutcome;
    abortSignal?: AbortSignal;
  }): Promise<{ modelDenied?: boolean; autoApproved?: boolean } | null> {
    // An interrupted round is no answer: the ticket stays where it is and the call stays in the
    // map. Any other result is read, looked at again if it holds a response, and recorded in the
    // ticket before a choice is reported.
    const call = this.#calls.get(ticketId);
    if (!call || result.kind === 'interrupted') return null;
    const { control, candidate } = call;
    const { response, failure } = this.#read(result, control);
    const reevaluation = failure ? null : await this.#lookAgain(call, response, abortSignal);
    // The second look may have taken long. If the conversation was left or the round aborted
    // meanwhile, its result is dropped and the ticket does not move.
    if (!this.#isCurrent || abortSignal?.aborted) return null;

    const { tickets } = this.#needs;
    const isReady = reevaluation?.outcome === 'fresh';
    // The method is taken off the store and called on its own below, so both must work without
    // their this.
    const mark = isReady ? tickets.markRationaleReady : tickets.markRationaleFailed;
    // A late model gives 'generation-timeout' and null; an accepted answer whose second look ran
    // out of time gives 'accepted-rationale' and 'timeout'. Both end as failed, and the ticket
    // contract refuses other mixtures.
    const outcomes = {
      generationOutcome: failure ?? ('accepted-rationale' as const),
      reevaluationOutcome: reevaluation?.outcome ?? null,
    };
    const snapshot = mark(asSeen(call.snapshot), outcomes);
    if (!snapshot) return null;
    Object.assign(call, { snapshot, reevaluation, response: isReady ? response : null });

    if (isReady && isReviewerAutoApproveEligible(reevaluation)) {
      // The receipt is taken before the projection is written and the choice reported, so neither
      // can tell of an allowance that the store did not grant.
      const receipt = tickets.consumeReviewerAuthorizedOnce(asSeen(snapshot));
      if (!receipt) return null;
      call.receipt = receipt;
      this.#project(call, receipt.ticket, true);
      candidate.reportReviewerChoice('allow');
      return { autoApproved: true };
    }
    // This reads the local response, since call.response was cleared above: giving in is never
    // looked at again and so never 'fresh'. Failures, doubtful reviews and a request for the
    // user's decision all land here and leave the ticket ready for promptForApproval.
    if (response?.choice !== 'accept') {
      candidate.reportReviewerChoice('ask');
      return {};
    }
    candidate.reportReviewerChoice('deny');
    // The ticket contract knows 'accept-denial' only from 'user_pending', so the ticket passes
    // through that state although no card is shown.
    const asked = tickets.promptUser(asSeen(snapshot));
    if (asked) await this.#end(call, asked, 'accept-denial', 'The agent withdrew the call.');
    return { modelDenied: true };
  }

  /**
   * Null means that no decision came about, because the call is unknown, the conversation was
   * left, the signal fired or the store refused. A denial has an outcome of its own.
   */
  async promptForApproval(
    ticketId: string,
    { abortSignal }: { abortSignal?: AbortSignal },
  ): Promise<{ outcome: string; reason?: string } | null> {
    const call = this.#calls.get(ticketId);
    const { tickets, left, getPolicySnapshot, approvalGate } = this.#needs;
    const asked = call && this.#isCurrent && tickets.promptUser(asSeen(call.snapshot));
    if (!asked) return null;
    // Saved before the question is asked, so that an abort() during the wait expects the state the
    // ticket is really in.
    call.snapshot = asked;
    const purpose = this.#project(call, asked.ticket).suggestion;
    const signal = abortSignal ? AbortSignal.any([left, abortSignal]) : left;
    // Taken before the card appears, because answering it may change the policy. The difference
    // from the later snapshot is what gets attributed to this answer.
    const before = getPolicySnapshot();
    const question = { id: ticketId, abortSignal: signal, ...(purpose !== null && { purpose }) };
    const answer = await untilAborted(signal, call.candidate.requestHumanApproval(question));
    // An answer that arrives together with an abort does not count, not even an allowance.
    if (signal.aborted || !this.#isCurrent) return null;
    if (!isAllowed(answer)) return this.#refuse(call, asked, answer);

    const after = getPolicySnapshot();
    const { actionDigest } = call.control.action;
    const change = { before, after, decision: answer, requestId: ticketId, actionDigest, approvalGate };
    // Ties the change of policy to this decision, request and action, which #isUnchanged looks for
    // later. It comes before the receipt is consumed, so if it throws, the allowance has not been
    // spent.
    if (before.epoch !== after.epoch) call.transition = approveRationalePolicyTransition(change);
    const receipt = tickets.consumeAllowOnce(asSeen(asked));
    if (!receipt) return null;
    Object.assign(call, { answer, receipt });
    return { outcome: 'allowed-once' };
  }

  /** Once. What it answers is good for nothing but this very call. */
  async createSealedResume({
    ticketId,
    currentEligibilityContext,
  }: {
    ticketId: string;
    currentEligibilityContext: RationaleEligibilityContext;
  }): Promise<{ resumeRequest: SealedRationaleResumeRequest } | null> {
    const call = this.#calls.get(ticketId);
    // A receipt is the precondition, and an existing resumeRequest makes the second attempt give
    // null. The surroundings are compared here, as late as possible, since tools, sandbox or
    // policy may have changed after the allowance.
    if (!call?.receipt || call.resumeRequest || !this.#isCurrent || !this.#isUnchanged(call)) return null;
    const { control, response, reevaluation, receipt } = call;
    call.resumeRequest = createSealedRationaleResumeRequest({
      control,
      response,
      reevaluation,
      rationaleStatus: receipt.ticket.rationaleStatus === 'ready' ? 'ready' : 'failed',
      ticket: receipt.ticket,
      currentActionIdentity: control.action,
      currentEligibilityContext,
      hostConsumedAllowOnceReceipt: receipt,
    });
    return { resumeRequest: call.resumeRequest };
  }

  /**
   * The call is taken out of the map first, so a rationale or answer that arrives later for this
   * ticket finds nothing. An unknown ticket gives null, which makes a second abort harmless.
   */
  abort(ticketId: string): RationaleTicketStateRecord | null {
    const call = this.#calls.get(ticketId);
    if (!call) return null;
    this.#calls.delete(ticketId);
    const { tickets } = this.#needs;
    const { receipt, snapshot } = call;
    // Without a receipt the ticket can still be cancelled. With one it has reached its end and
    // rejects every event, so the receipt is released and its ticket returned.
    if (!receipt) return tickets.abort(asSeen(snapshot))?.ticket ?? null;
    tickets.releaseConsumedReceipt(receipt);
    return receipt.ticket;
  }

  get #isCurrent(): boolean {
    return !this.#needs.left.aborted && this.#needs.isSessionCurrent();
  }

  #identify(candidate: RationaleCandidate) {
    const { getPolicySnapshot, getRegistryGeneration, getSandboxGeneration } = this.#needs;
    const { canonicalTargets: targets } = candidate;
    // A call without targets gets the NO_TARGET entry, so the list that goes into the identity is
    // not empty.
    const canonicalTargets = targets.length > 0 ? targets : [NO_TARGET];
    // The candidate is spread first so that the fields after it win, among them the filled target
    // list. The policy epoch and the two generations recorded here are what #isUnchanged compares
    // with later.
    return createActionIdentity({
      ...candidate,
      anchorId: candidate.requestAnchor.anchorId,
      canonicalTargets,
      ...deriveActionEffects(candidate),
      policyEpoch: getPolicySnapshot().epoch,
      registryGeneration: getRegistryGeneration(),
      sandboxGeneration: getSandboxGeneration(),
    });
  }

  /** Whether tools, sandbox and policy are those that the call was sealed under, but for what its own card changed. */
  #isUnchanged({ control, answer, transition }: JustifiedCall): boolean {
    // Tools and sandbox have to be exactly the same. The policy may differ by one step: if the
    // call was sealed under epoch A and its card led to B, the call holds while the policy stands
    // at B, and fails once anything moves it to C.
    const { getPolicySnapshot, getRegistryGeneration, getSandboxGeneration } = this.#needs;
    const { registryGeneration, sandboxGeneration, policyEpoch, actionDigest } = control.action;
    if (registryGeneration !== getRegistryGeneration() || sandboxGeneration !== getSandboxGeneration()) return false;
    const { epoch } = getPolicySnapshot();
    if (epoch === policyEpoch) return true;
    const change = transition && detailsOfPolicyTransition(transition);
    // With neither an answer nor a transition, the first comparison holds as undefined on both
    // sides; the request ID then makes the result false.
    return (
      change?.decision === answer &&
      change?.requestId === control.ticketId &&
      change.actionDigest === actionDigest &&
      change.beforeEpoch === policyEpoch &&
      change.currentEpoch === epoch
    );
  }

  #read(
    result: Exclude<RationaleRoundOutcome, { kind: 'interrupted' }>,
    control: RationaleRequiredControl,
  ): Justification {
    // The checks go from the round as a whole to its words: first whether there was an answer,
    // then whether the decision fits this control, then its own outcome, then the quote. The first
    // failure is the one that reaches the ticket.
    if (result.kind === 'generation-failure') return { failure: result.generationOutcome, response: null };
    const { decision } = result;
    if (!validateRationaleOnlyBatchDecision(decision, control)) return { failure: 'generation-error', response: null };
    const { response, generationOutcome } = decision;
    if (generationOutcome !== 'accepted-rationale') return { failure: generationOutcome, response: null };
    // Words that the user never wrote are no reason, and the reviewer need not hear them.
    const isMadeUp = response?.choice === 'resubmit' && this.#messageWith(response.userQuote) === undefined;
    // Example: a 'resubmit' that quotes a sentence found in no user message becomes
    // 'malformed-rationale', and the user is asked without a suggestion.
    return isMadeUp ? { failure: 'malformed-rationale', response: null } : { response };
  }

  #messageWith = (quote: string): string | undefined =>
    this.#getUserRoleTexts().findLast((message) => message.includes(quote));

  /**
   * A reviewer that throws, is cut off or takes too long yields a reevaluation with a failed
   * outcome and no exception, so the round can still be recorded and go on to the user.
   */
  async #lookAgain(
    { control, candidate }: JustifiedCall,
    response: RationaleResponse | null,
    abortSignal: AbortSignal | undefined,
  ): Promise<ReviewerScopeReevaluation> {
    // Whoever gives in or wants the user to decide has given no reason to look at.
    if (response?.choice !== 'resubmit') return createReviewerScopeReevaluation({ control, outcome: 'unavailable' });
    const deadline = AbortSignal.timeout(TOOL_TIMEOUT_POLICY.rationaleScopeReviewMs);
    // Whichever fires first ends the wait: the time limit, leaving the conversation or the
    // caller's own abort.
    const signal = AbortSignal.any([deadline, this.#needs.left, ...(abortSignal ? [abortSignal] : [])]);
    const { userQuote } = response;
    try {
      // #read has already found the quote in a user message, so the message passed along is the
      // newest one that contains it. The call stands inside the try so that an immediate throw is
      // handled like a late one.
      const review = this.#needs.scopeReviewer.reevaluate({
        control,
        response,
        verifiedUserQuote: userQuote,
        verifiedUserMessage: this.#messageWith(userQuote) ?? '',
        verifiedUserMessages: this.#getUserRoleTexts(),
        hostSafetyFacts: { sandbox: candidate.sandboxCapability, firstReview: control.initialVerdict },
        abortSignal: signal,
      });
      return await untilAborted(signal, review);
    } catch {
      // Looking at the deadline tells a slow reviewer from a broken one. An abort from elsewhere
      // also gives 'error', but handleRationaleRoundResult then drops the result.
      return createReviewerScopeReevaluation({ control, outcome: deadline.aborted ? 'timeout' : 'error' });
    }
  }

  /** What is shown of the call is written down before anybody sees it. */
  #project(
    { control, response, reevaluation }: JustifiedCall,
    ticket: RationaleTicketStateRecord,
    autoApproved = false,
  ) {
    const now = Date.now();
    const projection = createRationaleUiAuditProjection({ control, ticket, response, reevaluation, autoApproved, now });
    // If this throws while a card is being prepared, the exception leaves promptForApproval before
    // the user is asked.
    this.#needs.audit.appendProjection(control.anchor.sessionId, projection, now);
    return projection;
  }

  /**
   * Four ways of not allowing are told apart, because each ends the ticket with its own reason.
   * For these answers rememberPattern carries the explanation, if there is one.
   */
  async #refuse(call: JustifiedCall, asked: HostRationaleTicketSnapshot, answer: ApprovalDecision) {
    const { rememberPattern: reason } = answer;
    if (isExpiredApprovalDecision(answer)) {
      // An expired answer with this reason means that nobody could be asked, so it counts as a
      // denial; other expired answers are reported as 'timed-out'.
      if (reason === NO_APPROVER_REASON) {
        await this.#end(call, asked, 'deny-no-approver', reason);
        return { outcome: 'denied', reason };
      }
      await this.#end(call, asked, 'modal-timeout', 'approval request expired');
      return { outcome: 'timed-out' };
    }
    if (isHostRejectedApprovalDecision(answer)) {
      await this.#end(call, asked, 'deny-by-policy', reason ?? 'approval rejected by host');
      return { outcome: 'denied', ...(reason !== undefined && { reason }) };
    }
    // What remains is the user's own no. The reason recorded with it is that of the first verdict.
    await this.#end(call, asked, 'deny', call.control.initialVerdict.reason);
    return { outcome: 'denied' };
  }

  async #end(
    { candidate, control }: JustifiedCall,
    asked: HostRationaleTicketSnapshot,
    event: RationaleTicketEventName,
    reason: string,
  ): Promise<void> {
    // Removed before the await, so nothing can prompt for, resume or abort this call while its
    // denial is being recorded.
    this.#calls.delete(control.ticketId);
    this.#needs.tickets.transition({ expectation: asSeen(asked), event });
    await candidate.recordTerminalDenial(reason);
  }
}
