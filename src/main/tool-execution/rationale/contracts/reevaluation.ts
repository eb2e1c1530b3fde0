/*
 * Turns a reviewer's answer, or its failure, into a frozen record bound to one control, and checks
 * such records later. Creation and validation go through the same builder: a validator rebuilds
 * the record from the control and the few members that the reviewer supplies, then compares the
 * two as a whole. The control has to be checked before the builder runs, because its ids and first
 * verdict are copied from there.
 */
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { moreSevereRiskVerdict, type RiskVerdict } from '../../../../shared/risk-verdict.ts';
import { canonicalCopy, frozenCopy, isCanonicalJson } from './canonical-record.ts';
import { assertText, isOneOf } from './fields.ts';
import {
  FRESH_SCOPE_ALIGNMENTS,
  type FreshScopeAlignment,
  RATIONALE_CONTRACT_VERSION,
  type RationaleRequiredControl,
  type ReevaluationOutcome,
  type ReviewerScopeReevaluation,
} from './records.ts';
import { assertCurrentControl, type ControlMode, isValidRationaleRequiredControl } from './required-control.ts';
import { normalizeRiskVerdict } from './risk-verdict.ts';
import { isReevaluationFailure } from './ticket.ts';

// The reviewer's second look, with the model's reason and the user's words. When it fails, the first verdict stands and the
// user is asked.

export const MAX_REASONS = 8;
export const MAX_REASON_LENGTH = 160;

/**
 * The three optional members go together: all are required when the outcome is 'fresh', and none
 * may be present otherwise. The type doesn't express this; reevaluationOf enforces it.
 */
export interface ScopeReview {
  readonly outcome: ReevaluationOutcome;
  readonly scopeAlignment?: FreshScopeAlignment;
  readonly scopeReasons?: readonly string[];
  readonly reevaluatedVerdict?: RiskVerdict;
}

export function createReviewerScopeReevaluation(
  input: ScopeReview & { readonly control: RationaleRequiredControl; readonly now?: number },
): ReviewerScopeReevaluation {
  const { control, now = Date.now() } = input;
  assertCurrentControl(control, now);
  return reevaluationOf(control, input);
}

const isFreshAlignment = isOneOf(...FRESH_SCOPE_ALIGNMENTS);

/**
 * Throws a TypeError on a review that breaks the rules. Members that follow from others, such as
 * effectiveVerdict and modalFallbackRequired, are worked out here and never taken from the review.
 */
function reevaluationOf(control: RationaleRequiredControl, review: ScopeReview): ReviewerScopeReevaluation {
  const { outcome, scopeAlignment, scopeReasons, reevaluatedVerdict } = review;
  const { ticketId, anchor, action, initialVerdict } = control;
  const finish = (found: Pick<ReviewerScopeReevaluation, 'scopeAlignment' | 'scopeReasons' | 'reevaluatedVerdict'>) =>
    frozenCopy<ReviewerScopeReevaluation>({
      contractVersion: RATIONALE_CONTRACT_VERSION,
      ticketId,
      anchorId: anchor.anchorId,
      actionDigest: action.actionDigest,
      round: 1,
      ticketNamespace: `rationale-ticket/${ticketId}`,
      cachePolicy: 'bypass-base-cache',
      baseCacheWrite: 'forbidden',
      outcome,
      ...found,
      effectiveVerdict: moreSevereRiskVerdict(initialVerdict, found.reevaluatedVerdict),
      modalFallbackRequired: outcome !== 'fresh',
    });

  if (outcome === 'fresh') {
    // Only the form is checked: 'outside' is as valid an answer as 'aligned', but a missing one is
    // not.
    if (!isFreshAlignment(scopeAlignment) || scopeReasons === undefined || reevaluatedVerdict === undefined) {
      throw new TypeError('fresh reevaluation requires reviewer-owned scope and verdict');
    }
    return finish({
      scopeAlignment,
      scopeReasons: boundedStrings(scopeReasons, 'scopeReasons'),
      reevaluatedVerdict: normalizeRiskVerdict(reevaluatedVerdict, 'reevaluatedVerdict'),
    });
  }
  if (!isReevaluationFailure(outcome)) {
    throw new TypeError('cache and approval-memory are forbidden for ticket reevaluation');
  }
  // Findings beside a failure are refused and not dropped silently, since they would come from a
  // look that wasn't completed.
  if (scopeAlignment !== undefined || scopeReasons !== undefined || reevaluatedVerdict !== undefined) {
    throw new TypeError('failed reevaluation must use sealed modal fallback');
  }
  // For 'timeout' this gives the reason 'reviewer-timeout' and the first verdict as the new one,
  // so the effective verdict equals the first as well.
  return finish({
    scopeAlignment: 'unknown',
    scopeReasons: [`reviewer-${outcome}`],
    reevaluatedVerdict: initialVerdict,
  });
}

/**
 * Checks the canonical copy and returns that same copy. One to eight entries pass; an empty list
 * fails with the same message as one of nine.
 */
function boundedStrings(value: unknown, label: string): readonly string[] {
  const list = canonicalCopy(value, label);
  if (!Array.isArray(list)) throw new TypeError(`${label} must be an array`);
  if (list.length === 0 || list.length > MAX_REASONS) throw new TypeError(`${label} exceeds list bounds`);
  list.forEach((text, index) => assertText(text, `${label}[${index}]`, MAX_REASON_LENGTH));
  return list as string[];
}

/**
 * Since the whole record is compared, a changed derived member makes it invalid even if the
 * reviewer's own members are in order. After a failure only the outcome is taken from the value,
 * because the builder derives the rest.
 */
function validateRationaleReevaluation(
  value: unknown,
  control: RationaleRequiredControl,
  now: number,
  mode: ControlMode,
): value is ReviewerScopeReevaluation {
  if (!isValidRationaleRequiredControl(control, { now, mode }) || !isCanonicalJson(value)) return false;
  // Null can't be destructured. With the empty object in its place the outcome is undefined, the
  // builder throws, and the value counts as invalid.
  const { outcome, scopeAlignment, scopeReasons, reevaluatedVerdict } = (value ?? {}) as ReviewerScopeReevaluation;
  const review = outcome === 'fresh' ? { outcome, scopeAlignment, scopeReasons, reevaluatedVerdict } : { outcome };
  try {
    return canonicalJsonEqual(value, reevaluationOf(control, review as ScopeReview));
  } catch {
    // A throw means that the members break one of the builder's rules, which is an answer for a
    // validator and not an error.
    return false;
  }
}

export const validateReviewerScopeReevaluation = (value: unknown, control: RationaleRequiredControl, now: number) =>
  validateRationaleReevaluation(value, control, now, 'strict');

/**
 * Differs from the strict validator only in the mode in which the control is checked; the record
 * itself is compared in the same way.
 */
export const validateReviewerExecutionReevaluation = (value: unknown, control: RationaleRequiredControl, now: number) =>
  validateRationaleReevaluation(value, control, now, 'execution');

/** The effective verdict doesn't count here: it can never fall below the first one, which was high. */
export const isReviewerAutoApproveEligible = ({ outcome, reevaluatedVerdict }: ReviewerScopeReevaluation): boolean =>
  outcome === 'fresh' && reevaluatedVerdict.level !== 'high';
