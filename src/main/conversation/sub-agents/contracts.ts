import type { SubAgentSuspension } from '../../../shared/agent-spawn-frame.ts';
import type { A2ATaskState } from '../../../shared/session-rows.ts';
import type { TranscriptEntries } from '../../../shared/transcript-entries.ts';
import type { AuthorizationRequiredState } from '../../permissions/authorization-required.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import type { StagedQuestion } from './message-ports.ts';

// A conversation that works for another one. What its starter asks for, what is known of it while it works, and what
// comes back.

export type ToolScope = { kind: 'parent-all' } | { kind: 'deny-all' } | { kind: 'exactly'; names: readonly string[] };

export interface SubAgentSpawnSpec {
  /** Also names the child wherever it asks for approval. */
  title: string;
  instructions: string;
  toolScope: ToolScope;
  /** A conversation, or what stands for one that works for nobody's chat. */
  originSessionId: string;
  projectRoot?: string;
  projectName?: string;
  profileModel?: string;
  profileMode?: string;
  /** The profile that it works as, for hooks. */
  agentType?: string;
  maxRounds?: number;
  /** The parent does not wait for the result. */
  background?: boolean;
  spawnId?: string;
  /** The call that started it. */
  originToolUseId?: string;
  /** The task as the parent wrote it, shown beside the child's approvals. */
  parentAuthoredTask?: string;
}

export interface SubAgentActivity {
  childSessionId: string;
  entries: TranscriptEntries;
  toolCallCount: number;
  turnCount: number;
}

export interface SubAgentLifecycle {
  onLinked?(link: { childSessionId: string }): void;
  /** Whenever the transcript has changed. */
  onActivity?(activity: SubAgentActivity): void;
  /** The child is built; its turn begins. */
  onReady?(): void;
  onError?(message: string): void;
  onTerminal?(result: SubAgentTurnResult): void;
}

export interface SubAgentTurnResult {
  ok: boolean;
  summary: string;
  error?: string;
  childSessionId: string;
  toolCallCount: number;
  turnCount: number;
  entries: TranscriptEntries;
  stopReason?: string;
  authorizationRequired?: AuthorizationRequiredState;
  suspension?: SubAgentSuspension;
  incomplete?: true;
}

export type SubAgentRunStatus = 'running' | 'waiting' | 'done' | 'error' | 'interrupted';

export interface SubAgentRun {
  spawnId?: string;
  childSessionId: string;
  originSessionId?: string;
  title: string;
  status: SubAgentRunStatus;
  taskState: A2ATaskState;
  startedAt: string;
  updatedAt: string;
  toolCallCount: number;
  turnCount: number;
  entries: TranscriptEntries;
  summary?: string;
  error?: string;
  stopReason?: string;
  suspension?: SubAgentSuspension;
  /** Present while the run can be stopped. */
  abort?: (reason: Error) => void;
  onTerminal?: (result: SubAgentTurnResult) => void;

  /** The message that told the parent how the run ended. */
  terminalReport?: { messageId: string };
  /** The parent has asked for the outcome itself and need not hear it again. */
  terminalReportRead?: boolean;
  /** The end is being stored: nobody can cancel the run any more. */
  terminalCommitClaimed?: boolean;
  /** The run ended as its result says, and not as somebody had decided before. */
  terminalReportPublished?: boolean;
  cancellationPersistencePending?: boolean;
  /** Nothing on disk says whose child it is, so one report may name the parent from memory. */
  initialMetadataFailed?: boolean;
  ephemeralFallbackConsumed?: boolean;
  ephemeralParentDelivery?: EphemeralParentDelivery;
}

export interface EphemeralParentDelivery {
  parentSessionId: string;
  childSessionId: string;
  childTitle: string;
  messageId: string;
}

type Shown =
  | 'spawnId'
  | 'childSessionId'
  | 'title'
  | 'status'
  | 'taskState'
  | 'startedAt'
  | 'updatedAt'
  | 'toolCallCount'
  | 'turnCount'
  | 'entries'
  | 'summary'
  | 'error'
  | 'stopReason'
  | 'suspension';

export interface SubAgentRunSnapshot extends Pick<SubAgentRun, Shown> {
  pendingApproval?: unknown;
}

/** Ties a child to a peer's task: the agent that took it, and the origin that stands for the peer. */
export interface WireBinding {
  handlerId: string;
  internalOriginSessionId: string;
}

export interface QuestionWait {
  token: string;
  prompt: string;
  /** The question on its way to the parent; it counts once the child's own wait is stored. */
  stage?: StagedQuestion;
}

export interface ActiveChild {
  readonly childSessionId: string;
  readonly originSessionId: string;
  readonly loop: ConversationLoop;
  readonly background: boolean;
  readonly wireBinding?: WireBinding;
  questionWait?: QuestionWait;
}

/** How one run differs from that of a child that a conversation started. */
export interface SubAgentRunOptions {
  /** Its starter has stopped. */
  abortSignal?: AbortSignal;
  approvalReasonPrefix?: string;
  wireBinding?: WireBinding;
  /** Waited for before the first turn; when it fails, there is none. */
  onDurablyLinked?: (link: { childSessionId: string }) => unknown;
}
