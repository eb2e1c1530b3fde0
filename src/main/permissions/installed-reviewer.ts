import { errorMessageOf } from '../../shared/error-message.ts';
import type { RiskVerdict } from '../../shared/risk-verdict.ts';
import { PermissionContractError, type ReviewerOutcome } from './contracts.ts';
import type { RecentlyDeniedStore } from './recently-denied.ts';
import type { VerdictCache, VerdictScope } from './verdict-cache.ts';

// The reviewer that works at the moment. It is replaced as a whole whenever its settings or its model change.

export interface RiskTrace {
  readonly ruleVerdict: RiskVerdict;
  readonly llmVerdict: RiskVerdict | null;
  readonly finalVerdict: RiskVerdict;
  readonly outcome: ReviewerOutcome;
}

export interface ReviewerClassifier<Call = never> {
  classifyWithTrace(call: Call, options: { abortSignal?: AbortSignal }): Promise<RiskTrace>;
  /** Whether an action on the user's own surface follows from what they asked. */
  reviewUserOwnedSurface?(action: never, abortSignal?: AbortSignal): Promise<unknown>;
  /** It stands for a reviewer that the user has switched off. */
  readonly isDisabled?: boolean;
}

export interface ReviewerInstallation<Call = never> {
  readonly classifier: ReviewerClassifier<Call>;
  readonly cache?: VerdictCache;
  readonly recentlyDenied?: RecentlyDeniedStore;
  /** What the rules made of a call stands in for a model that can't be asked. */
  readonly degradedToRule?: boolean;
  /** "provider/model" */
  readonly model?: string;
  readonly unavailableReason?: string;
  readonly cacheScope?: VerdictScope;
}

/** A reviewer that fails has found the call risky. */
export function failingHigh<Call>(classifier: ReviewerClassifier<Call>): ReviewerClassifier<Call> {
  return {
    isDisabled: classifier.isDisabled === true,
    ...(classifier.reviewUserOwnedSurface && {
      reviewUserOwnedSurface: (action, signal) => classifier.reviewUserOwnedSurface!(action, signal),
    }),
    async classifyWithTrace(call, options) {
      try {
        return await classifier.classifyWithTrace(call, options);
      } catch (error) {
        if (error instanceof PermissionContractError) throw error;
        const verdict = { level: 'high', reason: `reviewer error — ${errorMessageOf(error)}` } as const;
        return { ruleVerdict: verdict, llmVerdict: verdict, finalVerdict: verdict, outcome: 'error' };
      }
    },
  };
}
