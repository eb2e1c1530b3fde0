import type { ReviewerContextRecord } from '../../shared/approval.ts';
import type {
  BrowserSiteChoice,
  UserOwnedSurface,
  UserOwnedSurfaceChoice,
} from '../../shared/permission-vocabulary.ts';
import type { RiskVerdict } from '../../shared/risk-verdict.ts';
import type {
  ApprovalDecision,
  ApprovalRequest,
  PermissionContext as DecisionContext,
  PermissionDecision,
  ReviewerDispatchResult,
  ShellPlanEvidence,
} from '../permissions/contracts.ts';
import type { DeniedCall } from '../permissions/recently-denied.ts';
import type { ToolOutputCaptureHandle } from '../sessions/contracts.ts';
import type { AuditLog } from './audit/audit-writer.ts';
import type {
  ApprovalMemory,
  ApprovalMemoryScope,
  PermissionContext,
  ScriptHooksOfCalls,
  ToolCategory,
  ToolInput,
  ToolRecord,
  ToolSource,
} from './contracts.ts';
import type { HookRunner } from './in-process-hooks.ts';
import type { OperationDomainKey, OperationGrants, OperationPrincipal } from './decision/operation-grants.ts';
import type { ToolRegistry } from './registry/tool-registry.ts';

// What the executor asks of the services around it, and no more than it calls. Where one is missing, whatever would need
// it is refused.

export interface ReviewInvocation {
  readonly invocationId: string;
  readonly sessionId?: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  readonly pathFields: readonly string[];
  readonly finalInput: ToolInput;
  readonly auditInput: ToolInput;
  readonly executionCwd: string;
  readonly allowedDirectories: readonly string[];
  readonly sensitivePathsAdjacent: readonly string[];
  readonly trustOrigin: string;
  readonly rationaleAvailable?: boolean;
  readonly evaluationContext?: ReviewerContextRecord;
  readonly permissionDecision?: PermissionDecision;
  readonly conversationContext?: { readonly recentUserMessage: string; readonly currentTaskStep?: string };
  readonly approvalCacheKey?: string;
  readonly approvalMemory?: ApprovalMemory;
  readonly ownerPluginSandboxRoot?: string;
  readonly mcpServerId?: string;
  readonly pluginId?: string;
  readonly workerId?: string;
  readonly hostShellExecutionPlan?: unknown;
  readonly disposableSubstrate?: unknown;
}

export interface RoutineScope {
  readonly allowedPluginIds?: ReadonlySet<string>;
  readonly additionalDirectories: readonly string[];
}

export interface ReviewOptions {
  readonly lane: 'headless' | 'foreground-auto';
  readonly purpose?: 'approval-scope';
  readonly abortSignal?: AbortSignal;
}

export interface NetworkRulesAnswer {
  readonly admissionDenial?: string;
  readonly decision?: 'allow' | 'ask' | 'deny';
  readonly exfiltration?: unknown;
}

export interface PermissionsOfCalls {
  /** The rules of the project must be known before anything is decided in it. */
  ensureProjectRulesLoaded?(cwd: string): Promise<unknown>;
  checkDetailed(
    toolName: string,
    source: ToolSource,
    category: ToolCategory,
    input: ToolInput | undefined,
    context: DecisionContext,
  ): PermissionDecision;
  recheckPermission(decision: PermissionDecision): PermissionDecision;
  resolveReviewedPermission(decision: PermissionDecision, review: ReviewerDispatchResult): PermissionDecision;
  resolveRememberedPermission(decision: PermissionDecision, remembered: string): PermissionDecision;
  getPolicyEpoch(): string;
  getMode(): string;
  checkNetworkRules?(url: string, cwd: string, allowPrivateNetworks: boolean): NetworkRulesAnswer;
  setUserOwnedSurfaceChoice(sessionId: string, surface: UserOwnedSurface, choice: UserOwnedSurfaceChoice): void;
  readonly browserSites: {
    allows(sessionId: string, url: string): boolean;
    allow(sessionId: string, url: string, choice: BrowserSiteChoice): void;
  };
  /** Absent as long as there is nobody to review a call. */
  dispatchReviewer?(
    toolName: string,
    invocation: ReviewInvocation,
    scope: RoutineScope,
    options: ReviewOptions,
  ): Promise<ReviewerDispatchResult>;
  discloseUserApprovalHit?(hit: { toolName: string; scope: string; verdictAtApproval: string }): void;
  /** What became of a refusal that the model was allowed to answer. */
  resolveReviewerChoice?(sessionId: string, requestId: string, choice: 'allow' | 'ask' | 'deny'): void;
  getRecentlyDenied?(): { append(entry: DeniedCall): Promise<unknown> } | undefined;
}

export interface GateOfCalls {
  requestAndWait(request: ApprovalRequest): Promise<ApprovalDecision>;
  /** Whether the change of the policy was the one that this very answer made. */
  allowsPolicyTransition?(decision: ApprovalDecision, before: string, after: string): boolean;
  consumeBrowserSiteChoice?(decision: ApprovalDecision, sessionId: string, url: string): BrowserSiteChoice | undefined;
  recordApprovedDirectoryMutation?(
    decision: ApprovalDecision,
    change: { scope: string; directory: string; from: readonly string[]; to: readonly string[] },
  ): void;
  consumeUserOwnedSurfaceChoice?(
    decision: ApprovalDecision,
    sessionId: string,
    surface: UserOwnedSurface,
  ): UserOwnedSurfaceChoice | undefined;
}

