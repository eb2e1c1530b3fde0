import type { Tracer } from '@opentelemetry/api';
import type { ChatMessage, UserContentPart } from '../../shared/chat-message.ts';
import type { CompactOccurredReport } from '../../shared/chat-stream-frame.ts';
import type { UserKeyboardIntentToken } from '../../shared/chat-origin.ts';
import type { RemoteControllerAuthority } from '../../shared/remote-controller.ts';
import type { LoopDecision, ModelStatus, TurnInputOrigin } from '../../shared/turn-event.ts';
import type { TurnSummary } from '../../shared/turn-summary.ts';
import type { ToolSchemaEntry } from '../models/provider.ts';
import type { LoopProviderDeps } from '../models/provider-loop.ts';
import type { AuthorizationRequiredState } from '../permissions/authorization-required.ts';
import type { RationaleContracts, RationaleCoordinatorPort, RationaleCoordinatorRequest } from './rationale-ports.ts';
import type {
  ApprovalGatePort,
  ApprovalSurfaceOperation,
  AuditLoggerPort,
  EngineSettings,
  MemoryPort,
  PermissionManagerPort,
  PluginRuntimePort,
  PostTurnPort,
  RolePrompt,
  ScriptHooksPort,
  StepTracer,
  SystemPromptPort,
  TurnJournalPort,
  TurnToolCall,
  WorkloadBrokerPort,
} from './service-ports.ts';
import type { ToolCallbacks, ToolExecutorPort, ToolRegistryPort } from './tool-ports.ts';

export type * from './rationale-ports.ts';
export type * from './service-ports.ts';
export type * from './tool-ports.ts';

// What a conversation is built from, what starts a turn in it, and what comes back. Types alone, so that everybody
// around the engine can name them without loading it.

/**
 * A subsystem that needs a service of its own from the loop's owner adds it here from its own file by declaration
 * merging. Everything but the settings may be absent.
 */
export interface ConversationLoopDeps extends Omit<LoopProviderDeps, 'settingsService'> {
  settingsService: EngineSettings;
  systemPromptBuilder?: SystemPromptPort;
  postTurnHookChain?: PostTurnPort;
  memoryManager?: MemoryPort;
  createTurnJournal?: (sessionId: string, history: TurnHistory) => TurnJournalPort;
  /** Notes which files the turn changes, so that they can be restored; the id is that of the turn's user row. */
  settleTurnCheckpoint?: <T>(turn: { sessionId: string; messageId: string }, run: () => Promise<T>) => Promise<T>;

  toolRegistry?: ToolRegistryPort;
  createToolExecutor?: (deps: ConversationLoopDeps) => ToolExecutorPort;
  scriptHookManager?: ScriptHooksPort;
  pluginRuntime?: PluginRuntimePort;
  workloadBroker?: WorkloadBrokerPort;

  permissionManager?: PermissionManagerPort;
  approvalGate?: ApprovalGatePort;
  auditLogger?: AuditLoggerPort;
  /** The host has nobody to show an approval to. */
  approvalSurface?: 'unavailable';
  updateApprovalSurface?: (operation: ApprovalSurfaceOperation) => void;
  endSessionScopedPermissions?: (sessionId: string) => void;
  broadcastPermissionConfigChanged?: () => void;

  rationaleContracts?: RationaleContracts;
  rationaleCoordinatorFactory?: (request: RationaleCoordinatorRequest) => Promise<RationaleCoordinatorPort | null>;
  closeRationaleSession?: (sessionId: string) => void;

  tracer?: Tracer;
  createStepTracer?: (sessionId: string, tracer?: Tracer) => StepTracer;

  authorizeProject?: (root: string, name?: string) => AuthorizedProject | undefined;
  getDefaultProject?: () => AuthorizedProject | undefined;
  isDefaultProjectRoot?: (root: string) => boolean;
  additionalDirectories?: readonly string[];
  getAdditionalDirectories?: () => readonly string[];

  /** When present, no other plugin may be active. */
  allowedPluginIds?: ReadonlySet<string>;
  forcedActivePluginIds?: ReadonlySet<string>;
  forcedActiveToolNames?: ReadonlySet<string>;

  headless?: boolean;
  /** A routine closes its answer with a summary for its own records, which people don't see. */
  stripRoutineSummary?: boolean;
  supportsA2AParentDelivery?: boolean;
  sessionHeldElsewhere?: (sessionId: string) => boolean;
}

export interface AuthorizedProject {
  projectRoot: string;
  projectName?: string;
  isDefault?: boolean;
}

/** The rows of a conversation as its journal sees them. */
export interface TurnHistory {
  getMessages(): ChatMessage[];
  setAppendObserver(observer: ((row: ChatMessage) => void) | null): void;
}

export type ChatAttachment = UserContentPart;

