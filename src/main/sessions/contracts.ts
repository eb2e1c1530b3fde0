import type {
  ChatMessage,
  OutputCaptureMeta,
  ToolResultMessage,
  ToolResultTruncation,
} from '../../shared/chat-message.ts';
import type { SessionSearchHit, SessionSearchOptions } from './search-index.ts';

// What a session store asks of the modules beside it. Each may be absent: a store without them keeps every conversation
// whole, it only keeps long results in the transcript itself and finds nothing by its text.

export interface ToolResultArtifact {
  toolUseId: string;
  toolName?: string;
  content: string;
  truncated: ToolResultTruncation;
  sha256: string;
  createdAt: string;
}

/** The output of a running program on its way to a file. */
export interface ToolOutputCaptureHandle {
  readonly captureId: string;
  /** False asks the program to pause until `waitForDrain` answers. */
  append(bytes: Uint8Array): boolean;
  waitForDrain(): Promise<void>;
  finish(interrupted?: boolean): Promise<OutputCaptureMeta>;
  /** No message will refer to it. */
  abandon(): void;
}

/** Long results and captured output, which lie beside the transcript. */
export interface SessionArtifacts {
  /** False when the text is too long to be kept. */
  writeToolResultArtifact(sessionId: string, row: ToolResultMessage, truncated: ToolResultTruncation): boolean;
  loadToolResultArtifact(sessionId: string, toolUseId: string): ToolResultArtifact | null;
  toolResultArtifactKey(toolUseId: string): string;
  cleanupToolResultArtifacts(sessionId: string, keep: ReadonlySet<string>): void;

  startToolOutputCapture(sessionId: string, toolUseId: string): ToolOutputCaptureHandle;
  validateReference(sessionId: string, toolUseId: string, capture: OutputCaptureMeta): boolean;
  loadToolOutputArtifact(sessionId: string, toolUseId: string, capture: OutputCaptureMeta): string | null;
  /** The saved file refers to these captures; any other one that no saved file refers to may go. */
  cleanupToolOutputArtifacts(sessionId: string, keep: ReadonlySet<string>): void;
  /** Output that the messages refer to is copied, so that a fork can read it too. */
  copyToolOutputArtifacts(sourceId: string, targetId: string, messages: readonly ChatMessage[]): void | Promise<void>;
  /** A snapshot refers to them from now on. */
  markCapturesPublished(sessionId: string, captureIds: ReadonlySet<string>): void;
}

/** Its failures are its own: what it holds can always be made again from the transcripts. */
export interface SessionSearch {
  searchSessions(text: string, options?: SessionSearchOptions): SessionSearchHit[];
  indexSessionForSearch(sessionId: string, messages: readonly ChatMessage[]): void;
  deleteSessionFromSearchIndex(sessionId: string): void;
  /** The one operation that throws: a search must not go on naming a project that was removed. */
  repairAllSessionSearchRowsForProjectDetach(): void | Promise<void>;
  /** For the start: what is missing is added while the application runs. */
  verifyOrRebuildSearchIndex(): Promise<void>;
  closeSearchIndex(): void;
}

/** The forms of ids that tie a session to a peer's agent. */
export interface WireBindingRules {
  isValidHandlerId(value: string): boolean;
  isValidInternalOrigin(value: string): boolean;
}
