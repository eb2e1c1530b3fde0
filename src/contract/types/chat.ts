// Channels of the main chat and its groups. The group's id is an argument of its own, never part of a request record.
import type { InputOrigin } from '../../shared/chat-origin.ts';
import type { ChatFallbackNotice, ChatStreamFrame } from '../../shared/chat-stream-frame.ts';
import type { StarredMessage } from '../../shared/session-rows.ts';
import type { TranscriptDisplayMessage } from '../../shared/transcript-display-message.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export type { TranscriptDisplayMessage } from '../../shared/transcript-display-message.ts';

/** The proof of a gesture as a bridge fills it in. The main process accepts it only when `userActivation` is true. */
export interface GestureProof {
  inputOrigin: 'user-keyboard';
  userActivation: boolean;
}

export interface ChatSendRequest {
  input: string;
  attachments: unknown;
  inputOrigin: InputOrigin;
  personaPromptId?: string;
  pluginPromptId?: string;
  sendRequestId?: string;
  /** One gesture stops the running turn and sends. */
  interrupt?: true;
  userActivation?: boolean;
}

/**
 * `childSessionId` is what getSubAgentTranscript takes to load this agent's messages, together
 * with the id of the conversation it came from.
 */
export interface RestoredSubAgent {
  spawnId: string;
  childSessionId: string;
  title: string;
  modifiedAt: string;
  taskState?: string;
  toolUseId?: string;
}

/**
 * Shared by ChatHistory and ChatSessionHistory, so one view can draw both a group's conversation
 * and one fetched by its id.
 */
export interface ConversationForDisplay {
  sessionKind: string;
  sessionTitle?: string;
  routineId?: string;
  routineTitle?: string;
  projectRoot?: string;
  projectName?: string;
  restoredSubAgents: RestoredSubAgent[];
  messages: TranscriptDisplayMessage[];
}

/** What the round that streams has said so far. It is no message yet. */
export interface RunningTurn {
  streamId: number;
  text: string;
  thought: string;
}

export type ChatHistory = ConversationForDisplay & {
  sessionId: string;
  projectIsDefault?: true;
  runningTurn?: RunningTurn;
};
/**
 * Check `ok` before reading anything but `messages`. The failure carries an empty `messages` too,
 * so a list can be drawn from either case, but only the success says what kind of conversation it
 * is.
 */
export type ChatSessionHistory =
  | (ConversationForDisplay & { ok: true; routineFiredAt?: string; preambleChars: number })
  | { ok: false; messages: [] };

/**
 * The mode and the session id aren't tied by the type: 'resume' with a null id compiles, so a
 * reader checks both. The whole state may also be null in the answer of mainActiveState.
 */
export interface MainActiveState {
  mainActiveMode: 'resume' | 'fresh';
  mainActiveSessionId: string | null;
  updatedAt: string;
}

export interface ShellTask {
  shellId: string;
  command: string;
  /**
   * Either form may come, so bring both to one kind before sorting or subtracting.
   */
  startedAt: string | number;
  status: string;
  backgrounded: boolean;
  /**
   * This flag and the next match the actions 'background' and 'stop' of controlShellTask.
   */
  canBackground: boolean;
  canStop: boolean;
  output: string;
  outputTruncated: boolean;
}

export interface TurnReviewHunk {
  id: string;
  oldText: string;
  newText: string;
  oldStartLine: number;
  newStartLine: number;
  startLine: number;
  endLine: number;
}

export interface TurnReviewFile {
  path: string;
  bytes: number;
  lineCount: number;
  added: number;
  removed: number;
  operation: 'create' | 'delete' | 'modify';
  /**
   * `added` and `removed` are required numbers and hold something even when the counts aren't
   * known. Look here first, or a 0 may be shown as if nothing had changed.
   */
  countsKnown: boolean;
  referenceable: boolean;
  hunks: TurnReviewHunk[];
}

/** What the latest turn changed in files. */
export interface TurnReview {
  sessionId: string;
  turnId: string;
  workspaceRoot: string;
  files: TurnReviewFile[];
}

export type RewindMode = 'conversation' | 'code' | 'both';
export type ChatExportFormat = 'markdown' | 'json';

export interface CustomCommand {
  name: string;
  argumentHint?: string;
  description?: string;
  scope: string;
}

export interface CheckpointBranch {
  newSessionId: string;
  lastMessageRole: string;
  /** The branch ends with a message of the user that nobody answered yet. */
  shouldAutoContinue: boolean;
  /**
   * Handed back in a ContinueLastUserRequest together with `newSessionId`, in place of a gesture.
   * When it is absent, the variant with an `intent` is the one left.
   */
  branchContinuation?: unknown;
}

/** Either a gesture, or the grant that came with a new branch. */
export type ContinueLastUserRequest =
  | { sessionId: string; intent: GestureProof }
  | { sessionId: string; branchContinuation: unknown };

/**
 * A labelled tuple, spread into the argument lists below. The id lands where the tuple is spread,
 * and that place differs between channels: first in compact, second in send, third in editResend.
 */
