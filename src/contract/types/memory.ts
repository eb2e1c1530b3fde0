// Channels of memory.
import type { MemorySaveResultEvent } from '../../shared/memory-save-result.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/** Whose notes are meant. Without a project it is those that hold everywhere. */
export interface MemoryReadOptions {
  projectRoot?: string;
  projectName?: string;
  /** The project is that of the application itself, which also has the notes of no project. */
  includeUnscoped?: boolean;
}

export interface MemoryNote {
  filename: string;
  title: string;
  /** Begins with the title as a heading. */
  content: string;
  updatedAt: string;
  /** Files that the user put there have none of these. */
  id?: string;
  kind?: string;
  createdAt?: string;
  pinned?: boolean;
  /** A note of the application without a project holds everywhere. */
  projectRoot?: string;
  projectName?: string;
}

interface LearnedIn {
  sessionId: string;
  messageId?: string;
  title?: string;
}
export type MemoryOrigin<Found extends string = 'recorded'> =
  | { status: 'absent' }
  | ({ status: Found } & LearnedIn & { quote?: string })
  | ({ status: 'unavailable' } & LearnedIn);

export interface MemoryNoteSummary {
  id: string;
  kind?: string;
  origin: MemoryOrigin;
  useCount: number;
  lastUsedAt?: string;
  createdAt?: string;
  updatedAt?: string;
}

export interface MemoryScopeCounts {
  global: number;
  project: number;
  defaultProject: number;
  defaultProjectApplicable: boolean;
}

/** Old records were dropped, or some could not be read. */
interface Gaps {
  incomplete?: true;
  limited?: true;
}

export interface MemoryUse {
  at: string;
  sessionId: string;
  anchorMessageId?: string;
  title?: string;
  via: 'injected' | 'searched' | 'read';
}

export interface MemoryChange {
  at: string;
  op: 'created' | 'updated' | 'deleted';
  actor: 'user' | 'assistant' | 'capture';
  before?: string;
  after?: string;
  sessionId?: string;
}

export interface MemoryDetail {
  history: { entries: readonly MemoryChange[]; truncatedBefore?: string; historyIncomplete?: true };
  usage: { entries: readonly MemoryUse[] } & Gaps;
  origin: MemoryOrigin<'resolved'>;
}

/** A conversation, and where in it a search found its words. */
export interface MemorySession {
  sessionId: string;
  title?: string;
  timestamp: string;
  matchedMessage: string;
}

type Options = [options?: MemoryReadOptions];

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.memory.summariesGet]: {
      args: Options;
      answer: IpcResult<
        { notes: readonly MemoryNote[]; entries: readonly MemoryNoteSummary[]; scopeCounts: MemoryScopeCounts } & Gaps
      >;
    };
    [CHANNELS.memory.detailGet]: { args: [id: string, ...Options]; answer: IpcResult<MemoryDetail> };
    [CHANNELS.memory.entriesDelete]: {
      args: [filename: string, ...Options];
      answer: IpcResult<{ undoToken?: string }>;
    };
    [CHANNELS.memory.undo]: { args: [undoToken: string]; answer: IpcResult<{ undone: string; title: string }> };
    [CHANNELS.memory.entriesSearch]: {
      args: [query: string, ...Options];
      answer: IpcResult<{ notes: readonly MemoryNote[] }>;
    };
    [CHANNELS.memory.sessionsList]: { args: Options; answer: IpcResult<{ sessions: readonly MemorySession[] }> };
    [CHANNELS.memory.sessionsSearch]: {
      args: [query: string, ...Options];
      answer: IpcResult<{ sessions: readonly MemorySession[] }>;
    };
    /** The list of notes that every prompt begins with. */
    [CHANNELS.memory.indexGet]: { args: Options; answer: string };
    [CHANNELS.memory.indexUpdateIfUnchanged]: { args: [expected: string, next: string]; answer: IpcResult };
    [CHANNELS.memory.indexSectionsUpdate]: {
      args: [sections: { urgentMemory: string; references: string }];
      answer: IpcResult;
    };
    [CHANNELS.memory.agentsMdGet]: { args: []; answer: string };
    [CHANNELS.memory.agentsMdUpdate]: { args: [content: string]; answer: IpcResult };
    [CHANNELS.memory.userPrefsGet]: { args: []; answer: string };
    [CHANNELS.memory.userPrefsUpdate]: { args: [content: string]; answer: IpcResult };
    [CHANNELS.memory.userPrefsRefresh]: { args: []; answer: IpcResult };
    [CHANNELS.memory.longTermRefresh]: { args: []; answer: IpcResult };
  }
  interface EventMap {
    [CHANNELS.memory.saveResult]: MemorySaveResultEvent;
  }
}
