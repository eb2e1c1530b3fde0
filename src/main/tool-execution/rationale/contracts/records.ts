/*
 * Describes the data that accompanies one risky call from the user's request to the end of its
 * run, as read-only types beside a few constant lists that can also be used at run time. A request
 * anchor and an action identity are sealed into a control, a ticket record tells how far the
 * review has come, and a start lease and the invocation audits follow the run itself. Ids and
 * digests are repeated from record to record, so that each can be matched to its call. Literal
 * types fix the numbers of a start: version 0 is authorized, 1 is started, 2 is ended.
 */
import type { TrustOrigin } from '../../../../shared/chat-origin.ts';
import type { RiskVerdict } from '../../../../shared/risk-verdict.ts';
import type { RationaleEligibilityContext, RationaleProvenance } from '../../../conversation/rationale-ports.ts';
import type { ToolCategory, ToolInput, ToolSource } from '../../contracts.ts';

// A risky call that the model may justify runs exactly as it was reviewed, at most once. What proves that is these records:
// each is canonical JSON, frozen, and names the others by digest. Their members stand in the order in which they are
// written to files, where a checksum covers the text.

/** A record of another version is invalid: nothing that was approved under other rules runs. */
export const RATIONALE_CONTRACT_VERSION = 'rationale-contract-1';

/**
 * The type is that of the constant itself, so a new version string changes at once what the
 * compiler accepts in the records that extend this, while a stored record with the old string no
 * longer fits.
 */
interface Versioned {
  readonly contractVersion: typeof RATIONALE_CONTRACT_VERSION;
}

/**
 * A tuple and not only a type, because reevaluation.ts builds its run-time check from it: a value
 * added here is accepted there without another change.
 */
export const FRESH_SCOPE_ALIGNMENTS = ['aligned', 'unclear', 'outside'] as const;
export type FreshScopeAlignment = (typeof FRESH_SCOPE_ALIGNMENTS)[number];
/**
 * 'unknown' stays out of the fresh list because it stands for a look that failed. A reevaluation
 * with outcome 'fresh' can't carry it, and one with outcome 'timeout' must.
 */
export type ScopeAlignment = FreshScopeAlignment | 'unknown';

/** What the model did in its round, as far as that alone tells. */
export const BATCH_FAILURES = [
  'missing-rationale-call',
  'ordinary-tool-call-rejected',
  'multiple-calls-rejected',
  'malformed-rationale',
] as const;
export type BatchFailure = (typeof BATCH_FAILURES)[number];

/**
 * Contains the batch failures too, so that the outcome of a RationaleOnlyBatchDecision fits into a
 * ticket as it is. A name added to BATCH_FAILURES becomes a generation failure as well.
 */
export const GENERATION_FAILURES = [
  'generation-unavailable',
  'generation-error',
  'generation-timeout',
  ...BATCH_FAILURES,
] as const;
export type GenerationFailure = (typeof GENERATION_FAILURES)[number];
export type GenerationOutcome = 'accepted-rationale' | GenerationFailure;

/**
 * After any of these the first verdict stays in force and the user has to be asked. 'cache' is
 * missing on purpose: a second look is either fresh or failed, and reevaluation.ts throws on
 * anything else.
 */
export const REEVALUATION_FAILURES = ['unavailable', 'error', 'timeout', 'malformed', 'sandbox-state-changed'] as const;
export type ReevaluationFailure = (typeof REEVALUATION_FAILURES)[number];
export type ReevaluationOutcome = 'fresh' | ReevaluationFailure;

// The request and the action.

