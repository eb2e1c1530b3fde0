/*
 * Gathers the proof that a sealed call was allowed into a resume request, and later joins that
 * request with the start of the invocation in an authority entry. Creating a request checks the
 * control, the present action and context, the reevaluation, the ticket, the receipt and the
 * response against one another. Validating one runs the same creation with the present values and
 * compares the results. The entry repeats that validation before it looks at the audits and the
 * lease, so nothing is taken over from an earlier check.
 */
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { isValidActionIdentity } from './action-identity.ts';
import { frozenCopy, isCanonicalJson } from './canonical-record.ts';
import {
  assertHostConsumedAllowOnceReceipt,
  assertInvocationAuditRecord,
  createStartedInvocationAudit,
  isAllowedTicketOf,
  isInvocationOf,
} from './invocation-audit.ts';
import { parseRationaleResponse } from './rationale-round.ts';
import {
  type ActionIdentity,
  type AuthorizedInvocationAudit,
  type HostConsumedAllowOnceReceipt,
  type HostInvocationStartLease,
  type HostRationaleEligibilityContext,
  RATIONALE_CONTRACT_VERSION,
  type RationaleExecutionAuthorityEntry,
  type SealedRationaleResumeRequest,
  type StartedInvocationAudit,
} from './records.ts';
import { isValidRationaleRequiredControl } from './required-control.ts';
import { validateReviewerExecutionReevaluation } from './reevaluation.ts';
import { assertRationaleTicketStateRecord } from './ticket.ts';

// An allowed call comes back to the executor with everything that allowed it. The request grants nothing by itself: the
// executor's own last checks, which it names, decide anew.

/** Changes whenever those checks do, so that no request outlives the rules that it was made under. */
const SECURITY_SUFFIX_VERSION = 'executor-security-suffix-1';
/**
 * Copied into every request and compared again on validation. Both levels are frozen because this
 * one object is shared by all requests.
 */
const SECURITY_SUFFIX = Object.freeze({
  order: Object.freeze(['current-state', 'allow-once-receipt', 'invocation-start', 'tool', 'invocation-end']),
});

interface ResumeParts extends Pick<
  SealedRationaleResumeRequest,
  | 'control'
  | 'response'
  | 'rationaleStatus'
  | 'reevaluation'
  | 'ticket'
  | 'currentActionIdentity'
  | 'currentEligibilityContext'
> {
  /**
   * Needed for the checks but not kept: the request stores only its receiptId, so whoever
   * validates the request has to bring the receipt again.
   */
  readonly hostConsumedAllowOnceReceipt: HostConsumedAllowOnceReceipt;
  readonly now?: number;
}

/**
 * Throws at the first part that does not fit. The control comes first because the later checks
 * compare against it.
 */
export function createSealedRationaleResumeRequest(input: ResumeParts): SealedRationaleResumeRequest {
  const { control, rationaleStatus, reevaluation, ticket, now = Date.now() } = input;
  const { currentActionIdentity, currentEligibilityContext, hostConsumedAllowOnceReceipt: receipt } = input;
  if (rationaleStatus !== 'ready' && rationaleStatus !== 'failed')
    throw new TypeError('invalid runtime rationaleStatus');
  // Execution mode lets a call that was allowed in time return after its anchor has expired, while
  // a changed context still refuses it.
  if (!isValidRationaleRequiredControl(control, { now, currentEligibilityContext, mode: 'execution' })) {
    throw new Error('invalid, expired, or stale rationale control');
  }
  if (!isValidActionIdentity(currentActionIdentity) || !canonicalJsonEqual(currentActionIdentity, control.action)) {
    throw new Error('current ActionIdentity does not match sealed action');
  }
  // Null passes here, since there may have been no reevaluation. Whether that is true of this call
  // is settled by the ticket's outcome below.
  if (reevaluation !== null && !validateReviewerExecutionReevaluation(reevaluation, control, now)) {
    throw new Error('reviewer reevaluation binding mismatch');
  }
  // Has to come before the ticket's members are read, as they are relied on from here on.
  assertRationaleTicketStateRecord(ticket);
  assertHostConsumedAllowOnceReceipt(receipt, control, ticket, now);
  const { generationOutcome } = ticket;
  // The ticket must allow this very control and tell the same story as the other parts. A
  // reevaluation with outcome 'fresh' needs a ticket that says 'fresh'; without one the ticket has
  // to say null.
  const isItsTicket =
    isAllowedTicketOf(control, ticket) &&
    ticket.rationaleStatus === rationaleStatus &&
    ticket.reevaluationOutcome === (reevaluation?.outcome ?? null);
  // A ticket without a generation outcome is refused too, which also lets the record below hold a
  // value that is not null.
  if (!isItsTicket || generationOutcome === null) throw new Error('allow-once ticket binding mismatch');
  const response = responseOf(input, now);
  // Stores the parsed response instead of the one passed in. The constants at the end are set here
  // and not taken from the caller, so a presented request that says otherwise differs from its
  // rebuilt form.
  return frozenCopy<SealedRationaleResumeRequest>({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    kind: 'sealed-rationale-resume',
    ticketId: control.ticketId,
    actionDigest: control.action.actionDigest,
    invocationDigest: control.invocationDigest,
    authorizationReceiptId: receipt.receiptId,
    control,
    response,
    rationaleStatus,
    generationOutcome,
    reevaluation,
    ticket,
    currentActionIdentity,
    currentEligibilityContext,
    securitySuffixVersion: SECURITY_SUFFIX_VERSION,
    securitySuffix: SECURITY_SUFFIX,
    executionEntryPoint: 'tool-executor-security-suffix',
    directToolExecute: 'forbidden',
  });
}

