/*
 * Records how the calls of one batch are split when one of them triggers a rationale: the
 * triggering call, those completed, and the rest, which are cancelled. The split is checked,
 * completed with fixed policies and sealed with a digest; validation builds it anew and compares.
 * A separate guard reduces a cancelled sibling to an anchor and a digest of its proposal, so that
 * the proposal can be recognised without keeping its input.
 */
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import { assertValidToolUseId } from '../../../../shared/tool-use-id.ts';
import { assertCanonicalJson, digestOf, frozenCopy, INPUT_LIMITS, isCanonicalJson } from './canonical-record.ts';
import { assertText, boundedStringList } from './fields.ts';
import {
  type CancelledSiblingProposalGuard,
  RATIONALE_CONTRACT_VERSION,
  type TriggeringBatchDisposition,
} from './records.ts';

// The calls of one answer of the model, when one of them has to be justified: some ran before it, the others never will.

const MAX_CALLS = 64;

type BatchInput = Pick<
  TriggeringBatchDisposition,
  'batchId' | 'originalToolUseIds' | 'triggeringToolUseId' | 'completedToolUseIds'
>;

/**
 * With original calls a, b, c, d, trigger c and completed a, the cancelled ones are b and d. They
 * are derived here and not taken from the input, so the three groups cover the batch without
 * overlap.
 */
export function createTriggeringBatchDisposition(input: BatchInput): TriggeringBatchDisposition {
  const { batchId, triggeringToolUseId } = input;
  assertText(batchId, 'batchId', 256);
  assertValidToolUseId(triggeringToolUseId, 'triggering tool use ID');
  const original = boundedStringList(input.originalToolUseIds, 'originalToolUseIds', MAX_CALLS, 256);
  // One fewer than the whole batch may hold, since the triggering call cannot be among the
  // completed ones.
  const completed = boundedStringList(input.completedToolUseIds, 'completedToolUseIds', MAX_CALLS - 1, 256, true);
  for (const id of original) assertValidToolUseId(id, 'original tool use ID');
  for (const id of completed) assertValidToolUseId(id, 'completed tool use ID');
  // The completed IDs as they should look: each once, in batch order. Comparing with this catches
  // three errors at once: for the batch a, b, the list b, a gives a, b; a repeated a, a gives a;
  // an unknown x gives nothing.
  const inBatchOrder = original.filter((id) => completed.includes(id));
  if (
    new Set(original).size < original.length ||
    !original.includes(triggeringToolUseId) ||
    completed.includes(triggeringToolUseId) ||
    !canonicalJsonEqual(completed, inBatchOrder)
  ) {
    throw new TypeError('triggering batch partition is invalid');
  }
  const disposition = {
    contractVersion: RATIONALE_CONTRACT_VERSION,
    kind: 'triggering-provider-batch-disposition',
    batchId,
    originalToolUseIds: original,
    triggeringToolUseId,
    completedToolUseIds: completed,
    cancelledUnexecutedToolUseIds: original.filter((id) => id !== triggeringToolUseId && !completed.includes(id)),
    unexecutedSiblingPolicy: 'cancel-all',
    followupRationaleBatchPolicy: 'separate-rationale-only-batch',
  } as const;
  // The digest covers every field but itself, so it has to be computed before it is added.
  return frozenCopy({ ...disposition, batchDigest: digestOf(disposition) });
}

/**
 * The creator reads just the four input fields and derives the others, so an extra field, a
 * changed policy or a digest that does not fit makes the comparison fail. Its exceptions count as
 * invalid, which is why the unchecked cast is enough here.
 */
export function isValidTriggeringBatchDisposition(value: unknown): value is TriggeringBatchDisposition {
  try {
    return isCanonicalJson(value) && canonicalJsonEqual(value, createTriggeringBatchDisposition(value as BatchInput));
  } catch {
    return false;
  }
}

export function createCancelledSiblingProposalGuard(sibling: {
  readonly anchorId: string;
  readonly toolName: string;
  readonly originalInput: unknown;
}): CancelledSiblingProposalGuard {
  const { anchorId, toolName, originalInput } = sibling;
  assertText(anchorId, 'anchorId', 256);
  assertText(toolName, 'toolName', 256);
  if (!isRecord(originalInput)) throw new TypeError('cancelled sibling input must be a plain record');
  // The limits are applied before the digest is taken, so oversized or non-canonical input is
  // refused without being hashed.
  assertCanonicalJson(originalInput, 'cancelledSibling.originalInput', INPUT_LIMITS);
  const proposalDigest = digestOf({ anchorId, toolName, originalInput });
  return Object.freeze({ contractVersion: RATIONALE_CONTRACT_VERSION, anchorId, proposalDigest });
}
