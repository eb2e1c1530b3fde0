/*
 * Decides whether a model may argue for a refused call, seals such a call in a frozen record, and
 * checks that record at later steps. Creation runs the reservation and eligibility checks and
 * hands the parts to controlOf, which derives the digest. Validation calls controlOf again and
 * compares the result with what was presented, so both paths share one definition of the record.
 * The eligibility check can in turn accept an earlier control in place of a live anchor. The only
 * shared state is a weak set of frozen records already found whole; time and context are checked
 * afresh on each call.
 */
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import { assertValidToolUseId, isValidToolUseId } from '../../../../shared/tool-use-id.ts';
import type { PermissionDecision } from '../../../permissions/contracts.ts';
import { isValidProvenance } from './action-identity.ts';
import { type InMemoryHostAnchorRoundCasStore, isValidHostAnchorRoundReservationReceipt } from './anchor-round.ts';
import {
  assertCanonicalJson,
  digestOf,
  frozenCopy,
  INPUT_LIMITS,
  isCanonicalJson,
  isFrozenCopy,
} from './canonical-record.ts';
import { assertHostRationaleEligibilityContext, isValidEligibilityContext } from './eligibility-context.ts';
import { assertText, isOneOf } from './fields.ts';
import {
  type ActionIdentity,
  type HostRationaleEligibilityContext,
  RATIONALE_CONTRACT_VERSION,
  type RationaleExecutorControlOutcome,
  type RationaleRequiredControl,
  type RequestAnchor,
} from './records.ts';
import { isValidRequestAnchor } from './request-anchor.ts';
import { normalizeRiskVerdict } from './risk-verdict.ts';

// A call that the reviewer found too risky is sealed as it is: what was asked, what would run, what else was proposed with
// it, and what the reviewer said. Every later step is held against this one record.

interface EligibilityFacts extends HostRationaleEligibilityContext, Pick<ActionIdentity, 'rationaleProvenance'> {
  /**
   * Must be 'llm-tool-arg' to be eligible; a call whose input came from a file, for example, is
   * not.
   */
  readonly invocationTrustOrigin: string;
  readonly permission: PermissionDecision;
  readonly anchor: RequestAnchor | null;
  /** Lets a call that was sealed in time pass again after its anchor has expired. */
  readonly humanApprovalControl?: RationaleRequiredControl;
  readonly now: number;
}

/**
 * Used both when sealing and when checking a sealed record. Any other outcome, such as 'error',
 * means that there is no verdict to argue with.
 */
const isReviewOutcome = isOneOf('fresh', 'cache');

/**
 * Only what the model proposed in a turn that the user typed, with nothing foreign in it, may be argued for; and only where
 * it was a reviewer who objected, not a rule.
 */
export function isRationaleEligible(facts: EligibilityFacts): boolean {
  const { permission, anchor, humanApprovalControl: control, invocationTrustOrigin, rationaleProvenance, now } = facts;
  const { reviewer } = permission;
  // A live anchor is enough. Otherwise an intact control may stand in for it, but only if it holds
  // this same anchor, so that one request's control cannot serve another request.
  const isAnchored =
    isValidRequestAnchor(anchor, now) ||
    (control !== undefined &&
      isValidRationaleRequiredControl(control, { now, mode: 'execution' }) &&
      canonicalJsonEqual(control.anchor, anchor));
  // All conditions must hold. The optional chaining turns a missing reviewer or verdict into a
  // plain refusal, and forceModal is looked up in both the context and the permission because
  // either may demand a person.
  return (
    permission.decision === 'ask' &&
    permission.reasonCode === 'reviewer-human-required' &&
    reviewer?.verdict?.level === 'high' &&
    isReviewOutcome(reviewer.outcome) &&
    !facts.forceModal &&
    !permission.forceModal &&
    !facts.approvalReasonPrefix &&
    isAnchored &&
    isValidProvenance(rationaleProvenance) &&
    rationaleProvenance.startedFromUserKeyboard &&
    rationaleProvenance.taint === 'none' &&
    invocationTrustOrigin === 'llm-tool-arg'
  );
}

/**
 * What the caller has to supply. Ticket id, nonce and invocation digest are left out because
 * controlOf derives them.
 */
type ControlParts = Pick<
  RationaleRequiredControl,
  'anchor' | 'action' | 'triggeringBatchDisposition' | 'anchorRoundReservation' | 'sealedAction' | 'eligibilityContext'
>;