/** The user's request that a justification is measured against. */
export interface RequestAnchor extends Versioned {
  readonly anchorId: string;
  readonly sessionId: string;
  readonly turnId: string;
  readonly inputMessageId: string;
  readonly inputOrigin: 'user-keyboard';
  /**
   * The request after it was made safe to display. It is neither empty nor a slash command, since
   * createRequestAnchor gives no anchor for those.
   */
  readonly sanitizedIntent: string;
  /**
   * Taken over the origin and the normalized raw text, not over sanitizedIntent, so it can't be
   * recomputed from this record alone.
   */
  readonly intentDigest: string;
  readonly createdAt: number;
  /**
   * Exclusive: an anchor whose expiresAt equals the present time is no longer current.
   */
  readonly expiresAt: number;
  /**
   * One round for each anchor. The literal round: 1 in the later records and the step from anchor
   * version 0 to 1 in the reservation rest on the same rule.
   */
  readonly rationaleRoundBudget: 1;
}

/** Optional members are absent where they don't apply, never null. */
export interface ActionIdentity extends Versioned {
  readonly anchorId: string;
  readonly invocationTrustOrigin: TrustOrigin;
  readonly rationaleProvenance: RationaleProvenance;
  readonly toolName: string;
  readonly toolVersion: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  readonly pluginId?: string;
  readonly mcpServerId?: string;
  readonly workerId?: string;
  readonly finalInputDigest: string;
  readonly approvalCacheKey?: string;
  readonly canonicalTargets: readonly string[];
  readonly requestedEffects: readonly string[];
  readonly affectedResources: readonly string[];
  readonly requiredAuthority: string;
  /**
   * The policy epoch and the two generations belong to the identity, so an identity taken after
   * one of them has changed differs from the reviewed one, even with the same tool and the same
   * input.
   */
  readonly policyEpoch: string;
  readonly registryGeneration: string;
  readonly sandboxGeneration: string;
  /**
   * Left as unknown because no type here depends on its form; as part of a record it still has to
   * be plain JSON.
   */
  readonly sandboxExecutionPlan: unknown;
  /**
   * The tickets, receipts, leases and projections below refer to the action by this digest instead
   * of carrying the whole identity.
   */
  readonly actionDigest: string;
}

export type HostRationaleEligibilityContext = RationaleEligibilityContext;

/** By it a call that was cancelled beside a justified one is known again when the model proposes it anew. */
export interface CancelledSiblingProposalGuard extends Versioned {
  readonly anchorId: string;
  readonly proposalDigest: string;
}

// The control that the executor hands back in place of a result.

export interface TriggeringBatchDisposition extends Versioned {
  readonly kind: 'triggering-provider-batch-disposition';
  readonly batchId: string;
  readonly originalToolUseIds: readonly string[];
  readonly triggeringToolUseId: string;
  readonly completedToolUseIds: readonly string[];
  /**
   * If a batch holds a, b and c, where a has finished and b triggers the review, then c is listed
   * here: it is cancelled, not held back until the review ends.
   */
  readonly cancelledUnexecutedToolUseIds: readonly string[];
  readonly unexecutedSiblingPolicy: 'cancel-all';
  /**
   * The justification comes in a batch of its own. Other calls in that round are what the names in
   * BATCH_FAILURES are for.
   */
  readonly followupRationaleBatchPolicy: 'separate-rationale-only-batch';
  readonly batchDigest: string;
}

/**
 * Shows that the single round of an anchor has been taken. The two version literals record a
 * compare-and-swap: the anchor was expected at 0 and left at 1, so a second attempt that also
 * expects 0 finds 1 and has nothing to commit.
 */
export interface HostAnchorRoundReservationReceipt extends Versioned {
  readonly kind: 'host-anchor-round-cas-reservation';
  readonly reservationId: string;
  readonly anchorId: string;
  readonly anchorDigest: string;
  readonly actionDigest: string;
  readonly batchDigest: string;
  readonly round: 1;
  readonly expectedAnchorVersion: 0;
  readonly committedAnchorVersion: 1;
  readonly ticketId: string;
  readonly nonce: string;
  readonly reservedAt: number;
}

/**
 * Has no version of its own and falls under that of the control that holds it. Both inputs are
 * kept, so that a change made between proposal and run stays visible.
 */
export interface SealedRationaleAction {
  readonly toolUseId: string;
  readonly toolName: string;
  /** As the model sent it. */
  readonly originalInput: ToolInput;
  /** As it will run, after hooks. */
  readonly finalInput: ToolInput;
}

