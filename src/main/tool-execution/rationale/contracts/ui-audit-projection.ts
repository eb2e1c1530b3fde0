/*
 * Builds the record that stands for a justified call on the approval card and in the audit, and
 * checks such records later. The creator first proves that control, ticket and reevaluation belong
 * together, then copies the action's description and the verdicts, never the original or final
 * input. The validator has just the finished record, so it tests each field by shape and then the
 * ties between fields that the creator establishes. Both rest on the rule that a rationale is
 * either ready, with a suggestion, or failed, with the user's card as the way on.
 */
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { moreSevereRiskVerdict, type RiskVerdict } from '../../../../shared/risk-verdict.ts';
import { frozenCopy } from './canonical-record.ts';
import {
  boundedStringList,
  hasShape,
  isBoolean,
  isCurrentVersion,
  isDigest,
  isOneOf,
  isRationaleId,
  isText,
  type Shape,
} from './fields.ts';
import { parseRationaleResponse } from './rationale-round.ts';
import {
  FRESH_SCOPE_ALIGNMENTS,
  GENERATION_FAILURES,
  RATIONALE_CONTRACT_VERSION,
  type RationaleRequiredControl,
  type RationaleResponse,
  type RationaleTicketStateRecord,
  type RationaleUiAuditProjection,
  REEVALUATION_FAILURES,
  type ReviewerScopeReevaluation,
  TERMINAL_REASONS,
  type TicketTerminalReason,
} from './records.ts';
import { isValidRationaleRequiredControl } from './required-control.ts';
import {
  isReviewerAutoApproveEligible,
  MAX_REASON_LENGTH,
  MAX_REASONS,
  validateReviewerScopeReevaluation,
} from './reevaluation.ts';
import { normalizeRiskVerdict } from './risk-verdict.ts';
import { assertRationaleTicketStateRecord, isConsistentRationaleOutcome } from './ticket.ts';

// What the approval card and the audit show of a justified call: everything that somebody must know to judge it, and
// nothing of its input.

interface ProjectionInput {
  readonly control: RationaleRequiredControl;
  readonly ticket: RationaleTicketStateRecord;
  readonly response: RationaleResponse | null;
  /**
   * Null when generation failed and there was nothing to look at again; a second look that failed
   * still has its record here.
   */
  readonly reevaluation: ReviewerScopeReevaluation | null;
  /**
   * Has to be said by the caller: a ticket that is 'allowed_once' and 'ready' looks the same
   * whether the reviewer or the user allowed it.
   */
  readonly autoApproved?: boolean;
  readonly now?: number;
}

export function createRationaleUiAuditProjection(input: ProjectionInput): RationaleUiAuditProjection {
  const { control, ticket, response, reevaluation, autoApproved = false, now = Date.now() } = input;
  // The same now serves both checks, so the control and the reevaluation are judged against one
  // moment.
  const isBound =
    isValidRationaleRequiredControl(control, { now }) &&
    (reevaluation === null || validateReviewerScopeReevaluation(reevaluation, control, now));
  if (!isBound) throw new Error('invalid rationale UI/audit binding');
  assertRationaleTicketStateRecord(ticket);
  const { rationaleStatus, generationOutcome, terminalReason } = ticket;
  const isAuthorized = ticket.state === 'allowed_once' && rationaleStatus === 'ready';
  // The claim needs three things: the ticket has ended in allowance, its rationale was ready, and
  // the reevaluation is eligible. A user's allowance after a failed rationale cannot be shown as
  // automatic.
  if (autoApproved && !(isAuthorized && reevaluation && isReviewerAutoApproveEligible(reevaluation))) {
    throw new Error('auto-approved projection requires a fresh low/medium reviewer allow-once terminal');
  }
  // The outcome is compared as well as the IDs. Without that, a valid reevaluation of the same
  // control could be shown beside a ticket that recorded a different result.
  const isOfTicket =
    ticket.ticketId === control.ticketId &&
    ticket.actionDigest === control.action.actionDigest &&
    ticket.reevaluationOutcome === (reevaluation?.outcome ?? null);
  if (!isOfTicket) throw new Error('ticket/action projection mismatch');
  if (generationOutcome === null || (rationaleStatus !== 'ready' && rationaleStatus !== 'failed')) {
    throw new Error('UI/audit projection requires ready or failed rationale status');
  }
  // A response whose second look failed must be dropped by the caller before it gets here, or the
  // record is refused.
  if (rationaleStatus === 'failed' && response !== null) {
    throw new Error('failed rationale requires null response and modal fallback');
  }

  const { action, anchor, initialVerdict } = control;
  // Without a second look the first verdict fills both later places and the scope is 'unknown'.
  // For 'generation-timeout' the single reason reads 'rationale-generation-generation-timeout'.
  const { scopeAlignment, scopeReasons, reevaluatedVerdict, effectiveVerdict } = reevaluation ?? {
    scopeAlignment: 'unknown' as const,
    scopeReasons: [`rationale-generation-${generationOutcome}`],
    reevaluatedVerdict: initialVerdict,
    effectiveVerdict: initialVerdict,
  };
  return frozenCopy<RationaleUiAuditProjection>({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    projection: 'rationale-ui-audit',
    ticketId: control.ticketId,
    anchorId: anchor.anchorId,
    actionDigest: action.actionDigest,
    round: 1,
    reasonCode: control.reasonCode,
    toolName: action.toolName,
    canonicalTargets: action.canonicalTargets,
    requestedEffects: action.requestedEffects,
    affectedResources: action.affectedResources,
    requiredAuthority: action.requiredAuthority,
    reviewerOutcome: control.reviewerOutcome,
    generationOutcome,
    reevaluationOutcome: reevaluation?.outcome ?? null,
    initialVerdict,
    reevaluatedVerdict,
    effectiveVerdict,
    scopeAlignment,
    scopeReasons,
    rationaleStatus,
    terminalReason,
    suggestion: rationaleStatus === 'ready' ? suggestionOf(response, control, now) : null,
    modalFallbackRequired: rationaleStatus === 'failed',
    autoApproved,
  });
}

