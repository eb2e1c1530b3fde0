import type { CompactionCheckpointMeta } from './chat-message.ts';

// What is kept about a conversation besides its messages, and how lists of conversations show it.

const SESSION_KINDS = ['main', 'routine', 'subagent'] as const;
export type SessionKind = (typeof SESSION_KINDS)[number];

export const isSessionKind = (value: unknown): value is SessionKind => SESSION_KINDS.some((kind) => kind === value);

/** The stores that keep conversations apart: those of the user, of the side chat and of sub-agents. */
export const SESSION_STORE_NAMES = ['main', 'side-chat', 'subagent'] as const;
export type SessionStoreName = (typeof SESSION_STORE_NAMES)[number];

const A2A_TASK_STATES = [
  'TASK_STATE_SUBMITTED',
  'TASK_STATE_WORKING',
  'TASK_STATE_INPUT_REQUIRED',
  'TASK_STATE_AUTH_REQUIRED',
  'TASK_STATE_COMPLETED',
  'TASK_STATE_CANCELED',
  'TASK_STATE_REJECTED',
  'TASK_STATE_FAILED',
] as const;
export type A2ATaskState = (typeof A2A_TASK_STATES)[number];

const TERMINAL_TASK_STATES = new Set<unknown>([
  'TASK_STATE_COMPLETED',
  'TASK_STATE_CANCELED',
  'TASK_STATE_REJECTED',
  'TASK_STATE_FAILED',
] satisfies A2ATaskState[]);

export const isA2ATaskState = (value: unknown): value is A2ATaskState =>
  A2A_TASK_STATES.some((state) => state === value);
export const isTerminalTaskState = (value: unknown): boolean => TERMINAL_TASK_STATES.has(value);

export const SESSION_TASK_STATUSES = ['pending', 'in_progress', 'completed'] as const;

/** One step of the list that an agent keeps of its work. */
export interface SessionTask {
  id: string;
  content: string;
  status: (typeof SESSION_TASK_STATUSES)[number];
}

/** What the agent works towards over several turns; at its ceiling it waits for the user to resume it. */
export interface SessionGoal {
  text: string;
  status: 'running' | 'paused' | 'complete';
  round: number;
  ceiling: number;
  createdAt: string;
  updatedAt: string;
}

export interface CompactionCheckpoint {
  id: string;
  triggeredAt: string;
  trigger: 'manual' | 'auto-compact';
  ctxUsageAtTrigger: number;
  summary: string | null;
  messageCountAtTrigger: number;
  compactNum?: CompactionCheckpointMeta['compactNum'];
}

export interface SessionMetadata {
  sessionKind?: SessionKind;
  routineId?: string;
  routineTitle?: string;
  routineFiredAt?: string;
  projectRoot?: string;
  projectName?: string;
  parentSessionId?: string;
  /** What was said before the first message that is left. */
  summaryPreamble?: string;
  checkpoints?: CompactionCheckpoint[];
  title?: string;
  branchedFromCompactNum?: number;
  branchedAt?: string;

  // sub-agents and side chats
  sourceTools?: string[];
  profileModel?: string;
  profileMode?: string;
  /** A session, or the item of the work board that the session was started for. */
  originSessionId?: string;
  a2aWireHandlerId?: string;
  a2aWireInternalOrigin?: string;
  originToolUseId?: string;
  spawnId?: string;
  subAgentTitle?: string;
  budgetResumeCount?: number;
  questionAnswerCount?: number;
  resumeCount?: number;
  cumulativeRounds?: number;
  subAgentTaskState?: A2ATaskState;
  subAgentSuspensionReason?: 'budget' | 'question';
  subAgentSuspensionPrompt?: string;

  tasks?: SessionTask[];
  goal?: SessionGoal;
  archivedAt?: string;
  unreadSince?: string;
  paneTabId?: string;
}

type ListedFields = Pick<
  SessionMetadata,
  | 'routineId'
  | 'routineTitle'
  | 'routineFiredAt'
  | 'projectRoot'
  | 'projectName'
  | 'originSessionId'
  | 'paneTabId'
  | 'branchedFromCompactNum'
  | 'branchedAt'
  | 'archivedAt'
  | 'unreadSince'
>;

export interface SessionListEntry extends ListedFields {
  id: string;
  modifiedAt: Date;
  sessionKind: SessionKind;
  title: string;
  preview: string;
  workBoardItemId?: number;
  parentSessionId?: string;
}

/** Each family opens in its own way. */
export type SessionFamily = 'main' | 'routine' | 'side-chat' | 'subagent' | 'work-board';

export interface SessionSidebarRow extends ListedFields {
  id: string;
  modifiedAt: string;
  title: string;
  preview?: string;
  sessionKind: SessionKind;
  family: SessionFamily;
  workBoardItemId?: number;
}

export interface SubAgentSessionRef {
  spawnId: string;
  childSessionId: string;
  title: string;
  modifiedAt: Date;
  taskState?: A2ATaskState;
  toolUseId?: string;
}

/** Which conversation the main chat opens with at the next start. */
export interface MainActiveSessionState {
  mainActiveMode: 'resume' | 'fresh';
  mainActiveSessionId: string | null;
  updatedAt: string;
}

export interface StarredMessage {
  id: string;
  sessionId: string;
  messageIndex: number;
  role: string;
  text: string;
  starredAt: string;
}
