/*
 * Checks the user's answer to a plan as it arrives from the page and copies it, field by field,
 * into a typed decision. One wrong field refuses the whole answer.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { SHA256_HEX_PATTERN } from '../../files/digest.ts';

/** The user's answer to one plan of one run. */
export interface PlanDecision {
  readonly runId: string;
  readonly planHash: string;
  readonly decision: 'approve' | 'request_changes' | 'reject';
  readonly note?: string;
}

const KEYS = ['runId', 'planHash', 'decision', 'note'];
const RUN_ID = /^[\w.:-]{1,128}$/;
/**
 * Typed as `unknown[]` so that `includes` takes an unchecked value, while `satisfies` still has
 * the compiler reject a misspelt decision.
 */
const DECISIONS: readonly unknown[] = ['approve', 'request_changes', 'reject'] satisfies PlanDecision['decision'][];

/** Nothing for whatever is not exactly that. */
export function readPlanDecision(value: unknown): PlanDecision | undefined {
  // This refuses only unknown keys. A missing run id, hash or decision fails the checks below.
  if (!isRecord(value) || !Object.keys(value).every((key) => KEYS.includes(key))) return undefined;
  const { runId, planHash, decision, note } = value;
  const isNamed = typeof runId === 'string' && RUN_ID.test(runId);
  const isOfPlan = typeof planHash === 'string' && SHA256_HEX_PATTERN.test(planHash);
  if (!isNamed || !isOfPlan || !DECISIONS.includes(decision)) return undefined;
  // An empty note is valid and is kept; without a note the result has no such key.
  if (note !== undefined && typeof note !== 'string') return undefined;
  return {
    runId,
    planHash,
    decision: decision as PlanDecision['decision'],
    ...(note !== undefined && { note }),
  };
}
