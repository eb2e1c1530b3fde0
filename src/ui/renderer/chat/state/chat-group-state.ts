import type { AskUserQuestionRequest } from '../../../../shared/ask-user-question.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import type { RestoredSubAgent } from '../../../../contract/types/chat.ts';
import type { UserIntentToken } from '../../../../bridge/globals.ts';
import type { SendOptions } from './chat-sends.ts';

export interface ChatProject {
  projectRoot?: string;
  projectName?: string;
}

export interface SideChatOfPane {
  readonly sessionId: string;
  /** Its tab is on screen. */
  readonly shown: boolean;
  readonly askQuestions: readonly AskUserQuestionRequest[];
}

/** What the rest of the window may know of the chat in a pane. */
export interface ChatGroupData {
  readonly entries: TranscriptEntries;
  readonly streaming: boolean;
  readonly askQuestions: readonly AskUserQuestionRequest[];
  /** The conversations of its sub-agents. */
  readonly childSessionIds: readonly string[];
  readonly sideChat: SideChatOfPane | null;
  readonly currentSessionId: string;
  /** The chat is not on screen, though its pane may be. */
  readonly hidden: boolean;
  readonly paneHidden: boolean;
  readonly currentSessionProject: ChatProject;
}

export interface ChatGroupActions {
  /** The question was answered or dismissed. */
  resolveAskQuestion(requestId: string): void;
  applyLoadedSession(entries: TranscriptEntries): void;
  applyInitialSession(entries: TranscriptEntries): void;
  clearForNewChat(): void;
  resetForNewSession(): void;
  restoreSubAgentSpawns(spawns: readonly RestoredSubAgent[]): void;
  /** Sends a message and waits for the end of its turn. */
  ask(text: string, userIntent?: UserIntentToken, options?: SendOptions): Promise<void>;
  loadSession(sessionId: string): Promise<boolean>;
  prefillComposer(text: string): void;
  /** Offers what an app proposed; nothing is sent before the user agrees. */
  stageAppMessage(text: string, appSource: string): void;
  appendSystemEntry(text: string): void;
  /** The draft goes into the composer of the new conversation. */
  startNewChat(project?: ChatProject, draft?: string): Promise<boolean>;
}

export type ChatGroupState = ChatGroupData & ChatGroupActions;
export type ChatGroupSnapshot = Readonly<ChatGroupState>;

export type ChatGroupTile = Readonly<
  Omit<ChatGroupData, 'entries' | 'currentSessionId' | 'currentSessionProject'> & {
    chatGroupId: string;
    sessionId: string;
  }
>;
