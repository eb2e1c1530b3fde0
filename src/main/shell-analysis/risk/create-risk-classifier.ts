/*
 * Turns the reviewer settings into a classifier. The factory either returns one that sends each
 * call to a person or checks the provider, model and fallback before it builds the one that asks a
 * model. Settings that do not fit throw at once, so a mistake shows at creation and not at the
 * first call.
 */
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import type { ReviewerClassifier } from '../../permissions/installed-reviewer.ts';
import type {
  ReviewedCallInput,
  ReviewerCompletionProvider,
  RiskClassificationTrace,
  RiskClassifierInput,
} from './contracts.ts';
import { LlmRiskClassifier, type ReviewerFallback, type ReviewerTelemetry } from './model-classifier.ts';
import { RuleBasedRiskClassifier } from './rule-classifier.ts';

/** Stands where the user wants no automatic review: nothing is found harmless, so a person decides. */
export class DisabledRiskClassifier implements ReviewerClassifier<ReviewedCallInput> {
  readonly isDisabled = true;

  classify(_input: RiskClassifierInput): Promise<RiskVerdict> {
    const reason = 'automatic review is switched off';
    // The input plays no part: the answer is the same high verdict for each call.
    return Promise.resolve({ level: 'high', reason, requiresExplicitApproval: true });
  }

  async classifyWithTrace(input: RiskClassifierInput): Promise<RiskClassificationTrace> {
    // The rules are still consulted, but only for the trace; their verdict does not affect the
    // final one.
    const ruleVerdict = new RuleBasedRiskClassifier().classify(input);
    return { ruleVerdict, llmVerdict: null, finalVerdict: await this.classify(input), outcome: 'unavailable' };
  }
}

export interface RiskClassifierConfig {
  readonly mode: string;
  readonly provider?: ReviewerCompletionProvider;
  readonly model?: string;
  readonly fallbackOnError?: string;
  readonly telemetry?: ReviewerTelemetry;
}

const isFallback = (value: string): value is ReviewerFallback => value === 'deny' || value === 'rule';

export function createRiskClassifier({
  mode,
  provider,
  model = '',
  fallbackOnError = 'deny',
  telemetry,
}: RiskClassifierConfig): DisabledRiskClassifier | LlmRiskClassifier {
  // Comes before the other checks, so a disabled reviewer needs neither provider nor model.
  if (mode === 'disabled') return new DisabledRiskClassifier();
  if (mode !== 'llm') throw new Error(`Unknown reviewer mode: ${mode}`);
  if (!provider) {
    throw new Error(
      "permissions.reviewer.mode = 'llm' but no provider configured. Set provider via createRiskClassifier({mode:'llm', provider, model}).",
    );
  }
  if (model.trim() === '') throw new Error('Permission reviewer model not configured.');
  // The setting arrives as a plain string; this check narrows it to the two values that the
  // classifier knows. When it is left out, deny applies.
  if (!isFallback(fallbackOnError)) {
    throw new Error(`permissions.reviewer.fallbackOnError must be 'deny' or 'rule' — got '${fallbackOnError}'.`);
  }
  return new LlmRiskClassifier(provider, model.trim(), fallbackOnError, telemetry);
}
