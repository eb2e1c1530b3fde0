/*
 * Gives the shapes for grading the risk of a tool call: what goes in, what a model provider takes
 * and returns, and the trace that shows how the verdicts were combined.
 */
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import type { ReviewerOutcome } from '../../permissions/contracts.ts';
import type { SandboxCapability } from '../../sandbox/contracts.ts';
import type { RiskFacts } from '../../tool-execution/ports.ts';

/** One tool call, as it is put to whoever grades its risk. */
export type RiskClassifierInput = Omit<RiskFacts, 'sandboxCapability' | 'conversationContext'> & {
  readonly conversationContext?: { readonly recentUserMessage: string; readonly currentTaskStep?: string };
  /** What the permission rules said about the call already. */
  readonly permissionReason?: string;
};

/**
 * Adds the sandbox, since it helps decide whether a model may lower a verdict.
 */
export type ReviewedCallInput = RiskClassifierInput & { readonly sandboxCapability: SandboxCapability };

export interface RiskClassificationTrace {
  readonly ruleVerdict: RiskVerdict;
  /**
   * Null when no model verdict took part; under the deny fallback it holds the high verdict that
   * replaces a missing answer.
   */
  readonly llmVerdict: RiskVerdict | null;
  readonly finalVerdict: RiskVerdict;
  readonly outcome: Exclude<ReviewerOutcome, 'cache'>;
}

export interface ReviewerCompletion {
  readonly text: string;
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly costUsd: number;
}

export interface ReviewerCompletionProvider {
  complete(request: {
    readonly model: string;
    readonly systemPrompt: string;
    readonly userPrompt: string;
    readonly abortSignal?: AbortSignal;
  }): Promise<ReviewerCompletion>;
}
