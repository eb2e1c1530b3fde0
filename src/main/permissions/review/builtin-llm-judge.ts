/*
 * Puts the built-in reviewing model behind the Judge interface. A request first has to find a
 * classifier, then may be answered from the verdict cache, and otherwise goes to the model, whose
 * trace is checked before it is used. Fresh verdicts that need no explicit approval are stored for
 * later calls. Cached and fresh verdicts alike are raised to high when the prompt could hold only
 * part of the input. A high one comes out as ask, so this judge says allow or ask and never deny.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { isRiskLevel, type RiskVerdict } from '../../../shared/risk-verdict.ts';
import { inputForPrompt } from '../../shell-analysis/risk/risk-user-prompt.ts';
import { PermissionContractError, type VerdictCacheReason } from '../contracts.ts';
import type { ReviewerClassifier, RiskTrace } from '../installed-reviewer.ts';
import type { VerdictCache, VerdictScope } from '../verdict-cache.ts';
import { type Judge, type JudgedCall, type JudgeRequest, JudgeStageError, type JudgeVerdict } from './judge.ts';

export interface BuiltinLlmJudgeNeeds {
  readonly classifier?: ReviewerClassifier<JudgedCall> | undefined;
  /** Why there is none. */
  readonly unavailableReason?: string | undefined;
  readonly cache?: VerdictCache | undefined;
  readonly cacheScope: VerdictScope;
}

/** The model that reviews calls. What it said about a call holds for the very same call for a while. */
export class BuiltinLlmJudge implements Judge {
  readonly id = 'builtin-llm';
  readonly version = '1';
  readonly #needs: BuiltinLlmJudgeNeeds;

  constructor(needs: BuiltinLlmJudgeNeeds) {
    this.#needs = needs;
  }

  getClassifier(): ReviewerClassifier<JudgedCall> | undefined {
    return this.#needs.classifier;
  }

  async judge({ invocation, ruleVerdict }: JudgeRequest, abortSignal: AbortSignal): Promise<JudgeVerdict> {
    const { classifier, unavailableReason, cache, cacheScope } = this.#needs;
    // The stated reason wins even when a classifier is present, so setting it is enough to switch
    // this judge off.
    if (unavailableReason) throw new JudgeStageError('unavailable', unavailableReason);
    if (!classifier) throw new JudgeStageError('unavailable', 'Permission reviewer is not wired');
    // Stays as it is when the cache is absent or passed over, so the finding then reports a miss
    // although no lookup took place.
    let cacheReason: VerdictCacheReason = 'miss-not-found';
    // The rules may have learnt something since the model looked.
    if (cache && ruleVerdict.level !== 'high' && !ruleVerdict.requiresExplicitApproval) {
      const found = cache.lookup(invocation, cacheScope);
      if (found.hit) return verdictOf(forWhole(invocation, found.verdict), { outcome: 'cache', cacheReason: 'hit' });
      cacheReason = found.reason;
    }
    const trace = await classifier.classifyWithTrace(invocation, { abortSignal });
    if (!isTrace(trace)) throw new PermissionContractError('Invalid internal reviewer classification trace');
    const { outcome, finalVerdict } = trace;
    if (outcome !== 'fresh' && outcome !== 'host-determined') {
      const kind = outcome === 'malformed' ? 'unparseable' : outcome;
      throw new JudgeStageError(kind, `reviewer ${outcome}: ${finalVerdict.reason}`);
    }
    if (outcome === 'fresh' && !finalVerdict.requiresExplicitApproval) {
      // Stored as the model gave it, before forWhole can raise it; that is why a hit has to go
      // through forWhole again.
      await cache?.store(invocation, cacheScope, finalVerdict);
    }
    const verdict = outcome === 'fresh' ? forWhole(invocation, finalVerdict) : finalVerdict;
    return verdictOf(verdict, { outcome, cacheReason });
  }
}

/** A model that was shown the beginning of a long text can't vouch for its end. */
function forWhole({ finalInput }: JudgedCall, verdict: RiskVerdict): RiskVerdict {
  // With a cut input a low verdict becomes high and so an ask. The new verdict drops
  // requiresExplicitApproval, which changes nothing, as high alone already leads to ask.
  if (!inputForPrompt(finalInput).isCut || verdict.level === 'high') return verdict;
  return { level: 'high', reason: `the reviewer saw only a part of the call (${verdict.reason})` };
}

function verdictOf(
  verdict: RiskVerdict,
  found: Pick<NonNullable<JudgeVerdict['finding']>, 'outcome' | 'cacheReason'>,
): JudgeVerdict {
  // Either sign is enough: a low verdict with requiresExplicitApproval still becomes ask.
  const needsPerson = verdict.level === 'high' || verdict.requiresExplicitApproval;
  return {
    decision: needsPerson ? 'ask' : 'allow',
    rationale: `reviewer ${verdict.level}: ${verdict.reason}`,
    finding: { verdict, ...found },
  };
}

/**
 * The cache is consulted by the judge itself, so a classifier trace that names it as its outcome
 * fails isTrace and is a contract error.
 */
type OwnOutcome = Exclude<RiskTrace['outcome'], 'cache'>;
const OUTCOMES = ['fresh', 'host-determined', 'malformed', 'timeout', 'error', 'unavailable'];

const isTrace = (value: RiskTrace): value is RiskTrace & { readonly outcome: OwnOutcome } =>
  isRecord(value) &&
  OUTCOMES.some((outcome) => outcome === value.outcome) &&
  isVerdict(value.ruleVerdict) &&
  isVerdict(value.finalVerdict) &&
  (value.llmVerdict === null || isVerdict(value.llmVerdict));

const isVerdict = (value: unknown): value is RiskVerdict =>
  isRecord(value) &&
  isRiskLevel(value.level) &&
  typeof value.reason === 'string' &&
  (value.requiresExplicitApproval === undefined || typeof value.requiresExplicitApproval === 'boolean');
