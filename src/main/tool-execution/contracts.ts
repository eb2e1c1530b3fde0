import type { ApprovalMemoryScope, ToolCategory, ToolSource } from '../../shared/approval.ts';
import type { ToolResultImage } from '../../shared/chat-message.ts';
import type { TrustOrigin } from '../../shared/chat-origin.ts';
import type { ToolExecuteOptions, ToolPermissionContext, ToolResultForChunk } from '../conversation/tool-ports.ts';
import type { PermissionContext as DecisionContext } from '../permissions/contracts.ts';
import type { ToolOutputCaptureHandle } from '../sessions/contracts.ts';
import type { PluginAuthLifecycle } from './decision/operation-grants.ts';

export type { ApprovalMemory, ApprovalMemoryScope, ToolCategory, ToolSource } from '../../shared/approval.ts';

export type {
  ConversationBatchOutcome,
  InterceptedMetaToolHandler,
  ToolCallMeta,
  ToolCatalogEntry,
  ToolResultForChunk,
  ToolUse,
  ToolUseResult,
} from '../conversation/tool-ports.ts';

// What a tool is, what it is given when it runs, and what it answers. Types alone: whoever writes a tool, decides about a
// call or hooks into one compiles against this file and loads nothing with it.

export type TrustLevel = 'high' | 'medium' | 'low';

/** A plain JSON object; what it must hold, each tool checks itself. */
export type ToolInput = Record<string, unknown>;

export interface ApprovalScopeContext {
  readonly cwd: string;
  readonly sessionId?: string;
}

export interface PluginGenerationRef {
  readonly pluginId: string;
  readonly generationId: string;
}

export interface OperationRule {
  readonly kind: 'read' | 'write';
  readonly appVisible: boolean;
  /** Judged as at least this, whatever else is known of it. */
  readonly minimumRisk: ToolCategory;
  /** A write may first need that its subject was read. */
  readonly requiresRead?: { readonly tool: string; readonly operations: readonly string[]; readonly maxAgeMs: number };
}

/** One plugin tool may offer several operations, each with its own rule. */
export interface OperationPolicy {
  readonly discriminant: string;
  readonly operations: Readonly<Record<string, OperationRule>>;
}

/** One version of one tool. It doesn't change once it is registered. */
export interface ToolRecord {
  readonly name: string;
  readonly description: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  /** The category of one call, where it depends on the input. Built-in tools only. */
  readonly categoryForInput?: (input: ToolInput) => ToolCategory;
  /** Built-in meta tools only: they need no rules. */
  readonly decisionOverride?: 'ask' | 'always-allow-with-audit';
  /** May run beside other such calls of the same answer. */
  readonly parallelSafe?: boolean;
  /** Its work must have settled before the call counts as cancelled. */
  readonly awaitCancellationSettlement?: boolean;
  readonly pluginId?: string;
  /** Every call holds a lease on this generation of the plugin. */
  readonly pluginGeneration?: PluginGenerationRef;
  readonly workerId?: string;
  readonly mcpServerId?: string;
  readonly mcpReadOnlyHint?: boolean;
  readonly mcpRuleIdentity?: { readonly tool: string; readonly nonDestructive: boolean };
  readonly operationPolicy?: OperationPolicy;
  /** An MCP App or a trusted panel may call it. */
  readonly appInvokable?: boolean;
  readonly requiresMcpScope?: true;
  /** Can reach any address, so that a turn without egress doesn't have it. */
  readonly arbitraryEgress?: true;
  /** How long a call may take, where the common ceiling doesn't fit. */
  readonly resolveHostCeilingMs?: () => number;
  /** False hides it from the model; apps may still call it. */
  readonly modelVisible?: boolean;
  /** The input fields that hold paths. */
  readonly pathFields?: readonly string[];
  readonly version: string;
  readonly approvalCacheKey?: (input: ToolInput, context: ApprovalScopeContext) => string;
  readonly approvalMemoryScope?: (
    input: ToolInput,
    context: ApprovalScopeContext,
  ) => ApprovalMemoryScope | null | undefined | Promise<ApprovalMemoryScope | null | undefined>;
  readonly toJsonSchema: () => Record<string, unknown>;
  readonly isReadOnly: (input: ToolInput) => boolean;
  readonly execute: (input: ToolInput, context: ToolExecutionContext) => Promise<ToolExecutionResult>;
}

export interface ToolExecutionResult {
  readonly output: string;
  readonly isError: boolean;
  /** Tools put `uiPayload`, `rawResult`, `backgrounded`, `shellId` and the like here. */
  readonly metadata?: Record<string, unknown>;
  readonly image?: ToolResultImage;
}

export type OutputCaptureFactory = () => ToolOutputCaptureHandle | undefined;

