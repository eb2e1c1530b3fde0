import type { JudgeSettings, JudgeStage } from '../../../shared/permission-judge-settings.ts';
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import type { ReviewedCallInput } from '../../shell-analysis/risk/contracts.ts';
import type { PermissionAuditEntry } from '../audit/hmac-chain.ts';
import type { JudgeEvidence, ReviewerDispatchResult } from '../contracts.ts';
import type { JudgeCircuitBreaker } from '../judge-breaker.ts';
import type { ReviewedCall } from '../verdict-cache.ts';

// A judge decides in the user's place whether a call may run. Several can stand in a chain, each a model or something
// that the user runs. These are the words in which the chain speaks with them.

export type JudgeDecision = 'allow' | 'ask' | 'deny';
export type JudgeFailureKind = NonNullable<Extract<JudgeEvidence, { judged: true }>['fallback']>;

export interface JudgeDiagnostics {
  readonly stderr?: string;
}

/** A judge gave no answer that counts. */
export class JudgeStageError extends Error {
  readonly kind: JudgeFailureKind;
  readonly diagnostics: JudgeDiagnostics | undefined;

  constructor(kind: JudgeFailureKind, message: string, diagnostics?: JudgeDiagnostics) {
    super(message);
    this.name = 'JudgeStageError';
    this.kind = kind;
    this.diagnostics = diagnostics;
  }
}

/** What the built-in reviewer found, for those who show it. */
export type ReviewerFinding = Pick<ReviewerDispatchResult, 'verdict' | 'outcome' | 'cacheReason'>;

export interface JudgeVerdict {
  readonly decision: JudgeDecision;
  readonly rationale: string;
  readonly confidence?: number;
  readonly suggestedRule?: string;
  readonly diagnostics?: JudgeDiagnostics;
  readonly finding?: ReviewerFinding;
}

/** The call with all that its verdict depends on. */
export type JudgedCall = ReviewedCallInput & ReviewedCall;

export interface JudgeRequest {
  /** The conversation that a user or a routine began: refusals are counted there. */
  readonly sessionId: string;
  readonly invocationId: string;
  readonly lane: 'headless' | 'foreground';
  readonly invocation: JudgedCall;
  /** Oldest first. */
  readonly recentUserMessages: readonly string[];
  readonly projectRoot?: string;
  readonly ruleVerdict: RiskVerdict;
  readonly policy: { readonly mode: string; readonly policyText?: string };
  /** The model may still justify a refused call, so the refusal doesn't count yet. */
  readonly deferDenialCounting?: boolean;
}

export interface Judge {
  readonly id: string;
  readonly version: string;
  judge(request: JudgeRequest, signal: AbortSignal): Promise<JudgeVerdict>;
}

export interface JudgeChainStage {
  readonly settings: JudgeStage;
  readonly judge: Judge | null;
}

export interface JudgeContext {
  /** What rules have settled needs no judge. */
  readonly priorDecision: 'undecided' | JudgeDecision;
  readonly strictMode: boolean;
  readonly capabilityGrant: boolean;
  /** Judge it whatever its category. */
  readonly reviewerBaseline: boolean;
}

export type BeforeJudge =
  | { readonly action: 'continue'; readonly redactInputKeys?: readonly string[] }
  | {
      readonly action: 'short-circuit';
      readonly decision: 'ask' | 'deny';
      readonly reason: string;
      readonly fallback?: JudgeFailureKind;
    };

export type AfterJudge =
  | JudgeDecision
  | { readonly decision: JudgeDecision; readonly rationale: string; readonly fallback?: JudgeFailureKind };

/** A policy of its own around the chain. It can only make the outcome stricter. */
export interface JudgeHooks {
  readonly beforeJudge?: (request: JudgeRequest) => BeforeJudge | Promise<BeforeJudge>;
  readonly afterJudge?: (verdict: JudgeVerdict, request: JudgeRequest) => AfterJudge | Promise<AfterJudge>;
}

export interface JudgeAudit {
  logShadow(row: object): void;
  appendPermissionAuditEntry(entry: PermissionAuditEntry): Promise<unknown>;
}

export interface JudgeConfiguration {
  readonly settings: JudgeSettings;
  readonly chain: readonly JudgeChainStage[];
  readonly chainRejected?: boolean;
  readonly settingsUnreadable?: boolean;
  readonly breaker: JudgeCircuitBreaker;
  readonly audit: JudgeAudit;
  readonly hooks?: JudgeHooks;
  /** `classifier`: the one built-in stage takes as long as its model does. */
  readonly budget?: 'configured' | 'classifier';
  readonly now?: () => number;
}