/**
 * Seals a call or throws; there is no partial result. The permission itself is not stored, only
 * the reviewer's outcome and verdict taken from it.
 */
export function createRationaleRequiredControl(
  input: ControlParts & {
    readonly hostAnchorRoundCas: Pick<InMemoryHostAnchorRoundCasStore, 'isCurrentReservation'>;
    readonly permission: PermissionDecision;
    readonly now?: number;
  },
): RationaleRequiredControl {
  const { hostAnchorRoundCas, permission, now = Date.now(), ...parts } = input;
  const { anchor, action, triggeringBatchDisposition: batch, anchorRoundReservation, sealedAction } = parts;
  assertHostRationaleEligibilityContext(parts.eligibilityContext);
  assertValidToolUseId(sealedAction.toolUseId, 'sealed action tool use ID');
  assertText(sealedAction.toolName, 'sealedAction.toolName', 256);
  const { invocationTrustOrigin, rationaleProvenance } = action;
  // No humanApprovalControl is given, so a first sealing needs an anchor that is valid now.
  const facts = { ...parts.eligibilityContext, permission, anchor, invocationTrustOrigin, rationaleProvenance, now };
  // The receipt has to fit these parts and also still be held by the store: a well-formed receipt
  // stops being current once its session is closed. The id and name comparisons tie the sealed
  // call to the batch's trigger and to the reserved action.
  if (
    !isValidHostAnchorRoundReservationReceipt(anchorRoundReservation, anchor, action, batch, now) ||
    !hostAnchorRoundCas.isCurrentReservation(anchorRoundReservation) ||
    batch.triggeringToolUseId !== sealedAction.toolUseId ||
    sealedAction.toolName !== action.toolName ||
    !isRationaleEligible(facts)
  ) {
    throw new Error('rationale control does not match an eligible sealed action');
  }
  // Both inputs are checked before anything is digested. Only the final input is compared with the
  // action; the original one is bound later through the invocation digest.
  assertCanonicalJson(sealedAction.originalInput, 'sealedAction.originalInput', INPUT_LIMITS);
  assertCanonicalJson(sealedAction.finalInput, 'sealedAction.finalInput', INPUT_LIMITS);
  if (digestOf(sealedAction.finalInput) !== action.finalInputDigest) {
    throw new Error('sealed rationale action does not match ActionIdentity');
  }
  // The assertion and the cast rest on isRationaleEligible, which has just required a verdict and
  // one of these two outcomes. The verdict is stored normalized because hasMatchingParts demands
  // it: a reason ' risky ' kept with its spaces would make the new control invalid.
  return controlOf({
    ...parts,
    reviewerOutcome: permission.reviewer!.outcome as 'fresh' | 'cache',
    initialVerdict: normalizeRiskVerdict(permission.reviewer!.verdict, 'initialVerdict'),
  });
}

/**
 * The one place where a control takes shape, for creating and for checking alike. A member added
 * here changes what every existing record is compared with.
 */
function controlOf(
  parts: ControlParts & Pick<RationaleRequiredControl, 'reviewerOutcome' | 'initialVerdict'>,
): RationaleRequiredControl {
  const { anchor, action, triggeringBatchDisposition, anchorRoundReservation } = parts;
  const { eligibilityContext, reviewerOutcome, initialVerdict } = parts;
  const { ticketId, nonce } = anchorRoundReservation;
  const { toolUseId, toolName, originalInput, finalInput } = parts.sealedAction;
  // Picks the four members by name, so an extra one in the presented call is missing from the
  // rebuilt record and the comparison fails.
  const sealedAction = { toolUseId, toolName, originalInput, finalInput };
  const sealed = { triggeringBatchDisposition, anchorRoundReservation, sealedAction, eligibilityContext };
  const reviewed = { reviewerOutcome, initialVerdict };
  const { actionDigest } = action;
  // The digest covers the action through its actionDigest and the other parts in full. Constants
  // such as kind and round are not in it, but hasMatchingParts still checks them because it
  // compares the whole record. Ticket id and nonce come from the receipt, so a control cannot
  // carry a ticket of its own.
  return frozenCopy<RationaleRequiredControl>({
    kind: 'rationale-required',
    contractVersion: RATIONALE_CONTRACT_VERSION,
    state: 'rationale_requested',
    ticketId,
    nonce,
    invocationDigest: digestOf({ ticketId, nonce, anchor, actionDigest, ...sealed, ...reviewed }),
    round: 1,
    anchor,
    action,
    ...sealed,
    ...reviewed,
    reasonCode: 'foreground-reviewer-threshold',
  });
}