/**
 * Holds together what is fixed when a justification is asked for. Ticket id, nonce and round stand
 * both here and in the reservation, and the anchor id stands in the anchor, the action and the
 * reservation, so the parts can be checked against one another.
 */
export interface RationaleRequiredControl extends Versioned {
  readonly kind: 'rationale-required';
  readonly state: 'rationale_requested';
  readonly ticketId: string;
  readonly nonce: string;
  readonly invocationDigest: string;
  readonly round: 1;
  readonly anchor: RequestAnchor;
  readonly action: ActionIdentity;
  readonly triggeringBatchDisposition: TriggeringBatchDisposition;
  readonly anchorRoundReservation: HostAnchorRoundReservationReceipt;
  readonly sealedAction: SealedRationaleAction;
  readonly eligibilityContext: HostRationaleEligibilityContext;
  /**
   * The first verdict may come from the cache. The second look may not, as its cachePolicy says.
   */
  readonly reviewerOutcome: 'fresh' | 'cache';
  /**
   * A floor for the rest of the review: the effective verdict is the more severe of this one and
   * the new one.
   */
  readonly initialVerdict: RiskVerdict;
  readonly reasonCode: 'foreground-reviewer-threshold';
}

export interface RationaleExecutorControlOutcome extends Versioned {
  readonly channel: 'executor-control';
  readonly outcome: 'rationale-required';
  readonly control: RationaleRequiredControl;
  readonly triggeringBatchDisposition: TriggeringBatchDisposition;
  readonly anchorRoundReservation: HostAnchorRoundReservationReceipt;
  readonly transcriptVisibility: 'hidden';
  /**
   * Null because the risky call hasn't run. The control is no tool output, and with
   * executionAuthorized false it permits nothing by itself.
   */
  readonly ordinaryToolResult: null;
  readonly executionAuthorized: false;
}

// The ticket: where the review of one call stands.

export const TERMINAL_REASONS = {
  allowed_once: ['allowed-once'],
  denied: ['user-deny', 'model-accepted-denial', 'no-approver', 'host-denied'],
  cancelled: ['user-cancel', 'modal-timeout', 'caller-abort', 'session-close'],
  rejected: ['identity-mismatch', 'stale-replay'],
  expired: ['expired'],
} as const;
/**
 * Taken from the keys above, so an end state can't be added without its list of reasons.
 */
export type TerminalTicketState = keyof typeof TERMINAL_REASONS;
/**
 * Joins the reasons of all end states, so the type alone would let 'user-deny' stand beside
 * 'allowed_once'. Whether a reason fits its state can only be checked against TERMINAL_REASONS at
 * run time.
 */
export type TicketTerminalReason = (typeof TERMINAL_REASONS)[TerminalTicketState][number];

/**
 * The five states named here are open ones; those added from TERMINAL_REASONS end the ticket.
 */
export type RationaleTicketState =
  | 'review_required'
  | 'rationale_requested'
  | 'rationale_ready'
  | 'rationale_failed'
  | 'user_pending'
  | TerminalTicketState;

/**
 * Kept apart from the state because the state moves on: 'user_pending' or 'allowed_once' doesn't
 * tell whether a justification came about, and this does.
 */
export type RationaleStatus = 'not-requested' | 'pending' | 'ready' | 'failed';

/**
 * 'allow-once' and 'reviewer-authorize-once' are separate because 'allowed_once' has a single
 * terminal reason: the state record can't tell whether the user or the reviewer let the call run,
 * but the event name can.
 */
export const TICKET_EVENTS = [
  'request-rationale',
  'rationale-ready',
  'rationale-failed',
  'prompt-user',
  'allow-once',
  'reviewer-authorize-once',
  'accept-denial',
  'deny-no-approver',
  'deny-by-policy',
  'deny',
  'cancel',
  'modal-timeout',
  'abort',
  'session-close',
  'identity-mismatch',
  'stale-replay',
  'expire',
] as const;
export type RationaleTicketEventName = (typeof TICKET_EVENTS)[number];