export interface RiskFacts {
  readonly toolName: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  readonly pathFields: readonly string[];
  readonly trustOrigin: string;
  readonly finalInput: ToolInput;
  readonly executionCwd: string;
  readonly allowedDirectories: readonly string[];
  readonly sensitivePathsAdjacent: readonly string[];
  readonly sandboxCapability: SandboxCapabilityRecord;
  readonly conversationContext?: { readonly recentUserMessage: string };
  readonly ownerPluginSandboxRoot?: string;
}

export interface SandboxCapabilityRecord {
  readonly kind: string;
  readonly confidence: string;
  readonly confines?: { readonly filesystem: boolean; readonly process: boolean; readonly network: boolean };
}

/** Why a command can't be let pass by its words alone. */
export interface CommandObjection {
  readonly code: string;
  readonly reason: string;
  readonly operand?: string;
  /** No answer of the user changes it. */
  readonly isPermanent: boolean;
  readonly alternative?: 'restructure-command' | 'path-never-readable';
  readonly filesystemRootReference?: boolean;
}

export interface ShellCallRequest {
  readonly tool: ToolRecord;
  readonly toolUseId: string;
  readonly input: ToolInput;
  readonly cwd: string;
  readonly allowedDirectories: readonly string[];
}

/** A shell command that is ready to be judged, and later to run exactly as it was judged. */
export interface PreparedShellCall {
  readonly objection?: CommandObjection;
  /** How it will run. */
  readonly plan: ShellPlanEvidence;
  readonly capability: SandboxCapabilityRecord;
  /** What audit rows and cards may show of plan and route. */
  readonly shownPlan: unknown;
  readonly shownRoute: unknown;
  readonly cacheKey: string;
  readonly verifiedCommand?: unknown;
  readonly permitBinding: unknown;
  readonly requiresExplicitApproval: boolean;
  /** Answers nothing when the command may no longer run as it was judged. */
  issuePermit(approval: ApprovalDecision | undefined, decision: PermissionDecision): unknown;
  /** For one attempt. */
  issueRouteGrant(): unknown;
  correlationOf?(grant: unknown): unknown;
  /** The sandbox stopped this very command: where it ran. */
  blockedFolder?(metadata: Record<string, unknown> | undefined): string | undefined;
  dispose?(): void;
}

export interface ShellCalls {
  /** Tells the tools whose calls run as a command of the host. */
  isShellTool(tool: ToolRecord): boolean;
  /** The input with the folder in which it will run, where that is another one than the call's. */
  placeInput?(input: ToolInput, place: { readonly sessionId: string | undefined; readonly cwd: string }): ToolInput;
  prepare(request: ShellCallRequest): Promise<PreparedShellCall>;
}

export interface GenerationLease {
  run<T>(work: () => Promise<T>): Promise<T>;
  release(): void | Promise<void>;
}

export interface GenerationAccess {
  acquireExact(pluginId: string, generationId: string): GenerationLease | Promise<GenerationLease>;
  activeGenerationId(pluginId: string): string | undefined;
}

export interface ToolExecutorServices {
  readonly toolRegistry: Pick<ToolRegistry, 'findByName' | 'getVisibleTools'>;
  readonly hookRunner?: HookRunner;
  readonly permissionManager?: PermissionsOfCalls;
  readonly approvalGate?: GateOfCalls;
  readonly scriptHooks?: ScriptHooksOfCalls;
  readonly auditLogger?: AuditLog;
  readonly shellCalls?: ShellCalls;
  /** Keeps what is too long for a message beside the conversation that it was made in. */
  readonly keepOutput?: (sessionId: string, toolUseId: string) => ToolOutputCaptureHandle | undefined;
  readonly hostClassifiesRisk?: () => boolean;
  readonly sandboxFsContained?: () => boolean;
  /** Keeps why a call was let pass, beside what the reviewer decides itself. */
  readonly recordReviewerDecision?: (row: object) => Promise<unknown> | undefined;
  readonly classifyRisk?: (facts: RiskFacts) => RiskVerdict;
  readonly sandboxCapabilityOf?: (tool: ToolRecord, context: PermissionContext) => SandboxCapabilityRecord;
  readonly canCheckpointWrite?: (paths: readonly string[]) => boolean | Promise<boolean>;
  readonly runWithCodeCheckpoint?: <T>(run: () => Promise<T>) => Promise<T>;
  /** The pattern by which something beside the path holds secrets. */
  readonly sensitivePatternNear?: (path: string) => string | undefined;
  /** Why the address itself may carry data out. */
  readonly screenUrl?: (url: string, allowPrivateNetwork: boolean) => string | undefined;
  /** Reads, too, are bound to the folders of the call. */
  readonly readsAreConfined?: () => boolean;
  /** Opens a folder to the agent until the user takes it away. */
  readonly openDirectoryForGood?: (directory: string) => Promise<void>;
  readonly hostTerminalFacts?: (
    tool: ToolRecord,
    scope: ApprovalMemoryScope | undefined,
    command: unknown,
  ) => Partial<ApprovalRequest>;
  readonly pluginGenerationAccess?: () => GenerationAccess | undefined;
  readonly pluginOperationGrants?: OperationGrants;
  readonly operationDomainKey?: OperationDomainKey;
  /** On whose account a plugin's tool acts when the model calls it. */
  readonly pluginOperationIdentity?: (tool: ToolRecord) => Omit<OperationPrincipal, 'ownerPluginId'> | undefined;
}
