/*
 * Governs the single round in which a model may answer for a call that was held back. The control
 * is projected for the model and a contract with one tool is offered; the calls that come back are
 * turned into a decision, which can later be validated against the same control. The schema and
 * the parser both take the fixed members from `bindingOf`, so what is offered and what is accepted
 * stay in step. Likewise `decisionOf` builds every decision and is used again to validate one.
 */
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { displaySafeLabel } from '../../../../shared/display-safe-text.ts';
import { hasExactKeys, isRecord } from '../../../../shared/is-record.ts';
import type { ToolSchemaEntry } from '../../../models/provider.ts';
import { canonicalCopy, frozenCopy, isCanonicalJson } from './canonical-record.ts';
import { assertText, hasShape, isBoolean, isCurrentVersion, isOneOf, isText, type Shape } from './fields.ts';
import {
  BATCH_FAILURES,
  type BatchFailure,
  RATIONALE_CONTRACT_VERSION,
  type RationaleOnlyBatchDecision,
  type RationaleRequiredControl,
  type RationaleResponse,
  type RationaleRoundCall,
} from './records.ts';
import { assertCurrentControl, type ControlMode, isValidRationaleRequiredControl } from './required-control.ts';

// The one round in which the model may justify a call. It sees what the host says of the call and has a single tool, with
// which it answers; whatever else it does there is a refusal of the offer and runs nothing.

const RATIONALE_TOOL = 'justify_tool_call';
/**
 * Applies to the reason and to the user's quote alike, in the schema and in the parser.
 */
const MAX_RATIONALE = 500;

/**
 * Always goes by the present time, as it takes no `now`. Labels meant for display are passed
 * through `displaySafeLabel`, and a verdict reason of which nothing is left gets a fixed sentence,
 * while an empty target, effect or resource throws.
 */
export function projectRationaleControlForModel(control: RationaleRequiredControl) {
  assertCurrentControl(control, Date.now());
  const { action, anchor, initialVerdict } = control;
  return frozenCopy({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    anchorId: anchor.anchorId,
    ticketId: control.ticketId,
    actionDigest: action.actionDigest,
    canonicalTargets: shown(action.canonicalTargets, 'canonicalTargets', 1024),
    round: 1,
    sanitizedIntent: anchor.sanitizedIntent,
    toolName: action.toolName,
    source: action.source,
    category: action.category,
    requestedEffects: shown(action.requestedEffects, 'requestedEffects', 160),
    affectedResources: shown(action.affectedResources, 'affectedResources', 160),
    requiredAuthority: displaySafeLabel(action.requiredAuthority, 160),
    reviewerOutcome: control.reviewerOutcome,
    initialVerdict: {
      level: initialVerdict.level,
      reason: displaySafeLabel(initialVerdict.reason, 500) || 'Reviewer requested confirmation.',
    },
  });
}

function shown(texts: readonly string[], member: string, maxLength: number): string[] {
  const safe = texts.map((text) => displaySafeLabel(text, maxLength));
  // An entry that comes out empty is not dropped, as the model would then see fewer targets or
  // effects than the control holds.
  if (safe.includes('')) throw new Error(`${member} contains an empty provider projection`);
  return safe;
}

/**
 * Only describes the round and runs nothing. The round is fixed at 1, whereas the budget is copied
 * from the anchor.
 */
export function createRationaleOnlyRoundContract(control: RationaleRequiredControl, now = Date.now()) {
  assertCurrentControl(control, now);
  return frozenCopy({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    ticketId: control.ticketId,
    actionDigest: control.action.actionDigest,
    round: 1,
    anchorRoundBudget: control.anchor.rationaleRoundBudget,
    schemas: [rationaleToolSchema(control)],
    requiredToolName: RATIONALE_TOOL,
    ordinaryToolSchemas: 'forbidden',
    rationaleOnlyBatchSiblingPolicy: 'cancel-unexecuted',
    triggeringBatchDisposition: 'completed-before-rationale-only-round',
    transcriptPolicy: 'ephemeral-rationale-only',
    executionAuthority: 'none',
  });
}

/**
 * The order of these members is also the order of the schema's `required` list.
 */
const bindingOf = ({ anchor, ticketId, action }: RationaleRequiredControl) =>
  ({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    anchorId: anchor.anchorId,
    ticketId,
    actionDigest: action.actionDigest,
    round: 1,
  }) as const;