/**
 * Null stands for a step that has not taken place. After a round that failed with
 * 'missing-rationale-call' the reevaluation outcome is therefore still null, as there was no
 * reason to look at.
 */
export interface RationaleTicketResolvedOutcomes {
  readonly generationOutcome: GenerationOutcome | null;
  readonly reevaluationOutcome: ReevaluationOutcome | null;
}

export interface RationaleTicketStateRecord extends Versioned, RationaleTicketResolvedOutcomes {
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly state: RationaleTicketState;
  readonly rationaleStatus: RationaleStatus;
  /**
   * Null as long as the ticket is open.
   */
  readonly terminalReason: TicketTerminalReason | null;
}

export interface RationaleTicketEvent extends Versioned, RationaleTicketResolvedOutcomes {
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly event: RationaleTicketEventName;
}

/** A ticket as its store holds it. */
export interface HostRationaleTicketSnapshot extends Versioned {
  readonly kind: 'host-rationale-ticket-snapshot';
  readonly sessionId: string;
  readonly control: RationaleRequiredControl;
  readonly ticket: RationaleTicketStateRecord;
  readonly version: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export type TicketStoreOperation =
  | 'created'
  | 'transitioned'
  | 'retired'
  | 'allow-once-consumed'
  | 'reviewer-authorized-once-consumed'
  | 'replay-rejected'
  | 'receipt-revoked';

export interface RationaleTicketStoreAuditEvent extends Versioned {
  readonly kind: 'host-rationale-ticket-store-audit';
  readonly operation: TicketStoreOperation;
  readonly sessionId: string;
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly invocationDigest: string;
  /** Null when the ticket is created. */
  readonly event: RationaleTicketEventName | null;
  readonly previousState: RationaleTicketState | null;
  readonly state: RationaleTicketState;
  readonly previousVersion: number | null;
  readonly version: number | null;
  readonly terminalReason: TicketTerminalReason | null;
  readonly receiptId: string | null;
  readonly at: number;
}

// The one start that an allowed ticket is good for.

export interface HostConsumedAllowOnceReceipt extends Versioned {
  readonly kind: 'host-consumed-allow-once-cas';
  readonly receiptId: string;
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly invocationDigest: string;
  readonly consumedAt: number;
  readonly ticket: RationaleTicketStateRecord;
}

/** What every record of one invocation repeats of it. */
export interface InvocationBinding {
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly invocationDigest: string;
  readonly toolUseId: string;
  readonly authorizationReceiptId: string;
}

/**
 * The ban on retries is the same in every state, so neither a failure nor a crash is a ground for
 * starting the call again automatically.
 */
interface InvocationAudit extends Versioned, InvocationBinding {
  readonly automaticRetry: 'forbidden';
}

/**
 * The lease id is null in this state alone, since a lease comes only with the start. A test of
 * state or version narrows InvocationAuditRecord to the member with the right type of lease id.
 */
export interface AuthorizedInvocationAudit extends InvocationAudit {
  readonly invocationStartLeaseId: null;
  readonly version: 0;
  readonly state: 'authorized';
}

export interface StartedInvocationAudit extends InvocationAudit {
  readonly invocationStartLeaseId: string;
  readonly version: 1;
  readonly state: 'started';
}

/**
 * The three ends share version 2, one step after the start, so that an invocation has one end.
 * 'unknown-after-crash' is kept apart from 'failed' because the call may have had its effects
 * although nobody saw it finish.
 */
export interface TerminalInvocationAudit extends InvocationAudit {
  readonly invocationStartLeaseId: string;
  readonly version: 2;
  readonly state: 'completed' | 'failed' | 'unknown-after-crash';
}

export type InvocationAuditRecord = AuthorizedInvocationAudit | StartedInvocationAudit | TerminalInvocationAudit;

/**
 * What a successful step from version 0 to 1 yields. The digest of the authorized record ties the
 * lease to the record it started from, not merely to the ticket.
 */
export interface HostInvocationStartLease extends Versioned, InvocationBinding {
  readonly kind: 'host-invocation-start-cas-lease';
  readonly leaseId: string;
  readonly authorizedRecordDigest: string;
  readonly expectedInvocationVersion: 0;
  readonly committedInvocationVersion: 1;
  readonly startedAt: number;
}

export type InvocationAuditEventName = 'complete' | 'fail' | 'crash-recovery';

/**
 * Expecting version 1 limits the event to an invocation that has started: one at 0 has nothing to
 * end, and one at 2 has already ended.
 */
export interface InvocationAuditEvent extends Versioned, Omit<InvocationBinding, 'toolUseId'> {
  readonly invocationStartLeaseId: string;
  readonly expectedInvocationVersion: 1;
  readonly event: InvocationAuditEventName;
}

/**
 * May work at once or by a promise, so a caller has to await it before relying on the saved
 * record. As it returns nothing, a throw or a rejection is its only way to report that saving
 * failed.
 */
export type PersistInvocationAudit = (record: InvocationAuditRecord) => void | Promise<void>;

export interface InvocationStartExpectation {
  readonly sessionId: string;
  readonly control: RationaleRequiredControl;
  readonly authorized: AuthorizedInvocationAudit;
  readonly expectedInvocationVersion: 0;
  readonly persistAudit: PersistInvocationAudit;
  readonly now: number;
}

/** Commits a start at most once for each invocation, also across a crash. */
export interface HostInvocationStartCas {
  /**
   * Null means that no start was granted, and then the call must not run. A lease is handed out
   * only together with the started audit.
   */
  commitStart(
    request: Omit<InvocationStartExpectation, 'now'> & { readonly now?: number },
  ): Promise<{ lease: HostInvocationStartLease; startedInvocationAudit: StartedInvocationAudit } | null>;
  /**
   * Asks for the lease, so an end is recorded against a particular start; false tells that the end
   * was not committed.
   */
  commitTerminal(request: {
    readonly lease: HostInvocationStartLease;
    readonly terminal: TerminalInvocationAudit;
    readonly persistAudit: PersistInvocationAudit;
  }): Promise<boolean>;
}

// The model's round, and the second look at the call.

interface RationaleAnswer extends Versioned {
  readonly anchorId: string;
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly round: 1;
}

/**
 * The choice decides which members exist: 'resubmit' must bring both a reason and a quote, while
 * the other two bring neither. Code has to test choice before it reads the texts.
 */
export type RationaleResponse = RationaleAnswer &
  (
    | { readonly choice: 'accept' | 'ask_user' }
    | { readonly choice: 'resubmit'; readonly rationale: string; readonly userQuote: string }
  );

export interface RationaleRoundCall {
  readonly id: string;
  readonly name: string;
  /**
   * Unknown because the model wrote it: its form has to be checked before it can count as a
   * RationaleResponse.
   */
  readonly input: unknown;
}

export interface RationaleOnlyBatchDecision extends Versioned {
  readonly batchKind: 'rationale-only-followup';
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly accepted: boolean;
  readonly response: RationaleResponse | null;
  readonly rejectedCallIds: readonly string[];
  readonly cancelledRationaleOnlySiblingCallIds: readonly string[];
  readonly generationOutcome: 'accepted-rationale' | BatchFailure;
  readonly reason: 'accepted-rationale' | BatchFailure;
  readonly ticketCreationAllowed: boolean;
  /**
   * False for an accepted batch as well: the round yields a response to be reviewed, not a
   * permission to run anything.
   */
  readonly sideEffectsAllowed: false;
}

export interface ReviewerScopeReevaluation extends Versioned {
  readonly ticketId: string;
  readonly anchorId: string;
  readonly actionDigest: string;
  readonly round: 1;
  readonly ticketNamespace: string;
  /**
   * Together with baseCacheWrite this keeps the look apart from ordinary reviews: it neither takes
   * a verdict from their cache nor leaves one there that was reached with the model's reason at
   * hand.
   */
  readonly cachePolicy: 'bypass-base-cache';
  readonly baseCacheWrite: 'forbidden';
  readonly outcome: ReevaluationOutcome;
  readonly scopeAlignment: ScopeAlignment;
  readonly scopeReasons: readonly string[];
  /**
   * The reviewer's new verdict, or the first one again if the look failed. With a first verdict of
   * 'high' and a new one of 'medium', this is 'medium' and effectiveVerdict stays 'high'.
   */
  readonly reevaluatedVerdict: RiskVerdict;
  readonly effectiveVerdict: RiskVerdict;
  readonly modalFallbackRequired: boolean;
}

/** All that the approval card and the audit show of a ticket. */
export interface RationaleUiAuditProjection extends Versioned {
  readonly projection: 'rationale-ui-audit';
  readonly ticketId: string;
  readonly anchorId: string;
  readonly actionDigest: string;
  readonly round: 1;
  readonly reasonCode: 'foreground-reviewer-threshold';
  readonly toolName: string;
  readonly canonicalTargets: readonly string[];
  readonly requestedEffects: readonly string[];
  readonly affectedResources: readonly string[];
  readonly requiredAuthority: string;
  readonly reviewerOutcome: 'fresh' | 'cache';
  readonly generationOutcome: GenerationOutcome;
  readonly reevaluationOutcome: ReevaluationOutcome | null;
  readonly initialVerdict: RiskVerdict;
  readonly reevaluatedVerdict: RiskVerdict;
  readonly effectiveVerdict: RiskVerdict;
  readonly scopeAlignment: ScopeAlignment;
  readonly scopeReasons: readonly string[];
  /**
   * There is no pending value, because a projection is refused until the round has ended one way
   * or the other.
   */
  readonly rationaleStatus: 'ready' | 'failed';
  readonly terminalReason: TicketTerminalReason | null;
  /**
   * The reason that the model gave, and null where the round brought no response.
   */
  readonly suggestion: string | null;
  readonly modalFallbackRequired: boolean;
  readonly autoApproved: boolean;
}

// The way back into the executor.

export interface SealedRationaleResumeRequest extends Versioned {
  readonly kind: 'sealed-rationale-resume';
  readonly ticketId: string;
  readonly actionDigest: string;
  readonly invocationDigest: string;
  readonly authorizationReceiptId: string;
  readonly control: RationaleRequiredControl;
  /**
   * Null after a failed round, as is the reevaluation. The types allow such a request with status
   * 'failed', so code that resumes a call can't count on a justification.
   */
  readonly response: RationaleResponse | null;
  readonly rationaleStatus: 'ready' | 'failed';
  readonly generationOutcome: GenerationOutcome;
  readonly reevaluation: ReviewerScopeReevaluation | null;
  readonly ticket: RationaleTicketStateRecord;
  /**
   * The identity and the eligibility at the time of resuming, beside those sealed in the control,
   * so that a change during the review can be noticed before the call runs.
   */
  readonly currentActionIdentity: ActionIdentity;
  readonly currentEligibilityContext: HostRationaleEligibilityContext;
  readonly securitySuffixVersion: string;
  readonly securitySuffix: unknown;
  readonly executionEntryPoint: 'tool-executor-security-suffix';
  readonly directToolExecute: 'forbidden';
}

/** The only authority under which a justified call runs. */
export interface RationaleExecutionAuthorityEntry extends Versioned, InvocationBinding {
  readonly kind: 'rationale-execution-authority-entry';
  /**
   * Stands beside the full lease and the started audit: a resume request alone is not enough, the
   * start has to be committed first.
   */
  readonly invocationStartLeaseId: string;
  readonly securitySuffixVersion: string;
  readonly resumeRequest: SealedRationaleResumeRequest;
  readonly startLease: HostInvocationStartLease;
  readonly startedInvocationAudit: StartedInvocationAudit;
  readonly executionAuthority: 'single-host-cas-start-lease';
  readonly directToolExecute: 'forbidden';
}
