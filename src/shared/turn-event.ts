import type { InputOrigin } from './chat-origin.ts';
import type { PermissionReviewStatus, TurnToolRef } from './chat-stream-frame.ts';
import type { TurnSummary } from './turn-summary.ts';

export type { ChatStreamFrame, PermissionReviewStatus, TurnToolRef } from './chat-stream-frame.ts';

// What a running turn tells the rest of the program, one record for each thing that happened. Everybody may see
// the members at the top; `ownerDetail` is for the turn's own window and for a headless run's output alone. These
// names are printed by headless runs and read by scripts of others.
export type TurnEvent =
  | { kind: 'turn.started' }
  | {
      kind: 'user.message';
      origin: TurnInputOrigin;
      ownerDetail: { text: string; messageId: string; sendRequestId?: string; hostSubmitted?: true };
    }
  | { kind: 'assistant.reasoning.delta'; ownerDetail: { text: string } }
  | { kind: 'assistant.text.delta'; text: string }
  | { kind: 'assistant.round.completed'; round: CompletedRound }
  | { kind: 'tool.started'; tool: TurnToolRef; ownerDetail: { input: unknown } }
  | { kind: 'tool.output.delta'; tool: TurnToolRef; ownerDetail: { text: string } }
  | {
      kind: 'tool.completed';
      tool: TurnToolRef;
      isError: boolean;
      cancelled?: true;
      durationMs: number;
      ownerDetail: {
        result: string;
        executionPlan?: unknown;
        uiPayload?: unknown;
        browserPreview?: { dataUrl: string; width: number; height: number };
      };
    }
  | { kind: 'permission.reviewed'; review: PermissionReview }
  | { kind: 'permission.mode.changed'; mode: string }
  | { kind: 'turn.error'; failure: TurnFailureSummary; ownerDetail: { message: string; systemNotice?: string } }
  | { kind: 'compaction.started'; triggerSource: string; estimatedBefore: number; preflight: number }
  | {
      kind: 'compaction.completed';
      removedMessages: number;
      freedTokens: number;
      estimatedAfter: number;
      trigger?: string;
      compactNum?: number;
      compactStatus?: string;
      ownerDetail: { summary?: string; truncatedDir?: string };
    }
  | { kind: 'compaction.failed' | 'compaction.recovery.exhausted' | 'session.save.failed' }
  | { kind: 'usage.reported'; ownerDetail: TurnSummary }
  | { kind: 'model.status'; ownerDetail: { status: ModelStatus } }
  | { kind: 'model.fallback'; from: string; to: string }
  | {
      kind: 'guidance.applied';
      text: string;
      subAgentReport?: { title?: string };
      ownerDetail: { messageId: string };
    }
  | { kind: 'guidance.dropped'; text: string }
  | { kind: 'loop.decision'; decision: LoopDecision }
  | { kind: 'suggestions.updated'; reply: string }
  | { kind: 'privacy.redacted'; count: number; byKind: Record<string, number> }
  | { kind: 'turn.completed'; projectWorkRevoked?: true; route?: string };

export type TurnEventOf<Kind extends TurnEvent['kind']> = Extract<TurnEvent, { kind: Kind }>;
export type TurnEventSink = (event: TurnEvent) => void;

/** "agent-message" is a turn that another agent or the host started; no window can send it. */
export type TurnInputOrigin = InputOrigin | 'agent-message';

export interface CompletedRound {
  roundIndex: number;
  text: string;
  stopReason: string;
  hasToolCalls: boolean;
  ownerDetail: { messageId: string; thought?: string };
}

export interface PermissionReview {
  status: PermissionReviewStatus;
  tool: TurnToolRef;
  verdictLevel?: 'low' | 'medium' | 'high';
  ownerDetail: { reason?: string; approvalPurpose?: string };
}

export type ModelStatus =
  | { phase: 'fallback'; from: string; to: string; reason: string }
  | { phase: 'retry'; attempt: number; maxAttempts: number };

/** Why the loop did, or did not do, something that nobody sees: for logs and traces. */
export interface LoopDecision {
  subject: string;
  outcome: string;
  reason: string;
  details?: Record<string, unknown>;
}

export const TURN_FAILURE_CATEGORIES = [
  'provider',
  'auth',
  'rate-limit',
  'context',
  'network',
  'model',
  'internal',
] as const;
export type TurnFailureCategory = (typeof TURN_FAILURE_CATEGORIES)[number];

/** What others than the owner may know of a failure. */
export interface TurnFailureSummary {
  category: TurnFailureCategory;
  summary: string;
}

/** The little of a turn that remote surfaces see. */
export type TimelineEvent =
  | { kind: 'turn.started' | 'compaction.started' | 'compaction.completed' | 'turn.completed' }
  | { kind: 'assistant.text.delta'; text: string }
  | { kind: 'tool.state'; state: 'running' | 'completed' | 'failed' | 'cancelled' }
  | { kind: 'approval.waiting-local'; tool?: string }
  | { kind: 'turn.failed'; failure?: TurnFailureSummary };