export interface ToolCallMetadata {
  readonly sessionId?: string;
  readonly toolUseId?: string;
  /** The scope under which the call was judged; the tool makes sure that it still acts within it. */
  readonly approvalMemoryScope?: ApprovalMemoryScope;
  /** 0 in a conversation that a user leads, 1 in its sub-agents. */
  readonly spawnDepth?: number;
  readonly a2aCausalContext?: unknown;
  readonly supportsA2AParentDelivery?: boolean;
  readonly turnMessageId?: string;
  readonly memoryWriteTainted?: boolean;
  readonly memoryIncludeUnscoped?: boolean;
  readonly memoryProject?: ToolExecuteOptions['memoryProject'];
  readonly overlayTriggerOrigin?: string;
  readonly toolResultChunkReader?: (toolUseId: string) => Promise<ToolResultForChunk | null>;
  /** Keeps output that is too long for a message. Absent where nothing is kept. */
  readonly toolOutputCaptureFactory?: OutputCaptureFactory;
  readonly [field: string]: unknown;
}

/** What a tool gets besides its input, made anew for each attempt. */
export interface ToolExecutionContext {
  readonly cwd: string;
  readonly abortSignal: AbortSignal;
  readonly metadata: ToolCallMetadata;
  readonly headless?: boolean;
  /** Shows the user what the tool puts out while it runs. */
  readonly showOutput?: (text: string) => void;
  /** Folders that the user granted beside the working folder. */
  readonly extraAllowedDirectories?: readonly string[];
  readonly blockReadsOutsideWorkingDirectories?: boolean;
  /** Fetching tools ask it before every request, redirects included. It throws to refuse. */
  readonly authorizeNetworkTarget?: (url: URL) => Promise<void>;
  /** Browser tools ask it before a tab goes somewhere. It throws to refuse. */
  readonly authorizeBrowserSite?: (url: string, signal?: AbortSignal) => Promise<void>;
  /** Single use; absent when the call needs no route of its own. */
  readonly executionRouteGrant?: unknown;
  readonly hostShellExecutionPermit?: unknown;
  readonly hostTerminalRoute?: { readonly recheck: () => Promise<void> };
}

/** On whose behalf a call runs. The engine gives most of it, the executor and reruns the rest. */
export type PermissionContext = Omit<DecisionContext, keyof ToolPermissionContext> &
  Omit<ToolPermissionContext, 'trustOrigin'> & { trustOrigin: TrustOrigin | 'unknown' };

/** Holds while the folder is the project that the denied call ran in; answers why it doesn't. */
export interface ReplayRootBinding {
  readonly rootDigest: string;
  check(): Promise<string | undefined>;
}

/** Shared by the calls of one batch. */
export interface ExecuteOptions extends Partial<Omit<ToolExecuteOptions, 'permissionContext'>> {
  permissionContext?: PermissionContext;
  replayRootBinding?: ReplayRootBinding;
  spawnDepth?: number;
  a2aCausalContext?: unknown;
  pluginAuthLifecycle?: PluginAuthLifecycle;
}

export type HookType = 'pre' | 'post' | 'perm';

/** One script hook that took part in a call, as the permission audit keeps it. */
export interface HookChainEntry {
  readonly hookName: string;
  readonly hookType: HookType;
  readonly action: string;
  readonly reason?: string;
  readonly durationMs: number;
  readonly event: HookType;
  readonly handlerType: 'command';
  readonly commandIdentity?: string;
  readonly source?: string;
  readonly decision: string;
  readonly failureReason?: HookFailure;
}

export type HookFailure = 'timeout' | 'spawn-error' | 'nonzero-exit' | 'bad-output';

export interface HookRunResult {
  readonly hookPath: string;
  readonly commandIdentity?: string;
  readonly source?: string;
  readonly decision: 'allow' | 'deny';
  readonly reason: string;
  readonly durationMs: number;
  readonly timedOut: boolean;
  readonly exitCode?: number;
  readonly rawStdout?: string;
  /** Text for the model, of a hook that blocked. */
  readonly blockFeedback?: string;
  /** Present when the hook itself went wrong, whatever was made of it. */
  readonly failure?: HookFailure;
}

/** What all script hooks of one event made of it. */
export interface HookChainResult {
  readonly decision: 'allow' | 'deny';
  readonly reason: string;
  readonly results: readonly HookRunResult[];
}

/** A tool call as its script hooks hear of it. */
export interface ScriptHookCall {
  readonly toolName: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  readonly input: ToolInput;
  readonly sessionId?: string;
  readonly permissionContext: PermissionContext;
  readonly mcpServerId?: string;
  readonly pluginId?: string;
  /** After the call. */
  readonly toolOutput?: string;
  readonly isError?: boolean;
  /** Where the agent works. */
  readonly cwd?: string;
  readonly abortSignal?: AbortSignal;
}

/** The script hooks as the executor calls them. */
export interface ScriptHooksOfCalls {
  runToolHooks(type: HookType, call: ScriptHookCall): Promise<HookChainResult>;
  runLifecycleEvent(
    event: string,
    sessionId: string,
    trustOrigin: string,
    details: Record<string, unknown>,
  ): Promise<HookChainResult>;
}
