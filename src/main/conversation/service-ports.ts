/*
 * Declares the services the turn engine works with as narrow interfaces, so that it depends on
 * these shapes and not on the classes behind them. Before and during a turn they supply settings,
 * prompt, approvals, hooks and a journal; afterwards one large record of the turn goes to the
 * post-turn step, which hands back the messages to be kept. Most ports take the session id with
 * each call, which lets one object serve many sessions. There is no code here that runs, only
 * types.
 */
import type { ChatMessage, OutputCaptureMeta, ToolResultTruncation } from '../../shared/chat-message.ts';
import type { ModelUsage, TokenUsage } from '../../shared/turn-summary.ts';
import type { TurnUsageRecord } from '../../shared/subscription-runtimes.ts';
import type { TurnInputOrigin } from '../../shared/turn-event.ts';
import type { RouteListRefresh } from '../models/model-lists/refresh-route-list.ts';
import type { ModelRouteSettings } from '../models/provider-loop.ts';
import type { ChatSettings } from '../../shared/settings/chat.ts';
import type { TurnToolScope } from './tool-ports.ts';

// What the engine asks of the host's other services, and no more of them than it calls. All but the settings may be
// absent.
type Awaitable<T> = T | Promise<T>;

/**
 * The intersection joins the get signatures as overloads, so the section name decides the type of
 * the result. A new section needs its own signature here.
 */
export type EngineSettings = ModelRouteSettings &
  RouteListRefresh['settingsService'] & {
    get(section: 'chat'): ChatSettings;
    get(section: 'features'): { hostClassifiesRisk?: boolean };
  };

export interface ProjectContext {
  projectRoot?: string;
  projectName?: string;
}

export interface SessionStorePort {
  saveSession(sessionId: string, messages: ChatMessage[]): Promise<unknown>;
  /**
   * Null means that there is no output to give back, so callers must handle it. The result may
   * come directly or as a promise; awaiting it covers both.
   */
  loadToolOutputArtifact(sessionId: string, toolUseId: string, capture: OutputCaptureMeta): Awaitable<string | null>;
  loadToolResultArtifact(
    sessionId: string,
    toolUseId: string,
  ): Awaitable<{ toolUseId: string; toolName?: string; content: string; truncated?: ToolResultTruncation } | null>;
}

/** What a conversation remembers: itself, and what is known in all of them. */
export interface MemoryPort {
  readonly sessions: SessionStorePort;
  /**
   * The method itself is optional: test for it before calling.
   */
  listMemoryEntries?(
    scope: ProjectContext & { includeUnscoped?: boolean },
  ): readonly { title: string; filename: string }[];
}

/** Extends the transcript while the turn runs, so that a crash loses nothing that was seen. */
export interface TurnJournalPort {
  begin(): Promise<void>;
  /**
   * Takes a function and not the text, so the journal can fetch the newest state when it writes
   * instead of being handed a copy for each streamed piece.
   */
  notePartial(snapshot: () => { content: string; thought?: string }): void;
  /** The id of the row that the answer now streaming will become. */
  currentRoundRowId(): string;
  roundEnded(): unknown;
  end(): Promise<void>;
}

/**
 * The setters leave their mark on later calls: scope, session and role have to be set before build
 * is called for them to show in the prompt.
 */
export interface SystemPromptPort {
  setToolScope(scope: TurnToolScope | null): void;
  setActiveSessionId(sessionId: string | null): void;
  setActiveRolePrompt(role: RolePrompt | null): void;
  build(): string;
  /**
   * An implementation may answer at once or after a search, so the result has to be awaited.
   */
  buildTurnContext(
    query: string,
    turnSource: string | undefined,
    record?: TurnMemoryInjectionRecord,
  ): Awaitable<string>;
}

export interface RolePrompt {
  name: string;
  systemPromptAdd: string;
}

/** Keeps one turn from noting the same memory twice. */
export interface TurnMemoryInjectionRecord {
  /**
   * Shared and changed in place: the one who injects memories adds their ids here. The same object
   * must therefore be passed for the whole turn, and a new one for the next.
   */
  recorded: Set<string>;
  sessionId: string;
  anchorMessageId?: string;
}

