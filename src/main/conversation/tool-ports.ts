import type { ChatMessageMeta, OutputCaptureMeta, ToolResultImage, WireToolCall } from '../../shared/chat-message.ts';
import type { PermissionReviewStatus, TurnToolRef } from '../../shared/chat-stream-frame.ts';
import type { RemoteControllerAuthority } from '../../shared/remote-controller.ts';
import type { TurnInputOrigin } from '../../shared/turn-event.ts';
import type { ToolSchemaEntry } from '../models/provider.ts';
import type { AuthorizationRequiredState } from '../permissions/authorization-required.ts';
import type { RationaleCoordinatorPort, RationaleRequiredControl } from './rationale-ports.ts';
import type { ProjectContext } from './service-ports.ts';

// What the engine asks of the tools and of those who run them. It decides nothing about a call itself: a call goes
// to the executor, and what comes back goes into the history.
export type ToolUse = WireToolCall;

export interface ToolUseResult {
  tool_use_id: string;
  content: string;
  is_error: boolean;
  durationMs: number;
  executionPlan?: unknown;
  /** Only records that the host issued count; see `authorizationRequiredStateForOutput`. */
  authorizationRequired?: AuthorizationRequiredState;
  uiPayload?: unknown;
  outputArtifact?: OutputCaptureMeta;
  image?: ToolResultImage;
  cancelled?: boolean;
}

export interface ToolRecordView {
  readonly name: string;
  readonly description: string;
  readonly source: string;
  readonly category: string;
  readonly pluginId?: string;
  readonly mcpServerId?: string;
  readonly modelVisible?: boolean;
}

export interface ToolCatalogEntry {
  readonly name: string;
  readonly description: string;
  readonly source: string;
  readonly pluginId?: string;
  readonly mcpServerId?: string;
}

export interface TurnToolScope {
  activePluginIds: Set<string>;
  /** Deferred tools that were promoted into the model's sight. */
  activeToolNames: Set<string>;
  forcedToolNames: Set<string>;
  includeBuiltins: true;
  includeMcp: boolean;
  includeEgress: boolean;
  /** Plugin tools wait behind the catalogue instead of being offered at once. */
  deferral: boolean;
  turnOnlyPluginIds?: Set<string>;
}

export interface ToolRegistryPort {
  getModelVisibleTools(): readonly ToolRecordView[];
  getToolSchemasForScope(scope: TurnToolScope): ToolSchemaEntry[];
  getToolCatalogForScope(scope: TurnToolScope): readonly ToolCatalogEntry[];
  findByName(name: string): ToolRecordView | undefined;
  listAll(): readonly ToolRecordView[];
  createScopedView(names: readonly string[]): ToolRegistryPort;
}

export type ToolCallMeta = Pick<TurnToolRef, 'groupId' | 'toolUseId' | 'displayOrder'> &
  Partial<Pick<TurnToolRef, 'source' | 'category' | 'pluginId' | 'mcpServerId'>> & {
    executionPlan?: unknown;
    cancelled?: boolean;
    browserPreview?: { dataUrl: string; width: number; height: number };
  };

export interface ToolPermissionReview {
  status: PermissionReviewStatus;
  toolName: string;
  groupId: string;
  toolUseId: string;
  toolCategory?: string;
  source?: string;
  displayOrder?: number;
  verdictLevel?: 'low' | 'medium' | 'high';
  reason?: string;
  approvalPurpose?: string;
}

export interface ToolCallbacks {
  onToolStart?(name: string, input: unknown, meta: ToolCallMeta): void;
  onToolOutput?(name: string, text: string, meta: ToolCallMeta): void;
  onToolEnd?(
    name: string,
    result: string,
    isError: boolean,
    meta: ToolCallMeta,
    uiPayload: unknown,
    durationMs: number,
  ): void;
  onPermissionReview?(review: ToolPermissionReview): void;
}

/** On whose behalf a call runs, and what the user asked for: what permissions are decided by. */
export interface ToolPermissionContext {
  trustOrigin: TurnInputOrigin | 'unknown';
  headless?: boolean;
  approvalSurface?: 'unavailable';
  ownerUnattended?: boolean;
  remoteControllerAuthority?: RemoteControllerAuthority;
  otherPrincipal?: boolean;
  floor?: { code: string; reason: string };
  userIntent?: string;
  currentTaskStep?: string;
  additionalDirectories?: string[];
  getAdditionalDirectories?(): string[];
  onTurnDirectoryGrant?(directory: string): void;
  onSessionDirectoryGrant?(directory: string): void;
  allowedPluginIds?: ReadonlySet<string>;
}

/** A stored tool result with its whole text, for the tool that reads it piece by piece. */
export interface ToolResultForChunk {
  toolUseId: string;
  toolName?: string;
  content: string;
  isError?: boolean;
  meta?: ChatMessageMeta;
  outputArtifact?: OutputCaptureMeta;
  artifactReadUnavailable?: true;
}

/** Answers null for what it does not handle; the executor then fails the call closed. */
export type InterceptedMetaToolHandler = (toolUse: ToolUse) => Promise<ToolUseResult | null>;

export interface ToolExecuteOptions {
  sessionId: string;
  executionCwd?: string;
  abortSignal?: AbortSignal;
  callbacks?: ToolCallbacks;
  /** Hears each result as soon as its call ends, which may not be in the order of the calls. */
  onToolResult?(result: ToolUseResult): Promise<void> | void;
  permissionContext?: ToolPermissionContext;
  /**
   * What the running turn offers the model. A call of any other tool is refused. Callers of the host, which choose the
   * tool themselves, give none.
   */
  getOfferedToolNames?(): ReadonlySet<string>;
  approvalReasonPrefix?: string;
  overlayTriggerOrigin?: string;
  turnMessageId?: string;
  /** Only a turn that says it is not may write into the memory. */
  memoryWriteTainted?: boolean;
  memoryIncludeUnscoped?: boolean;
  /** Whose notes the turn may see, besides those that hold everywhere. */
  memoryProject?: ProjectContext;
  supportsA2AParentDelivery?: boolean;
  toolResultChunkReader?(toolUseId: string): Promise<ToolResultForChunk | null>;
  rationaleRuntime?: RationaleCoordinatorPort;
  interceptedMetaToolHandler?: InterceptedMetaToolHandler;
  rationaleResumeRuntime?: RationaleCoordinatorPort;
}

export type ConversationBatchOutcome =
  | { outcome: 'completed'; results: ToolUseResult[] }
  | { outcome: 'rationale-required'; completedResults: ToolUseResult[]; control: RationaleRequiredControl };

export interface ToolExecutorPort {
  executeConversationBatch(toolUses: ToolUse[], options: ToolExecuteOptions): Promise<ConversationBatchOutcome>;
  executeAll(toolUses: ToolUse[], options: ToolExecuteOptions): Promise<ToolUseResult[]>;
  executeSealedRationaleResume(resumeRequest: unknown, options: ToolExecuteOptions): Promise<ToolUseResult>;
}
