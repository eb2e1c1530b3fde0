import type { PermissionReviewStatus } from './chat-stream-frame.ts';
import type { TurnSummary } from './turn-summary.ts';

// A conversation as a person sees it: what was said, thought, called and reviewed, oldest first. Windows build the list
// of their chats, the main process that of each sub-agent. Nobody changes an entry or a list in place: a changed entry
// is a new record, so that a view sees by identity what it must draw again.
export type TranscriptEntry =
  | UserEntry
  | ImportedTriggerEntry
  | AssistantEntry
  | ReasoningEntry
  | ToolGroupEntry
  | PermissionReviewEntry
  | CheckpointEntry
  | { readonly kind: 'context_usage'; readonly tokensIn: number; readonly source: 'compact-estimate' }
  | TurnSummaryEntry
  | AskUserAnswerEntry
  | { readonly kind: 'system'; readonly text: string };

export type TranscriptEntries = readonly TranscriptEntry[];
export type TranscriptEntryOf<Kind extends TranscriptEntry['kind']> = Extract<TranscriptEntry, { kind: Kind }>;

/** How a message came into a chat that was not idle: "queue" also marks guidance, "sub-agent" a sub-agent's report. */
export type InjectHint = 'interrupt' | 'queue' | 'sub-agent';

export interface UserEntry {
  readonly kind: 'user';
  readonly text: string;
  readonly createdAt?: number;
  readonly messageId?: string;
  /** The host has not confirmed the message yet. */
  readonly awaitingHostId?: true;
  /** Names the send that the entry stands for while the host has not confirmed it. */
  readonly sendRequestId?: string;
  readonly injectHint?: InjectHint;
  readonly subAgentTitle?: string;
  readonly resumesInterruptedTurn?: true;
  readonly restored?: true;
}

export interface ImportedTriggerEntry {
  readonly kind: 'imported_trigger';
  readonly sessionId: string;
  readonly source: string;
  readonly prompt: string;
  readonly summary: string;
  readonly toolCallCount: number;
  readonly importedAt: string;
}

export interface AssistantEntry {
  readonly kind: 'assistant';
  readonly text: string;
  readonly streaming: boolean;
  /** "status" is a passing line of the provider, "work" the text of a round that did not end the turn. */
  readonly phase?: 'status' | 'work' | 'final';
  readonly route?: string;
  readonly createdAt?: number;
  readonly messageId?: string;
  readonly systemNotice?: string;
  readonly noticePaneTabId?: string;
  readonly terminalError?: true;
  readonly interrupted?: true;
  readonly interruptedBy?: 'host-exit';
  readonly restored?: true;
}

export interface ReasoningEntry {
  readonly kind: 'reasoning';
  readonly text: string;
  readonly streaming: boolean;
  readonly createdAt?: number;
  readonly lastDeltaAt?: number;
  readonly durationMs?: number;
}

export interface ToolGroupEntry {
  readonly kind: 'tool_group';
  readonly groupId: string;
  /** Rounds with nothing shown between them share one entry. */
  readonly groupIds: readonly string[];
  readonly status: 'running' | 'done';
  readonly tools: readonly ToolRow[];
}

/** Where a tool comes from. */
export interface ToolOrigin {
  readonly source?: string;
  readonly category?: string;
  readonly pluginId?: string;
  readonly mcpServerId?: string;
}

export interface ToolOutcomeDetail {
  readonly executionPlan?: unknown;
  /** What the tool's own card shows. */
  readonly uiPayload?: unknown;
  readonly browserPreview?: { readonly dataUrl: string; readonly width: number; readonly height: number };
  readonly durationMs?: number;
}

export interface ToolRow extends ToolOrigin, ToolOutcomeDetail {
  readonly toolUseId: string;
  readonly name: string;
  readonly displayOrder: number;
  readonly status: 'running' | 'done' | 'error' | 'cancelled';
  readonly input?: unknown;
  readonly result?: string;
  /** Only while the tool runs, like `liveOutput`. */
  readonly startedAt?: number;
  readonly liveOutput?: string;
}

export interface PermissionReviewEntry {
  readonly kind: 'permission_review';
  readonly status: PermissionReviewStatus;
  readonly toolName: string;
  readonly groupId: string;
  readonly toolUseId: string;
  readonly displayOrder: number;
  readonly createdAt: number;
  readonly toolCategory?: string;
  readonly source?: string;
  readonly verdictLevel?: 'low' | 'medium' | 'high';
  readonly reason?: string;
  readonly approvalPurpose?: string;
}

export interface CheckpointEntry {
  readonly kind: 'checkpoint';
  readonly removedMessages: number;
  readonly freedTokens: number;
  readonly compactNum?: number;
  readonly trigger?: string;
  readonly compactStatus?: string;
  readonly summary?: string;
  readonly truncatedDir?: string;
}

export type TurnSummaryEntry = Readonly<TurnSummary> & { readonly kind: 'turn_summary' };

export interface AskUserAnswerEntry {
  readonly kind: 'ask_user_answer';
  readonly sourceToolUseId: string;
  readonly rows: readonly { readonly label: string; readonly value: string }[];
  readonly dismissed?: true;
}

/** A turn is the run of entries behind one of these. */
export const isTurnBoundary = (entry: TranscriptEntry): entry is UserEntry | ImportedTriggerEntry =>
  entry.kind === 'user' || entry.kind === 'imported_trigger';

/** Where the current turn begins: behind the last boundary. */
export const currentTurnStart = (entries: TranscriptEntries): number => entries.findLastIndex(isTurnBoundary) + 1;

export interface FoundEntry<Kind extends TranscriptEntry['kind']> {
  at: number;
  entry: TranscriptEntryOf<Kind>;
}

export function findLastEntry<Kind extends TranscriptEntry['kind']>(
  entries: TranscriptEntries,
  kind: Kind,
  matches: (entry: TranscriptEntryOf<Kind>) => boolean,
  from = 0,
): FoundEntry<Kind> | undefined {
  for (let at = entries.length - 1; at >= from; at -= 1) {
    const entry = entries[at]!;
    if (entry.kind === kind && matches(entry as TranscriptEntryOf<Kind>)) {
      return { at, entry: entry as TranscriptEntryOf<Kind> };
    }
  }
  return undefined;
}