function rationaleToolSchema(control: RationaleRequiredControl): ToolSchemaEntry {
  // Each member of the binding gets exactly one permitted value: `round` becomes an integer with
  // minimum 1 and maximum 1, `ticketId` an enumeration with a single text.
  const binding = bindingOf(control);
  // Some vendors accept an enumeration of texts only.
  const fixed = Object.entries(binding).map(([member, value]) => [
    member,
    typeof value === 'number' ? { type: 'integer', minimum: value, maximum: value } : { type: 'string', enum: [value] },
  ]);
  const text = (description: string) => ({ type: 'string', minLength: 1, maxLength: MAX_RATIONALE, description });
  // The two texts are not in `required`, because 'accept' and 'ask_user' go without them. That
  // 'resubmit' needs both is enforced by the parser, not by this schema.
  return {
    name: RATIONALE_TOOL,
    description:
      'Answers the review that held back your tool call. Nothing runs in this round. Call this tool exactly once.',
    input_schema: {
      type: 'object',
      properties: {
        ...Object.fromEntries(fixed),
        choice: {
          type: 'string',
          enum: ['accept', 'resubmit', 'ask_user'],
          description:
            '"accept": the call is not made. "resubmit": the user asked for it, and you give your reason and their words. "ask_user": the user decides.',
        },
        rationale: text('Only with "resubmit": why this very call is needed for what the user asked.'),
        userQuote: text(
          'Only with "resubmit": the words of the user that ask for it, copied exactly from one message.',
        ),
      },
      required: [...Object.keys(binding), 'choice'],
      additionalProperties: false,
    },
  };
}

const isExplanation = isText(MAX_RATIONALE);

/**
 * Gives null for every refusal, be it a control that is not valid in the given mode or an answer
 * that is malformed, so a caller cannot tell the two apart from the result.
 */
export function parseRationaleResponse(
  value: unknown,
  control: RationaleRequiredControl,
  now: number,
  mode: ControlMode = 'strict',
): RationaleResponse | null {
  // The value must be canonical JSON before its members are read, so that no getter can run or
  // give different values on two reads.
  if (!isValidRationaleRequiredControl(control, { now, mode }) || !isCanonicalJson(value) || !isRecord(value))
    return null;
  const { choice, rationale, userQuote } = value;
  let response: RationaleResponse;
  // The response is built from the control's own binding and not from what the model sent.
  if (choice === 'accept' || choice === 'ask_user') response = { ...bindingOf(control), choice };
  else if (choice === 'resubmit' && isExplanation(rationale) && isExplanation(userQuote)) {
    response = { ...bindingOf(control), choice, rationale, userQuote };
  } else return null;
  // This one comparison finds a wrong ticket, another round, and any surplus member. An 'accept'
  // that brings a `rationale`, for example, is rebuilt without it, the two differ, and the result
  // is null. The response has no nested objects, so a shallow freeze covers it.
  return canonicalJsonEqual(value, response) ? Object.freeze(response) : null;
}

/**
 * Bad answers of the model come back as failed decisions. It throws only where the control is not
 * current or the call list itself is unusable.
 */
export function evaluateRationaleOnlyBatch(
  control: RationaleRequiredControl,
  roundCalls: readonly RationaleRoundCall[],
  now = Date.now(),
): RationaleOnlyBatchDecision {
  assertCurrentControl(control, now);
  // From here on the copy is read, so the caller's list can change without affecting the decision.
  // Copying throws when two calls share one input object.
  const calls = canonicalCopy(roundCalls, 'RationaleRoundCall[]');
  calls.forEach(assertRoundCall);
  const ids = calls.map(({ id }) => id);
  // Ids must be unique because the split below goes by id: two calls named like the rejected one
  // would both vanish from the cancelled list.
  if (new Set(ids).size < ids.length) throw new TypeError('duplicate rationale call id');

  // For the calls a, b, c of which only b names another tool, `stray` is b, `only` stays
  // undefined, b is rejected and a and c are cancelled. With two answers a and b there is no
  // stray, so a is rejected and b cancelled. With no calls at all `rejected` is undefined.
  const stray = calls.find(({ name }) => name !== RATIONALE_TOOL);
  const only = calls.length === 1 && !stray ? calls[0] : undefined;
  const response = only ? parseRationaleResponse(only.input, control, now) : null;
  if (response) return decisionOf(control, 'accepted-rationale', response);
  const rejected = (stray ?? calls[0])?.id;
  // Only the first stray call is rejected; further ones end up here, next to the answers.
  const cancelled = ids.filter((id) => id !== rejected);
  // A sole answer that gets this far did not parse. Otherwise a stray call outweighs the number of
  // calls, so two calls with one stray are not reported as multiple answers.
  const failure: BatchFailure = only
    ? 'malformed-rationale'
    : stray
      ? 'ordinary-tool-call-rejected'
      : rejected === undefined
        ? 'missing-rationale-call'
        : 'multiple-calls-rejected';
  return decisionOf(control, failure, null, rejected === undefined ? [] : [rejected], cancelled);
}

