import type { ShellTask } from '../../../contract/types/chat.ts';
import type { AppWindow } from '../../../desktop/types.ts';
import type { AskUserQuestionRequest } from '../../../shared/ask-user-question.ts';
import type { ConversationCommandPort } from '../../conversation/chat-service/command-port.ts';
import type { ChatServiceContext, Refusal, SubAgentRunnerPort } from '../../conversation/chat-service/contracts.ts';
import type { ChatSessionsContext } from '../../conversation/chat-service/session-row-reader.ts';
import type { ConversationLoop } from '../../conversation/conversation-loop.ts';
import type { ConversationSurfaceRuntime } from '../../conversation/events/surface-runtime.ts';
import type { SessionGoalStore } from '../../sessions/session-goals.ts';
import type { Ipc, IpcNeeds } from '../handle.ts';
import type { MessageSender } from '../messages.ts';

type Awaitable<T> = T | Promise<T>;

/** The page of a window, as the messages name it that come from there. */
export type WindowContents = MessageSender['contents'];

// What the conversations of windows are served with. Whatever is optional belongs to a subsystem that a host may lack;
// its requests are then refused, or answered with nothing.
export interface ChatDomainContext
  extends
    Pick<Ipc, 'handle'>,
    Pick<IpcNeeds, 'getAppWindows'>,
    Omit<ChatServiceContext, 'chatGroupId' | 'getSubAgentRunner'>,
    Omit<ChatSessionsContext, 'getSubAgentRunner'> {
  readonly conversationSurfaceRuntime?: ConversationSurfaceRuntime;
  readonly conversationCommandPort?: ConversationCommandPort;
  readonly resolveChatGroupLoop?: (key: string) => ConversationLoop;
  readonly releaseChatGroupLoop?: (key: string) => Promise<void>;
  readonly sessionGoalStore?: SessionGoalStore;
  readonly desktop?: { getAppWindows(): readonly AppWindow[] };
  /** Cards of a session appear in the window that it is attached to, and only there can they be answered. */
  readonly updateApprovalSurface?: (operation: {
    kind: 'attach';
    sessionId: string;
    surface: WindowContents | null;
  }) => void;
  readonly getSubAgentRunner?: () => (SubAgentRunnerPort & Partial<SubAgentTranscriptsPort>) | null | undefined;
  readonly askUserQuestionGate?: AskUserQuestionGatePort;
  readonly writeDiffs?: WriteDiffsPort;
  readonly shellTasks?: ShellTasksPort;
  readonly restoreCodeCheckpoint?: RestoreCodeCheckpoint;
}

export interface SubAgentTranscriptsPort {
  isPersistedSpawnOfOrigin(originSessionId: string, childSessionId: string): Awaitable<boolean>;
  getPersistedTranscript(request: {
    originSessionId: string;
    childSessionId: string;
  }): Awaitable<{ ok: true; [field: string]: unknown } | Refusal>;
}

export interface QuestionAnswer {
  choice?: string;
  choices?: string[];
  freeText?: string;
}

export interface AskUserQuestionGatePort {
  /** Who asks is told when a request ends, too. */
  listPending(contents: WindowContents): AskUserQuestionRequest[];
  resolve(response: { requestId: string; answers?: QuestionAnswer[]; dismissed: boolean }): boolean;
}

/** Both texts of a file that a tool wrote, where they are too long for the transcript. */
export interface WriteDiffsPort {
  isSafeId(id: string): boolean;
  read(sessionId: string, toolUseId: string): Awaitable<{ before: string; after: string } | null>;
}

export interface ShellTasksPort {
  listShellTasks(sessionId: string): Awaitable<ShellTask[]>;
  controlShellTask(
    sessionId: string,
    action: 'background' | 'stop',
    shellId?: string,
  ): Awaitable<{ ok: true; shellId: string } | Refusal>;
}

export type RestoreCodeCheckpoint = (
  sessionId: string,
  messageId: string,
  scope: () => { cwd: string; extraAllowedDirectories: string[] },
) => Promise<{ ok: true } | Refusal>;

export const appWindowOf = (
  { desktop }: Pick<ChatDomainContext, 'desktop'>,
  { id }: Pick<WindowContents, 'id'>,
): AppWindow | undefined => desktop?.getAppWindows().find(({ contents }) => contents.id === id);
