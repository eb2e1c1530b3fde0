import type { TurnSummary } from './turn-summary.ts';

// One row of a conversation's history: what the engine appends, the session store keeps and a provider is
// sent. `meta` is the host's own margin and never leaves it. Rows are plain values; nobody changes one in place.
export type ChatMessage = UserMessage | AssistantMessage | ToolResultMessage;

export interface UserMessage {
  role: 'user';
  content: string | UserContentPart[];
  meta?: ChatMessageMeta;
}

export interface AssistantMessage {
  role: 'assistant';
  content: string;
  /** The reasoning text of the round, for people; a provider gets `thinkingBlocks`. */
  thought?: string;
  thinkingBlocks?: ThinkingBlock[];
  toolCalls?: ChatToolCall[];
  meta?: ChatMessageMeta;
}

export interface ToolResultMessage {
  role: 'tool_result';
  toolUseId: string;
  toolName?: string;
  content: string;
  isError?: boolean;
  image?: ToolResultImage;
  meta?: ChatMessageMeta;
}

export type UserContentPart =
  | { type: 'text'; text: string }
  | { type: 'image'; image: string; mimeType: string; width?: number; height?: number; bytes?: number }
  | { type: 'file'; data: string; mimeType: string };

/** Reasoning that the Claude protocol wants back unchanged, with its signature. */
export interface ThinkingBlock {
  thinking: string;
  signature: string;
}

/** A tool call as a provider sees it. */
export interface WireToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
}

export interface ChatToolCall extends WireToolCall {
  source?: string;
  category?: string;
  pluginId?: string;
  mcpServerId?: string;
}

/** `data` is plain Base64, without the data URL's head. */
export interface ToolResultImage {
  data: string;
  mimeType: string;
  width?: number;
  height?: number;
}

export interface ChatMessageMeta {
  messageId?: string;
  createdAt?: number;

  // user rows
  displayText?: string;
  importedTrigger?: {
    sessionId: string;
    source: string;
    prompt: string;
    summary: string;
    toolCallCount: number;
    importedAt: string;
  };
  resumesInterruptedTurn?: true;
  subAgentReport?: { title?: string };
  compactBoundary?: true;
  compactNum?: number;
  removedCount?: number;
  boundary?: Record<string, unknown>;
  checkpointMeta?: CompactionCheckpointMeta;
  requestOnly?: true;
  requestOnlyParts?: number;

  // assistant rows
  turnSummary?: TurnSummary;
  systemNotice?: string;
  interrupted?: true;
  interruptedBy?: 'host-exit';

  // tool results
  toolDisplay?: ToolDisplay;
  permissionReview?: {
    status: 'reviewing' | 'needs_approval' | 'auto_approved' | 'failed';
    verdictLevel?: 'low' | 'medium' | 'high';
    reason?: string;
  };
  truncated?: ToolResultTruncation;
  outputArtifact?: OutputCaptureMeta;
  outputArtifactUnavailable?: true;
  artifactUnavailable?: { reason: 'artifact-too-large'; maxBytes: number };
  serializedStub?: true;
  /** On a boundary row the time of the compaction; on a tool result the time it was marked stale. */
  compactedAt?: string;
}

export interface CompactionCheckpointMeta {
  removedMessages: number;
  freedTokens: number;
  compactNum?: number;
  trigger?: string;
  compactStatus?: string;
  summary?: string;
  truncatedDir?: string;
  contextTokensAfter?: number;
}

export interface ToolDisplay {
  cancelled?: true;
  durationMs?: number;
  source?: string;
  category?: string;
  pluginId?: string;
  mcpServerId?: string;
  uiPayload?: unknown;
}

/** Lines and tokens are -1 when the text was too long to count. */
export interface ToolResultTruncation {
  originalLines: number;
  originalTokens: number;
  originalBytes: number;
  trimmedAt: string;
}

export type OutputCaptureReason = 'artifact-limit' | 'queue-limit' | 'session-limit' | 'write-failed' | 'interrupted';

export interface OutputCaptureMeta {
  version: 1;
  captureId: string;
  status: 'complete' | 'partial' | 'unavailable';
  reason?: OutputCaptureReason;
  capturedBytes: number;
  observedBytes: number;
  capturedChars: number;
  sha256?: string;
}