/**
 * The text comes from the response as parsed again against the control, not from the object handed
 * in. Choices other than 'resubmit' are refused, because a ready rationale is one that argues for
 * the call.
 */
function suggestionOf(response: RationaleResponse | null, control: RationaleRequiredControl, now: number): string {
  const parsed = parseRationaleResponse(response, control, now);
  if (!parsed) throw new Error('ready projection requires sealed rationale response');
  if (parsed.choice !== 'resubmit') throw new Error('ready projection requires a resubmitted rationale');
  return parsed.rationale;
}

const isNullOr = (check: (value: unknown) => boolean) => (value: unknown) => value === null || check(value);
/**
 * Turns a check that throws into a yes or no, as the shape needs. What the check returns is
 * ignored; not throwing is what counts.
 */
const passes = (check: () => unknown): boolean => {
  try {
    check();
    return true;
  } catch {
    return false;
  }
};
const isList = (maxCount: number, maxLength: number) => (value: unknown) =>
  passes(() => boundedStringList(value, 'list', maxCount, maxLength));
const isVerdict = (value: unknown) => passes(() => normalizeRiskVerdict(value, 'verdict'));
/**
 * Every reason of every terminal state in one list. The projection does not carry the ticket's
 * state, so reason and state cannot be matched here.
 */
const TERMINAL: readonly TicketTerminalReason[] = Object.values(TERMINAL_REASONS).flat();

/**
 * The limits for scopeReasons are those of the reevaluation, imported so that the two cannot drift
 * apart.
 */
const PROJECTION: Shape<RationaleUiAuditProjection> = {
  contractVersion: isCurrentVersion,
  projection: isOneOf('rationale-ui-audit'),
  ticketId: isRationaleId,
  anchorId: isRationaleId,
  actionDigest: isDigest,
  round: isOneOf(1),
  reasonCode: isOneOf('foreground-reviewer-threshold'),
  toolName: isText(256),
  canonicalTargets: isList(32, 1024),
  requestedEffects: isList(8, 160),
  affectedResources: isList(8, 160),
  requiredAuthority: isText(160),
  reviewerOutcome: isOneOf('fresh', 'cache'),
  generationOutcome: isOneOf('accepted-rationale', ...GENERATION_FAILURES),
  reevaluationOutcome: isOneOf(null, 'fresh', ...REEVALUATION_FAILURES),
  initialVerdict: isVerdict,
  reevaluatedVerdict: isVerdict,
  effectiveVerdict: isVerdict,
  scopeAlignment: isOneOf('unknown', ...FRESH_SCOPE_ALIGNMENTS),
  scopeReasons: isList(MAX_REASONS, MAX_REASON_LENGTH),
  rationaleStatus: isOneOf('ready', 'failed'),
  terminalReason: isOneOf(null, ...TERMINAL),
  suggestion: isNullOr(isText(500)),
  modalFallbackRequired: isBoolean,
  autoApproved: isBoolean,
};

/**
 * Field shapes come first, because the comparisons after them read the verdicts as well-formed
 * values.
 */
export function isValidRationaleUiAuditProjection(value: unknown): value is RationaleUiAuditProjection {
  if (!hasShape(value, PROJECTION)) return false;
  const { initialVerdict, reevaluatedVerdict, effectiveVerdict, rationaleStatus, generationOutcome } = value;
  // Status 'failed' has to go with the modal fallback, a null suggestion and an 'unknown' scope,
  // and 'ready' with the opposite of all three. The effective verdict is computed again from the
  // other two, so a record cannot show a milder one than they give.
  const isConsistent =
    isConsistentRationaleOutcome(rationaleStatus, generationOutcome, value.reevaluationOutcome) &&
    value.modalFallbackRequired === (rationaleStatus === 'failed') &&
    (value.suggestion === null) === (rationaleStatus === 'failed') &&
    (value.scopeAlignment === 'unknown') === (rationaleStatus === 'failed') &&
    isSame(effectiveVerdict, moreSevereRiskVerdict(initialVerdict, reevaluatedVerdict));
  if (!isConsistent) return false;
  // A failed rationale has changed nothing: the reevaluated verdict must still equal the first
  // one, and the call cannot have been approved automatically.
  if (rationaleStatus === 'failed') return !value.autoApproved && isSame(reevaluatedVerdict, initialVerdict);
  // An automatic approval must have ended in 'allowed-once', and a reevaluated level of 'high'
  // rules it out.
  return !value.autoApproved || (value.terminalReason === 'allowed-once' && reevaluatedVerdict.level !== 'high');
}

/**
 * Compares by content, since the verdicts of a record are separate objects even when they are
 * equal.
 */
const isSame = (a: RiskVerdict, b: RiskVerdict): boolean => canonicalJsonEqual(a, b);