type Group = [chatGroupId: string];

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.chat.listCustomCommands]: { args: Group; answer: { commands: CustomCommand[] } };
    [CHANNELS.chat.groupRelease]: { args: Group; answer: unknown };
    [CHANNELS.chat.send]: {
      args: [request: ChatSendRequest, ...Group];
      /**
       * An open record: each field is `unknown` and has to be narrowed before use.
       */
      answer: IpcResult<{ [field: string]: unknown }>;
    };
    [CHANNELS.chat.guide]: {
      /**
       * `inputOrigin` tells the two origins apart: 'user-keyboard' comes with `userActivation`,
       * 'app-emitted' with `appSource`.
       */
      args: [input: string, ...Group, origin: GestureProof | { inputOrigin: 'app-emitted'; appSource: unknown }];
      answer: IpcResult;
    };
    [CHANNELS.chat.new]: { args: [options: { projectRoot?: string } | undefined, ...Group]; answer: IpcResult };
    [CHANNELS.chat.sessions]: { args: [query: unknown]; answer: unknown };
    [CHANNELS.chat.getHistory]: { args: Group; answer: ChatHistory };
    [CHANNELS.chat.mainActiveState]: { args: []; answer: MainActiveState | null };
    [CHANNELS.chat.sessionHistory]: { args: [sessionId: string]; answer: ChatSessionHistory };
    [CHANNELS.chat.editResend]: {
      args: [messageId: string, newText: string, ...Group, proof: GestureProof];
      answer: IpcResult<{ [field: string]: unknown }>;
    };
    [CHANNELS.chat.rewindTo]: {
      args: [messageId: string, ...Group, mode: RewindMode];
      answer: IpcResult<{ text: string; personaPromptId?: string }>;
    };
    [CHANNELS.chat.getTurnReview]: {
      /**
       * The session id comes before the group here but after it in listShellTasks and
       * controlShellTask. Both are strings, so the compiler won't notice a swap.
       */
      args: [expectedSessionId: string, ...Group];
      answer: IpcResult<{ review: TurnReview }>;
    };
    [CHANNELS.chat.fork]: {
      args: [messageId: string, ...Group];
      /**
       * One flat record and no union, so checking `ok` doesn't narrow `sessionId`; test it for
       * null as well.
       */
      answer: { ok: boolean; sessionId: string | null; error?: string };
    };
    [CHANNELS.chat.continueLastUser]: {
      args: [request: ContinueLastUserRequest, ...Group];
      answer: IpcResult<{ [field: string]: unknown }>;
    };
    [CHANNELS.chat.retryEffort]: {
      args: [options: unknown, ...Group, proof: GestureProof];
      answer: IpcResult<{ [field: string]: unknown }>;
    };
    [CHANNELS.chat.export]: {
      args: [format: ChatExportFormat, sessionId: string | undefined];
      answer: IpcResult<{ filePath: string }, { canceled: true }>;
    };
    [CHANNELS.chat.sessionUpdate]: {
      args: [change: { sessionId: string; title?: string; archived?: boolean; unread?: boolean }];
      answer: IpcResult;
    };
    [CHANNELS.chat.sessionDelete]: {
      args: [request: { sessionId: string }];
      answer: IpcResult<{ wasLoaded: boolean }, { canceled: true }>;
    };
    [CHANNELS.chat.import]: { args: []; answer: IpcResult<{ sessionId: string }, { canceled: true }> };
    /**
     * `focus` may be undefined but isn't optional: the caller passes it explicitly.
     */
    [CHANNELS.chat.compact]: { args: [...Group, focus: string | undefined]; answer: unknown };
    [CHANNELS.chat.sessionResume]: {
      args: [sessionId: string, ...Group];
      answer: IpcResult<object, { holderChatGroupId: string }>;
    };
    /**
     * Neither this answer nor that of branchFromCheckpoint has an `ok`: `'error' in answer` tells
     * a failure.
     */
    [CHANNELS.chat.enterCheckpointView]: {
      args: [request: { sessionId: string; compactNum: number }, ...Group];
      /** The messages are those of then, where they were kept. */
      answer: { messageIndexAtCreation: number; messages?: TranscriptDisplayMessage[] } | { error: string };
    };
    [CHANNELS.chat.exitCheckpointView]: { args: Group; answer: unknown };
    [CHANNELS.chat.branchFromCheckpoint]: {
      args: [request: { sessionId: string; compactNum: number; intent: GestureProof }, ...Group];
      answer: CheckpointBranch | { error: string };
    };
    [CHANNELS.chat.abort]: { args: Group; answer: unknown };
    [CHANNELS.chat.listShellTasks]: { args: [...Group, expectedSessionId: string]; answer: ShellTask[] };
    [CHANNELS.chat.controlShellTask]: {
      args: [...Group, expectedSessionId: string, action: 'background' | 'stop', shellId: string | undefined];
      answer: IpcResult;
    };
    [CHANNELS.chat.getVerbatimToolResult]: {
      args: [request: { sessionId: string; toolUseId: string }, ...Group];
      answer: { content: string } | null;
    };
    [CHANNELS.chat.getSubAgentTranscript]: {
      args: [request: { originSessionId: string; childSessionId: string; scope?: 'sidebar' }, ...Group];
      answer: IpcResult<{ [field: string]: unknown }>;
    };
    /**
     * Compare the answer with null and not by the length of its texts, because an empty `before`
     * or `after` is a valid string.
     */
    [CHANNELS.chat.getWriteDiff]: {
      args: [request: { sessionId: string; toolUseId: string }];
      answer: { before: string; after: string } | null;
    };
    [CHANNELS.starred.list]: { args: []; answer: StarredMessage[] };
    [CHANNELS.starred.add]: {
      /**
       * The caller sends these four fields; the answer is the complete record.
       */
      args: [entry: Pick<StarredMessage, 'sessionId' | 'messageIndex' | 'role' | 'text'>];
      answer: StarredMessage;
    };
    [CHANNELS.starred.remove]: { args: [entry: { id: string }]; answer: unknown };
  }
  interface EventMap {
    /**
     * One channel carries the frames of all groups, so a listener compares `chatGroupId` with its
     * own before it uses a frame.
     */
    [CHANNELS.chat.stream]: ChatStreamFrame & { chatGroupId: string };
    [CHANNELS.chat.fallback]: ChatFallbackNotice & { chatGroupId: string };
  }
}
