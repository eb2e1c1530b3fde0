/*
 * Checks the record of an automatic review and boils it down to what a decision reads. A judge run
 * first becomes a dispatch result with a single outcome, and that result later becomes a level and
 * a status. In both steps a judge counts only if it judged and was applied, and a failure on
 * either side outweighs a success on the other.
 */
import { isRecord } from '../../shared/is-record.ts';
import type { RiskVerdict } from '../../shared/risk-verdict.ts';
import type {
  JudgeEvidence,
  ReviewerDispatchResult,
  ReviewerEvidence,
  ReviewerOutcome,
  VerdictCacheReason,
} from './contracts.ts';

// What an automatic review says, checked field by field: a call may run because of it.

const SKIPS = [
  'judge-off',
  'rule-decided',
  'strict-mode',
  'capability-grant',
  'category-not-judged',
  'category-disabled',
  'breaker-open',
];
const FALLBACKS = ['timeout', 'error', 'unparseable', 'unavailable'];

export function isJudgeEvidence(value: unknown): value is JudgeEvidence {
  if (!isRecord(value)) return false;
  // A judge that did not judge needs only a known skip word; its other fields are not looked at.
  if (value.judged === false) return isOneOf(SKIPS, value.skip);
  return (
    value.judged === true &&
    isOneOf(['allow', 'ask', 'deny'], value.decision) &&
    isOneOf(['active', 'shadow'], value.mode) &&
    typeof value.applied === 'boolean' &&
    isOneOf(['judge', 'hook', 'fallback', 'breaker'], value.source) &&
    typeof value.rationale === 'string' &&
    typeof value.breakerTripped === 'boolean' &&
    (value.fallback === undefined || isOneOf(FALLBACKS, value.fallback)) &&
    (value.pause === undefined || isOneOf(['consecutive', 'total'], value.pause))
  );
}

const isOneOf = (words: readonly string[], value: unknown) => words.some((word) => word === value);

/** A judge in the shadow is written down, and changes nothing. */
const appliedJudge = (judge: JudgeEvidence) => (judge.judged && judge.applied ? judge : undefined);

/**
 * Every other outcome counts as a failure, so a newly added one does too until it is named here.
 */
const isSuccessfulReview = (outcome: ReviewerOutcome): boolean =>
  outcome === 'fresh' || outcome === 'cache' || outcome === 'host-determined';

/**
 * `reviewer` is missing when none ran; the rule verdict then fills in, and the outcome tells
 * whether anyone looked.
 */
export interface JudgeRun {
  readonly reviewer?: {
    readonly verdict: RiskVerdict;
    readonly outcome: ReviewerOutcome;
    readonly cacheReason: VerdictCacheReason;
    readonly approvalBasis?: unknown;
  };
  readonly ruleVerdict: RiskVerdict;
  readonly judge: JudgeEvidence;
}

/** When neither a reviewer nor a judge looked at the call, that is no review: a rule's fail-safe verdict never stands in. */
export function reviewerResultFromJudge({ reviewer, ruleVerdict, judge }: JudgeRun): ReviewerDispatchResult {
  return {
    verdict: reviewer?.verdict ?? ruleVerdict,
    outcome: outcomeOf(reviewer?.outcome, judge),
    cacheReason: reviewer?.cacheReason ?? 'miss-not-found',
    judge,
    ...(reviewer?.approvalBasis !== undefined && { approvalBasis: reviewer.approvalBasis }),
  };
}

function outcomeOf(reviewed: ReviewerOutcome | undefined, judge: JudgeEvidence): ReviewerOutcome {
  // The reviewer's own failure comes first and is passed on unchanged, even if the judge
  // succeeded.
  if (reviewed && !isSuccessfulReview(reviewed)) return reviewed;
  const applied = appliedJudge(judge);
  switch (applied?.fallback) {
    case 'timeout':
    case 'unavailable':
    case 'error':
      return applied.fallback;
    case 'unparseable':
      return 'malformed';
    case undefined:
      // Without a fallback a successful reviewer keeps its outcome. With no reviewer, an applied
      // judge gives 'host-determined', and a skipped or shadow judge gives 'unavailable'.
      return reviewed ?? (applied ? 'host-determined' : 'unavailable');
  }
}

/** What a decision reads of a review. */
export function reviewerEvidenceOf(review: ReviewerDispatchResult, isStale: boolean): ReviewerEvidence {
  const { verdict, outcome } = review;
  const judge = appliedJudge(review.judge);
  // A 'fresh' outcome still fails if the policy has changed or the applied judge had to fall back.
  const hasFailed = isStale || !isSuccessfulReview(outcome) || judge?.fallback !== undefined;
  // An applied judge that says 'ask' or 'deny' raises the level to 'high', however low the verdict
  // was.
  const needsPerson = verdict.requiresExplicitApproval || (judge && judge.decision !== 'allow');
  return {
    level: needsPerson ? 'high' : verdict.level,
    status: hasFailed ? 'error' : 'success',
    breakerOpen: judge?.pause !== undefined,
  };
}
