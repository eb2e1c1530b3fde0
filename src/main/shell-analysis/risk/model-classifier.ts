// Puts a call to a model when the rules leave it open. The model may find it riskier; less risky only where a sandbox
// confines the call and the user asked for it. A model that fails makes nothing safer.
import { errorMessageOf } from '../../../shared/error-message.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { isRiskLevel, RISK_LEVELS, type RiskVerdict } from '../../../shared/risk-verdict.ts';
import type { ReviewerClassifier } from '../../permissions/installed-reviewer.ts';
import { sandboxRelaxesCategory } from '../../sandbox/reviewer-sandbox.ts';
import { riskClassifierPromptContract } from './risk-prompt.ts';
import type {
  ReviewedCallInput,
  ReviewerCompletion,
  ReviewerCompletionProvider,
  RiskClassificationTrace,
} from './contracts.ts';
import { abortableSleep, isTransientReviewerError, reviewerFailureOutcome } from './reviewer-errors.ts';
import { buildUserPrompt, hasExplicitIntent } from './risk-user-prompt.ts';
import { isHostDeterminedRiskTool, RuleBasedRiskClassifier } from './rule-classifier.ts';
import { type ConsistencyAnswer, reviewUserOwnedSurface, type SurfaceReviewContext } from './surface-review.ts';

/**
 * What a failed review leads to: deny gives a high verdict, rule keeps the one from the rules.
 */
export type ReviewerFallback = 'deny' | 'rule';

export interface ReviewerCall {
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly costUsd: number;
  /**
   * Also true when the provider failed and there was no text to parse.
   */
  readonly parseFailed: boolean;
  readonly attempts: number;
}

export interface ReviewerTelemetry {
  readonly onCall?: (call: ReviewerCall) => void;
}

export interface ReviewerRetryPolicy {
  readonly maxAttempts: number;
  readonly baseDelayMs: number;
  readonly jitterPct: number;
}

/**
 * At most three tries, with pauses of about 250 and 500 ms between them, each shifted by up to a
 * quarter either way.
 */
const DEFAULT_RETRIES: ReviewerRetryPolicy = Object.freeze({ maxAttempts: 3, baseDelayMs: 250, jitterPct: 25 });
const MAX_REASON = 80;
const MAX_ERROR = 60;

const clamp = (value: number, from: number, to: number) => Math.min(to, Math.max(from, value));
/**
 * Relies on RISK_LEVELS being ordered from the lowest risk to the highest.
 */
const isBelow = (a: RiskVerdict, b: RiskVerdict) => RISK_LEVELS.indexOf(a.level) < RISK_LEVELS.indexOf(b.level);

/** Models like to say something before and after the object that they were asked for. */
export function tryParseVerdict(text: string): RiskVerdict | null {
  // Takes everything from the first brace to the last. Words around a single object fall away, but
  // two objects in one answer end up in the same slice, fail to parse and give null.
  const from = text.indexOf('{');
  const to = text.lastIndexOf('}');
  if (from < 0 || to < from) return null;
  let value: unknown;
  try {
    value = JSON.parse(text.slice(from, to + 1));
  } catch {
    return null;
  }
  if (!isRecord(value) || !isRiskLevel(value.level) || typeof value.reason !== 'string') return null;
  // Copies only these two fields, so nothing else that the model adds can enter the verdict; the
  // reason is cut to 80 characters.
  return { level: value.level, reason: value.reason.slice(0, MAX_REASON) };
}

/**
 * Joins the rules with a model. The rules run first and set the floor, which a lower answer from
 * the model may undercut only under the conditions in classifyWithTrace.
 */
export class LlmRiskClassifier implements ReviewerClassifier<ReviewedCallInput> {
  readonly provider: ReviewerCompletionProvider;
  readonly model: string;
  readonly fallbackOnError: ReviewerFallback;
  readonly telemetry: ReviewerTelemetry;
  readonly retryPolicy: ReviewerRetryPolicy;
  readonly rule = new RuleBasedRiskClassifier();

  constructor(
    provider: ReviewerCompletionProvider,
    model: string,
    fallbackOnError: ReviewerFallback = 'deny',
    telemetry: ReviewerTelemetry = {},
    retryPolicy: ReviewerRetryPolicy = DEFAULT_RETRIES,
  ) {
    this.provider = provider;
    this.model = model;
    this.fallbackOnError = fallbackOnError;
    this.telemetry = telemetry;
    this.retryPolicy = retryPolicy;
  }

  async classify(input: ReviewedCallInput, options: { abortSignal?: AbortSignal } = {}): Promise<RiskVerdict> {
    return (await this.classifyWithTrace(input, options)).finalVerdict;
  }

