import type { InputOrigin } from './chat-origin.ts';
import type { TurnSummary } from './turn-summary.ts';

export interface CompactOccurredReport {
  removedMessages: number;
  freedTokens: number;
  estimatedAfter: number;
  trigger?: string;
  summary?: string;
  compactNum?: number;
  compactStatus?: string;
  truncatedDir?: string;
}

// What a window receives while a turn runs. One frame for each event, in order; "done" or "error" ends the turn.

/** Which tool call a frame speaks of. Calls of one model round share their group. */
export interface TurnToolRef {
  toolName: string;
  toolUseId: string;
  groupId: string;
  displayOrder: number;
  source?: string;
  category?: string;
  pluginId?: string;
  mcpServerId?: string;
}

export type PermissionReviewStatus = 'reviewing' | 'needs_approval' | 'auto_approved' | 'failed';

type Frame =
  | {
      type: 'user_message';
      text: string;
      origin: InputOrigin | 'agent-message';
      messageId: string;
      sessionId?: string;
      sendRequestId?: string;
      hostSubmitted?: true;
    }
  | { type: 'reasoning_delta' | 'text_delta'; text: string }
  | {
      type: 'assistant_round';
      messageId: string;
      roundIndex: number;
      text: string;
      thought?: string;
      stopReason: string;
      hasToolCalls: boolean;
    }
  | ({ type: 'tool_start'; input: unknown } & TurnToolRef)
  | ({ type: 'tool_output'; text: string } & TurnToolRef)
  | ({
      type: 'tool_end';
      result: string;
      isError: boolean;
      cancelled?: true;
      executionPlan?: unknown;
      uiPayload?: unknown;
      browserPreview?: { dataUrl: string; width: number; height: number };
      durationMs: number;
    } & TurnToolRef)
  | ({
      type: 'permission_review';
      reviewStatus: PermissionReviewStatus;
      verdictLevel?: 'low' | 'medium' | 'high';
      reason?: string;
      approvalPurpose?: string;
    } & TurnToolRef)
  | { type: 'error'; error: string; systemNotice?: string }
  | { type: 'permission_mode_changed'; mode: string }
  | { type: 'compact_started'; triggerSource: string; estimatedBefore: number; preflight: number }
  | { type: 'compact_failed' | 'recovery_exhausted' | 'save_failed' }
  | ({ type: 'compact_notice' } & CompactOccurredReport)
  | ({ type: 'turn_summary' } & TurnSummary)
  | { type: 'llm_status'; phase: 'fallback'; from: string; to: string; reason: string }
  | { type: 'llm_status'; phase: 'retry'; attempt: number; maxAttempts: number }
  | { type: 'guidance_injected'; text: string; messageId: string; subAgentReport?: { title?: string } }
  | { type: 'guidance_dropped'; text: string }
  | { type: 'suggested_replies'; reply: string }
  | { type: 'redact_notice'; count: number; byKind: Record<string, number> }
  | { type: 'done'; projectWorkRevoked?: true; route?: 'command' };

/** Streams of one conversation carry rising ids. The notice of a redaction, sent before its turn, carries none. */
export type ChatStreamFrame = Frame & { streamId?: number };
export type ChatStreamFrameOf<Type extends Frame['type']> = Extract<ChatStreamFrame, { type: Type }>;

/** Another model took over. Travels on a channel of its own. */
export interface ChatFallbackNotice {
  from: string;
  to: string;
  streamId?: number;
}