/**
 * Everything the post-turn step learns about a finished turn. Fields typed as unknown are only
 * carried through and must be narrowed before use; the optional ones may be missing, such as the
 * token usage.
 */
export interface PostTurnInput extends ProjectContext {
  sessionId: string;
  messages: ChatMessage[];
  output: string;
  input: string;
  inputOrigin?: TurnInputOrigin;
  turnMessageId?: string;
  stopReason?: string;
  memoryCaptureTaint?: string[];
  toolCalls: TurnToolCall[];
  tokenUsage?: TokenUsage;
  usageByModel?: ModelUsage[];
  subscriptionUsage?: TurnUsageRecord[];
  toolExposure: unknown;
  vendorProvider?: string;
  vendorModel?: string;
  route: string;
  modelSettings?: unknown;
}

export interface TurnToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  isError: boolean;
  durationMs: number;
}

export interface PostTurnPort {
  /**
   * The messages returned are the ones to persist and may differ from those passed in. Since
   * isSaved is optional, its absence must not be read as a confirmed save.
   */
  run(input: PostTurnInput): Promise<{ messagesForPersistence: ChatMessage[]; isSaved?: boolean }>;
}

export interface PermissionManagerPort {
  clearUserOwnedSurfaceChoices(sessionId: string): void;
  /** The user themselves began a turn. */
  beginUserTurn?(sessionId: string): void;
}

export interface ApprovalGatePort {
  /**
   * The choice is an open string, so the compiler will not point out a value that a caller forgot
   * to handle.
   */
  requestAndWait(request: ApprovalRequestFields): Promise<{ choice: string; requestId: string }>;
  pendingSessionApproval?(sessionId: string): unknown;
}

export interface ApprovalRequestFields {
  id: string;
  category: 'tool';
  kind: 'tool';
  toolName: string;
  toolCategory: string;
  sessionId: string;
  args: unknown;
  reason: string;
  source: string;
  createdAt: number;
  trustOrigin: string;
  abortSignal?: AbortSignal;
}

/**
 * The kind decides which fields exist: only 'inherit' names a parent session, and 'attach' carries
 * a surface that can be nothing but null.
 */
export type ApprovalSurfaceOperation =
  | { kind: 'attach'; sessionId: string; surface: null }
  | { kind: 'inherit'; sessionId: string; parentSessionId: string }
  | { kind: 'release'; sessionId: string };

export interface AuditLoggerPort {
  log(row: { timestamp: string; sessionId: string; type: string; input?: string; output?: string }): void;
}

export interface ScriptHooksPort {
  /**
   * Returns a verdict that can deny the user's input, with an optional reason. The lifecycle call
   * below returns unknown, so its result offers no decision to act on.
   */
  runUserPromptSubmit(
    sessionId: string,
    trustOrigin: string,
    payload: { inputText: string; inputOrigin?: string; route?: string; classification?: string },
  ): Promise<{ decision: 'allow' | 'deny'; reason?: string }>;
  runLifecycleEvent(
    event: string,
    sessionId: string,
    trustOrigin: string,
    details: Record<string, unknown>,
  ): Awaitable<unknown>;
}

/**
 * Activation is kept per session: plugins are added one at a time and cleared all together.
 */
export interface PluginRuntimePort {
  listPluginIds(): readonly string[];
  isPluginEnabled(pluginId: string): boolean;
  setSessionActivated(sessionId: string, pluginId: string): void;
  clearSessionActivated(sessionId: string): void;
}

export interface WorkloadBrokerPort {
  /**
   * Undefined is a valid answer next to a state, so the result must be checked before its state is
   * read.
   */
  cleanupSession(sessionId: string): Promise<{ state: string } | undefined>;
}

/** Marks named steps of a turn in its trace. */
export interface StepTracer {
  step(name: string, details?: Record<string, unknown>): void;
}