/** That outcomes and reevaluation fit the status, the ticket has already proved. */
function responseOf({ control, response, rationaleStatus }: ResumeParts, now: number) {
  // A failed rationale has nothing to quote, so a response beside it is a contradiction and throws
  // instead of being dropped.
  if (rationaleStatus === 'failed') {
    if (response !== null) throw new Error('failed rationale requires null response');
    return null;
  }
  // Uses execution mode for the same reason as the control check: the expiry of the request must
  // not undo an answer that was already accepted.
  const parsed = parseRationaleResponse(response, control, now, 'execution');
  if (!parsed) throw new Error('invalid rationale response');
  return parsed;
}

/** A request is valid when these very parts would make it again. */
export function isValidSealedRationaleResumeRequest(
  request: unknown,
  currentActionIdentity: ActionIdentity,
  currentEligibilityContext: HostRationaleEligibilityContext,
  hostConsumedAllowOnceReceipt: HostConsumedAllowOnceReceipt,
  now = Date.now(),
): request is SealedRationaleResumeRequest {
  if (!isCanonicalJson(request)) return false;
  const current = { currentActionIdentity, currentEligibilityContext, hostConsumedAllowOnceReceipt, now };
  try {
    // The present values come last and so replace the request's own action identity and context.
    // An extra member is ignored by the creation and then missing from its result, so the
    // comparison fails; directToolExecute 'allowed' fails because the rebuilt request says
    // 'forbidden'.
    const parts = { ...(request as SealedRationaleResumeRequest), ...current };
    return canonicalJsonEqual(request, createSealedRationaleResumeRequest(parts));
  } catch {
    // Creation reports each mismatch by throwing, which here only means that the request is not
    // valid.
    return false;
  }
}

/**
 * Joins the permission with the started invocation. Every record must belong to the same control
 * and the same receipt, otherwise it throws and no entry exists.
 */
export function createRationaleExecutionAuthorityEntry(
  input: Pick<ResumeParts, 'currentActionIdentity' | 'currentEligibilityContext' | 'hostConsumedAllowOnceReceipt'> & {
    readonly resumeRequest: SealedRationaleResumeRequest;
    readonly authorizedInvocationAudit: AuthorizedInvocationAudit;
    readonly hostInvocationStartLease: HostInvocationStartLease;
    readonly startedInvocationAudit: StartedInvocationAudit;
    readonly now?: number;
  },
): RationaleExecutionAuthorityEntry {
  const { resumeRequest, currentActionIdentity, currentEligibilityContext, now = Date.now() } = input;
  const {
    authorizedInvocationAudit: authorized,
    hostInvocationStartLease: lease,
    startedInvocationAudit: started,
  } = input;
  const receipt = input.hostConsumedAllowOnceReceipt;
  // The request is validated anew with the receipt and context of this moment, even if it was
  // created just before.
  if (
    !isValidSealedRationaleResumeRequest(resumeRequest, currentActionIdentity, currentEligibilityContext, receipt, now)
  ) {
    throw new Error('invalid sealed rationale resume authority input');
  }
  assertInvocationAuditRecord(authorized);
  assertInvocationAuditRecord(started);
  const { ticketId, actionDigest, invocationDigest, control, authorizationReceiptId } = resumeRequest;
  // The receipt id is compared as well, so an authorization of the same call under another receipt
  // is not accepted.
  if (!isInvocationOf(control, authorized) || authorized.authorizationReceiptId !== authorizationReceiptId) {
    throw new Error('authorized invocation does not match resume request');
  }
  // The start is not taken on its word: it is made again from the authorization and the lease and
  // must come out equal. This is also what ties the lease to the authorized invocation before its
  // id goes into the entry.
  if (!canonicalJsonEqual(started, createStartedInvocationAudit({ authorized, startLease: lease, now }))) {
    throw new Error('started invocation audit does not match committed start');
  }
  // The ids are taken from the validated request and its control, so the entry cannot name another
  // call than the one it contains.
  return frozenCopy<RationaleExecutionAuthorityEntry>({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    kind: 'rationale-execution-authority-entry',
    ticketId,
    actionDigest,
    invocationDigest,
    toolUseId: control.sealedAction.toolUseId,
    authorizationReceiptId,
    invocationStartLeaseId: lease.leaseId,
    securitySuffixVersion: SECURITY_SUFFIX_VERSION,
    resumeRequest,
    startLease: lease,
    startedInvocationAudit: started,
    executionAuthority: 'single-host-cas-start-lease',
    directToolExecute: 'forbidden',
  });
}