  async classifyWithTrace(
    input: ReviewedCallInput,
    { abortSignal }: { abortSignal?: AbortSignal } = {},
  ): Promise<RiskClassificationTrace> {
    const ruleVerdict = this.rule.classify(input);
    const byRule = { ruleVerdict, llmVerdict: null, finalVerdict: ruleVerdict };
    // Here the model could add nothing or must not have a say: the verdict is fixed by the host,
    // is already high or calls for a person. No request is sent and telemetry hears nothing.
    if (isHostDeterminedRiskTool(input) || ruleVerdict.level === 'high' || ruleVerdict.requiresExplicitApproval) {
      return { ...byRule, outcome: 'host-determined' };
    }
    // Used for a provider that failed as well as for an answer that could not be read. With the
    // rule fallback the trace keeps a null model verdict; with deny the high verdict stands in
    // both places.
    const failed = (outcome: RiskClassificationTrace['outcome'], reason: string): RiskClassificationTrace => {
      if (this.fallbackOnError === 'rule') return { ...byRule, outcome };
      const verdict: RiskVerdict = { level: 'high', reason };
      return { ruleVerdict, llmVerdict: verdict, finalVerdict: verdict, outcome };
    };
    let llmVerdict: RiskVerdict | null;
    try {
      const { completion, attempts } = await this.runProviderWithRetry(
        buildUserPrompt(input, ruleVerdict),
        abortSignal,
      );
      const { text, tokensIn, tokensOut, costUsd } = completion;
      llmVerdict = tryParseVerdict(text);
      this.telemetry.onCall?.({ tokensIn, tokensOut, costUsd, parseFailed: llmVerdict === null, attempts });
    } catch (error) {
      const attempts = clamp(this.retryPolicy.maxAttempts, 1, 10);
      this.telemetry.onCall?.({ tokensIn: 0, tokensOut: 0, costUsd: 0, parseFailed: true, attempts });
      const message = (error instanceof Error && errorMessageOf(error)) || 'error';
      // Masks before cutting. The other way round, the cut could split a sensitive value and leave
      // a piece that is no longer recognised.
      const shown = maskSensitiveData(message).masked.slice(0, MAX_ERROR);
      return failed(reviewerFailureOutcome(error), `llm error — fallback=deny (${shown})`);
    }
    if (!llmVerdict) return failed('malformed', 'llm parse failure — fallbackOnError=deny');
    // Both are required: a sandbox that covers this category of call, and a clear wish of the user
    // for it.
    const mayRelax = sandboxRelaxesCategory(input.sandboxCapability, input.category) && hasExplicitIntent(input);
    // If the rules stand one level above the model, the rules' verdict is kept unless mayRelax
    // holds. An equal or higher answer from the model is taken as it is.
    const finalVerdict = isBelow(llmVerdict, ruleVerdict) && !mayRelax ? ruleVerdict : llmVerdict;
    return { ruleVerdict, llmVerdict, finalVerdict, outcome: 'fresh' };
  }

  reviewUserOwnedSurface(context: SurfaceReviewContext, abortSignal?: AbortSignal): Promise<ConsistencyAnswer> {
    return reviewUserOwnedSurface(this.provider, this.model, context, abortSignal);
  }

  /**
   * Returns the first completion together with the number of tries it took, or throws the last
   * error.
   */
  async runProviderWithRetry(
    userPrompt: string,
    abortSignal?: AbortSignal,
  ): Promise<{ completion: ReviewerCompletion; attempts: number }> {
    // Keeps the number of tries between 1 and 10, so a policy of 0 still makes one request.
    const attempts = clamp(this.retryPolicy.maxAttempts, 1, 10);
    const jitter = clamp(this.retryPolicy.jitterPct, 0, 100) / 100;
    const base = Math.max(0, this.retryPolicy.baseDelayMs);
    const { systemPrompt } = riskClassifierPromptContract;
    const request = { model: this.model, systemPrompt, userPrompt, ...(abortSignal && { abortSignal }) };
    // Has no condition of its own: the loop is left by a completion, an error that is not
    // transient, the last allowed try or an abort during the pause.
    for (let attempt = 1; ; attempt++) {
      try {
        return { completion: await this.provider.complete(request), attempts: attempt };
      } catch (error) {
        if (attempt === attempts || !isTransientReviewerError(error)) throw error;
      }
      // Doubles with each try, and the random factor runs from 1 - jitter to 1 + jitter. With a
      // base of 250 and 25 percent, the first pause is between 187.5 and 312.5 ms before rounding,
      // the second between 375 and 625.
      const delay = base * 2 ** (attempt - 1) * (1 + (Math.random() * 2 - 1) * jitter);
      // An abort during the pause becomes an error, which classifyWithTrace handles like any other
      // failure of the provider.
      if (!(await abortableSleep(Math.round(delay), abortSignal))) throw new Error('aborted');
    }
  }
}