export interface TurnRunOptions {
  inputOrigin?: TurnInputOrigin;
  userKeyboardIntent?: UserKeyboardIntentToken;
  /** Its presence says that nobody watches the turn. */
  unattendedAuthority?: unknown;
  remoteControllerAuthority?: RemoteControllerAuthority;
  /** Names the other principal that started the turn; every approval of the turn begins with it. */
  approvalReasonPrefix?: string;
  originSource?: string;
  sessionIdOverride?: string;
  maxRounds?: number;
  attachments?: ChatAttachment[];
  displayText?: string;
  rolePrompt?: RolePrompt;
  resumesInterruptedTurn?: boolean;
  /** What the user typed, redacted as the input is; only with it can a risky call be justified. */
  requestAnchorRawIntent?: string;
  turnScopedPluginIds?: readonly string[];
  initialGuidance?: string;
  initialGuidanceDisplayText?: string;
  subAgentReport?: { title?: string };
  hostSubmitted?: boolean;
}

export interface TurnResult {
  text: string;
  toolCalls: TurnToolCall[];
  route: 'command' | 'general' | 'default';
  stopReason?: string;
  authorizationRequired?: AuthorizationRequiredState;
  projectWorkRevoked?: true;
}

export interface AssistantRoundReport {
  messageId: string;
  roundIndex: number;
  text: string;
  thought?: string;
  stopReason: string;
  hasToolCalls: boolean;
}

export interface CompactStartedReport {
  triggerSource: string;
  estimatedBefore: number;
  preflight: number;
}

/** How the parts of a turn report what they do. */
export interface TurnCallbacks extends ToolCallbacks {
  onUserMessage?(text: string, messageId: string): void;
  onTextDelta?(text: string): void;
  onReasoningDelta?(text: string): void;
  onAssistantRound?(round: AssistantRoundReport): void;
  onLlmStatus?(status: ModelStatus): void;
  onLlmFallback?(from: string, to: string): void;
  onPermissionModeChanged?(mode: string): void;
  onCompactStarted?(report: CompactStartedReport): void;
  onCompactOccurred?(report: CompactOccurredReport): void;
  onRecoveryExhausted?(): void;
  onGuidanceApplied?(guidance: { text: string; messageId: string; subAgentReport?: { title?: string } }): void;
  onGuidanceDropped?(text: string): void;
  onSuggestedReply?(reply: string): void;
  onUsage?(summary: TurnSummary): void;
  onDecision?(decision: LoopDecision): void;
  /** What was said is in memory alone. The next turn saves it too. */
  onSaveFailed?(): void;
  /** With the source "compaction" the turn goes on. */
  onError?(message: string, systemNotice?: string, classifierCategory?: string, source?: 'compaction'): void;
  onTurnComplete?(text: string): void;
}

export type GuidanceDisposition =
  | 'session-transition'
  | 'empty'
  | 'too-long'
  | 'no-active-turn'
  | 'queue-full'
  | 'queued';

export interface GuidanceOptions {
  approvalReasonPrefix?: string;
  source?: { kind: string; title?: string };
  displayText?: string;
  onInjected?(): void;
  onDropped?(reason: string): void;
}

export interface GuidanceItem extends GuidanceOptions {
  text: string;
  principal?: unknown;
}

/** Names the session and epoch that a change of session started from. While one is held, no turn starts. */
export interface SessionTransitionLease {
  readonly sessionId: string;
  readonly sessionEpoch: number;
  readonly reason: string;
}

export interface ProjectOptions {
  projectRoot?: string;
  projectName?: string;
  isDefault?: boolean;
}

export interface SessionResumeResult {
  ok: boolean;
  compacted: false;
  compactedAt: null;
  removedMessageCount: 0;
}

export interface SessionBranchResult {
  newSessionId: string;
  lastMessageRole: ChatMessage['role'] | null;
  shouldAutoContinue: boolean;
}

export interface RootRevocationOptions {
  preserveRoots?: readonly string[];
}

export interface RootRevocationResult {
  sessionDirectoriesRemoved: number;
  turnDirectoriesRemoved: number;
  projectRebound: boolean;
}

/** The request that the history as it stands would make; each estimate looks at the history anew. */
export interface RequestProjectionContext {
  systemPrompt: string;
  toolSchemas: ToolSchemaEntry[];
  estimateCurrent(): number;
}

export interface ManualCompactOptions extends Pick<TurnCallbacks, 'onCompactStarted' | 'onCompactOccurred'> {
  focus?: string;
}

export interface ManualCompactResult {
  compacted: boolean;
  compactedAt: string | null;
  summary: string;
  removedMessageCount: number;
}

export interface PreflightOptions {
  forceReason?: 'rate-limit';
  /** In the middle of a turn whole tool rounds are the units that may go. */
  intraTurn?: boolean;
}