/** `execution` accepts a control whose anchor has expired: what was allowed in time may still run. */
export type ControlMode = 'strict' | 'execution';

interface ControlCheck {
  readonly now?: number;
  /**
   * When left out, the context is not compared at all; a caller that knows the present context has
   * to pass it.
   */
  readonly currentEligibilityContext?: HostRationaleEligibilityContext;
  readonly mode?: ControlMode;
}

/**
 * With reservedAt 100 and expiresAt 200, strict mode passes from 100 to 199 and execution mode
 * from 100 onwards. isIntact has to come first, since the other conditions read members that it
 * has proved to be there.
 */
export function isValidRationaleRequiredControl(
  value: unknown,
  { now = Date.now(), currentEligibilityContext, mode = 'strict' }: ControlCheck = {},
): value is RationaleRequiredControl {
  return (
    isIntact(value) &&
    value.anchorRoundReservation.reservedAt <= now &&
    (mode === 'execution' || now < value.anchor.expiresAt) &&
    (currentEligibilityContext === undefined || canonicalJsonEqual(value.eligibilityContext, currentEligibilityContext))
  );
}

/**
 * Holds its records weakly, so remembering one does not keep it in memory.
 */
const knownIntact = new WeakSet<object>();

/** Whether the record is whole, whatever the time. With a large input that takes long, and every step asks. */
function isIntact(value: unknown): value is RationaleRequiredControl {
  if (!isRecord(value)) return false;
  if (knownIntact.has(value)) return true;
  const isWhole = isCanonicalJson(value) && hasMatchingParts(value as unknown as RationaleRequiredControl);
  // Only a frozen copy is remembered. A mutable one could change after it passed and would still
  // be taken for whole, so it is examined again each time.
  if (isWhole && isFrozenCopy(value)) knownIntact.add(value);
  return isWhole;
}

/**
 * Takes an unproved value under a cast. The receipt is checked at its own reservedAt, which keeps
 * the answer independent of the present time and therefore fit to be remembered.
 */
function hasMatchingParts(control: RationaleRequiredControl): boolean {
  const { anchor, action, triggeringBatchDisposition: batch, anchorRoundReservation: receipt, sealedAction } = control;
  // A missing part is undefined after the destructuring, and reading a member of it throws in
  // here. normalizeRiskVerdict also reports a bad verdict by throwing.
  try {
    return (
      isValidHostAnchorRoundReservationReceipt(receipt, anchor, action, batch, receipt.reservedAt) &&
      isValidToolUseId(sealedAction.toolUseId) &&
      batch.triggeringToolUseId === sealedAction.toolUseId &&
      sealedAction.toolName === action.toolName &&
      isRecord(sealedAction.originalInput) &&
      isRecord(sealedAction.finalInput) &&
      digestOf(sealedAction.finalInput) === action.finalInputDigest &&
      isValidEligibilityContext(control.eligibilityContext) &&
      isReviewOutcome(control.reviewerOutcome) &&
      canonicalJsonEqual(control.initialVerdict, normalizeRiskVerdict(control.initialVerdict, 'initialVerdict')) &&
      canonicalJsonEqual(control, controlOf(control))
    );
  } catch {
    return false; // a part is missing
  }
}

/** For every step that is only worth taking while the request still stands. */
export function assertCurrentControl(control: unknown, now: number, mode: ControlMode = 'strict'): void {
  if (!isValidRationaleRequiredControl(control, { now, mode })) throw new Error('invalid or expired rationale control');
}

/**
 * Wraps a control for the executor without letting the call run: executionAuthorized is false and
 * there is no ordinary tool result. It throws once the anchor has expired, because a rationale can
 * no longer be asked for by then.
 */
export function createRationaleExecutorControlOutcome(
  control: RationaleRequiredControl,
  now = Date.now(),
): RationaleExecutorControlOutcome {
  assertCurrentControl(control, now);
  const { triggeringBatchDisposition, anchorRoundReservation } = control;
  return frozenCopy<RationaleExecutorControlOutcome>({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    channel: 'executor-control',
    outcome: 'rationale-required',
    control,
    triggeringBatchDisposition,
    anchorRoundReservation,
    transcriptVisibility: 'hidden',
    ordinaryToolResult: null,
    executionAuthorized: false,
  });
}