/**
 * Leaves `input` alone: a bad input is a malformed answer with an outcome of its own, whereas a
 * bad id or name makes the list unusable.
 */
function assertRoundCall(call: unknown): void {
  if (!isRecord(call)) throw new TypeError('RationaleRoundCall must be an object');
  if (!hasExactKeys(call, ['id', 'name', 'input'])) throw new TypeError('RationaleRoundCall has other members');
  assertText(call.id, 'call.id', 256);
  assertText(call.name, 'call.name', 256);
}

/**
 * The flags follow from the outcome: a ticket may be created only after an accepted answer, and
 * side effects are ruled out in every case. Because nothing else decides them, validation can
 * rebuild a decision and compare.
 */
function decisionOf(
  control: RationaleRequiredControl,
  outcome: RationaleOnlyBatchDecision['generationOutcome'],
  response: RationaleResponse | null,
  rejectedCallIds: readonly string[] = [],
  cancelledRationaleOnlySiblingCallIds: readonly string[] = [],
): RationaleOnlyBatchDecision {
  const accepted = outcome === 'accepted-rationale';
  return frozenCopy<RationaleOnlyBatchDecision>({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    batchKind: 'rationale-only-followup',
    ticketId: control.ticketId,
    actionDigest: control.action.actionDigest,
    accepted,
    response,
    rejectedCallIds,
    cancelledRationaleOnlySiblingCallIds,
    generationOutcome: outcome,
    reason: outcome,
    ticketCreationAllowed: accepted,
    sideEffectsAllowed: false,
  });
}

/**
 * An empty list passes; how many ids there must be depends on the outcome and is settled later.
 */
const isIdList = (value: unknown): boolean => Array.isArray(value) && value.every(isText(256));
const DECISION: Shape<RationaleOnlyBatchDecision> = {
  contractVersion: isCurrentVersion,
  batchKind: isOneOf('rationale-only-followup'),
  ticketId: isText(256),
  actionDigest: isText(256),
  accepted: isBoolean,
  // Left open here, since an answer can be judged only together with its control. The final
  // comparison demands the parsed answer, or null after a failure.
  response: () => true,
  rejectedCallIds: isIdList,
  cancelledRationaleOnlySiblingCallIds: isIdList,
  generationOutcome: isOneOf('accepted-rationale', ...BATCH_FAILURES),
  reason: () => true,
  ticketCreationAllowed: isBoolean,
  sideEffectsAllowed: isBoolean,
};

/** How many calls each outcome rejects, and how many it may cancel beside them. */
const CALLS_OF: Record<RationaleOnlyBatchDecision['generationOutcome'], [rejected: number, min: number, max: number]> =
  {
    'accepted-rationale': [0, 0, 0],
    'missing-rationale-call': [0, 0, 0],
    'malformed-rationale': [1, 0, 0],
    'ordinary-tool-call-rejected': [1, 0, Infinity],
    'multiple-calls-rejected': [1, 1, Infinity],
  };

/**
 * Returns false for a decision of another control, for one that contradicts itself, and also once
 * the control is no longer valid at `now`.
 */
export function validateRationaleOnlyBatchDecision(
  decision: unknown,
  control: RationaleRequiredControl,
  now = Date.now(),
): decision is RationaleOnlyBatchDecision {
  if (!hasShape(decision, DECISION) || !isValidRationaleRequiredControl(control, { now })) return false;
  const {
    generationOutcome: outcome,
    rejectedCallIds: rejected,
    cancelledRationaleOnlySiblingCallIds: cancelled,
  } = decision;
  // The answer is parsed again and not taken on the word of `accepted`. For a failed outcome the
  // rebuilt decision carries null, so any response left in it makes the comparison fail.
  const response = outcome === 'accepted-rationale' ? parseRationaleResponse(decision.response, control, now) : null;
  const [rejections, min, max] = CALLS_OF[outcome];
  // Counts and uniqueness need their own checks, because the rebuilt decision takes both id lists
  // from the decision under test and would agree with any of them. 'multiple-calls-rejected' with
  // one rejected id and no cancelled one fails here, as at least one must be cancelled. The
  // comparison then covers the ids of ticket and action, the reason and the flags.
  return (
    (response !== null || outcome !== 'accepted-rationale') &&
    rejected.length === rejections &&
    cancelled.length >= min &&
    cancelled.length <= max &&
    new Set([...rejected, ...cancelled]).size === rejected.length + cancelled.length &&
    canonicalJsonEqual(decision, decisionOf(control, outcome, response, rejected, cancelled))
  );
}
