import type {
  ApprovalAnswerExtras,
  ApprovalChoice,
  ApprovalRequestFacts,
  BrowserOriginScope,
} from '../../shared/approval.ts';
import type { TrustOrigin } from '../../shared/chat-origin.ts';
import { CodedError } from '../../shared/coded-error.ts';
import type { PermissionMode, UserOwnedSurface, UserOwnedSurfaceChoice } from '../../shared/permission-vocabulary.ts';
import type { RemoteControllerAuthority } from '../../shared/remote-controller.ts';
import type { RiskLevel, RiskVerdict } from '../../shared/risk-verdict.ts';

// What the decision about a call is made from, what it looks like, and what goes to and comes from those who are asked.

export const NO_APPROVER_REASON = 'Nobody can approve this request; do not retry.';

/** A caller broke the order of the steps. It must never be read as a refusal of the call. */
export class PermissionContractError extends CodedError {
  constructor(message: string) {
    super('permission-contract', message);
    this.name = 'PermissionContractError';
  }
}

export interface CodedReason {
  readonly code: string;
  readonly reason: string;
}

/** `file-write` and `write` are decided alike. */
export type PermissionToolKind = 'read' | 'write' | 'file-write' | 'shell' | 'network' | 'mcp';

export interface PermissionRuleEvidence {
  readonly deny?: string;
  readonly ask?: string;
  readonly allow?: string;
  readonly remembered?: string;
  readonly floorSession?: string;
}

export interface ShellEvidence {
  readonly sandboxed: boolean;
  readonly escalated: boolean;
  readonly unproven: boolean;
  readonly destructive: boolean;
  readonly readOnlyProven: boolean;
}

export interface FileWriteEvidence {
  readonly insideProject: boolean;
  readonly checkpointAvailable: boolean;
}

export interface PathRecord {
  readonly filePath: string;
  readonly canonicalPath?: string;
}

export interface ReviewerEvidence {
  readonly level: RiskLevel;
  readonly status: 'success' | 'error';
  readonly breakerOpen: boolean;
}

/** All that is known about a call. The decision reads nothing else, so it can be made again from the same record. */
export interface PermissionPipelineRequest {
  readonly tool: {
    readonly name: string;
    readonly kind: PermissionToolKind | (string & {});
    readonly source: string;
    readonly readOnlyHint?: boolean;
  };
  readonly mode: PermissionMode;
  /** Nobody can answer a card. */
  readonly headless: boolean;
  readonly sessionId?: string;
  /** A member counts when it is there, even with an empty text. */
  readonly rules?: PermissionRuleEvidence;
  readonly admissionDenial?: CodedReason;
  /** No rule lifts it. */
  readonly floor?: CodedReason;
  readonly floorSessionEligible?: boolean;
  readonly manualRerun?: boolean;
  readonly userOwnedSurface?: { readonly kind: UserOwnedSurface; readonly choice: UserOwnedSurfaceChoice };
  readonly agentBrowser?: boolean;
  readonly exfiltration?: { readonly reason: string };
  readonly secretRead?: boolean;
  readonly fileWrite?: FileWriteEvidence;
  readonly shell?: ShellEvidence;
  readonly automationPause?: { readonly kind: string; readonly reason: string };
  readonly reviewer?: ReviewerEvidence;
  readonly rationaleAvailable?: boolean;
  readonly paths?: readonly PathRecord[];
}

export interface PermissionOutcome {
  readonly outcome: 'allow' | 'ask' | 'deny' | 'ask-forced' | 'sandbox-auto';
  readonly reasonCode: string;
  readonly reason: string;
  readonly requiresCodeCheckpoint?: true;
  readonly reviewRequired?: true;
}

export type ReviewerRoute = 'headless' | 'foreground-auto';

export interface PermissionDecision {
  readonly decision: 'allow' | 'ask' | 'deny';
  readonly reason: string;
  readonly reasonCode: string;
  readonly pipelineRequest: PermissionPipelineRequest;
  readonly requiresCodeCheckpoint?: true;
  /** Only an explicit answer of a person, given for this one call, counts. */
  readonly forceModal?: true;
  /** The call wants an automatic review; after it, what the review said. */
  readonly reviewer?: {
    readonly route: ReviewerRoute;
    readonly requestId?: string;
    readonly verdict?: RiskVerdict;
    readonly outcome?: ReviewerOutcome;
    readonly approvalBasis?: unknown;
  };
  readonly denyReasons?: readonly { readonly source: string; readonly reason: string }[];
}

export type ReviewerOutcome = 'fresh' | 'cache' | 'host-determined' | 'error' | 'unavailable' | 'timeout' | 'malformed';
export type VerdictCacheReason = 'hit' | 'miss-stale' | 'miss-expired' | 'miss-not-found';

export type JudgeSkip =
  | 'judge-off'
  | 'rule-decided'
  | 'strict-mode'
  | 'capability-grant'
  | 'category-not-judged'
  | 'category-disabled'
  | 'breaker-open';

/** The judge chain adds members of its own, which are carried along. */
export type JudgeEvidence =
  | {
      readonly judged: true;
      readonly decision: 'allow' | 'ask' | 'deny';
      readonly mode: 'active' | 'shadow';
      readonly applied: boolean;
      readonly source: 'judge' | 'hook' | 'fallback' | 'breaker';
      readonly rationale: string;
      readonly breakerTripped: boolean;
      readonly fallback?: 'timeout' | 'error' | 'unparseable' | 'unavailable';
      readonly pause?: 'consecutive' | 'total';
      readonly decidedBy?: string;
      readonly suggestedRule?: string;
      readonly recentlyDenied?: { readonly verdict: RiskVerdict; readonly inputSummary: string };
    }
  | { readonly judged: false; readonly skip: JudgeSkip };

export interface ReviewerDispatchResult {
  readonly verdict: RiskVerdict;
  readonly outcome: ReviewerOutcome;
  readonly cacheReason: VerdictCacheReason;
  readonly judge: JudgeEvidence;
  readonly requestId?: string;
  readonly approvalBasis?: unknown;
}

/** The turn in which the user lets the agent type into their own terminal. */
export interface HostTerminalTurnEvidence {
  readonly sessionId: string;
  readonly turnId: string;
  readonly shell?: string;
  readonly physicalCwd?: string;
  readonly tabId?: string;
}

/** Where and on whose behalf a call acts, as far as a decision must look at it anew each time. */
export interface PermissionHostContext {
  readonly agentBrowser?: boolean;
  readonly hostTerminalTurn?: HostTerminalTurnEvidence;
  readonly userOwnedBrowser?: BrowserOriginScope;
  readonly trustOrigin?: TrustOrigin | 'unknown';
  readonly sessionId?: string;
  readonly remoteControllerAuthority?: RemoteControllerAuthority;
  readonly headless?: boolean;
  readonly approvalSurface?: 'interactive' | 'unavailable';
}

/** What a call's file, web or MCP rules are matched against. */
export type ToolPermissionIntent =
  | {
      readonly kind: 'edit';
      readonly paths: readonly string[];
      readonly pathEffects?: readonly ('read' | 'write')[];
      readonly cwd: string;
      /** The operands as the host sealed them; the tool will touch exactly these. */
      readonly targets?: readonly Required<PathRecord>[];
    }
  | {
      readonly kind: 'webfetch';
      readonly url: string;
      readonly privateNetwork?: boolean;
      readonly requiresSiteApproval?: boolean;
    }
  | { readonly kind: 'mcp'; readonly server: string; readonly tool: string; readonly nonDestructive: boolean };

/** How an answer is remembered, as the asking tool says it; what the scope holds is checked where it is read. */
export type ApprovalMemoryKey =
  | { readonly kind: 'args' }
  | { readonly kind: 'key'; readonly key: string; readonly scope: { readonly kind: string } };

/** What the caller of a decision knows about the call and its turn. */
export interface PermissionContext extends PermissionHostContext {
  readonly ownerUnattended?: boolean;
  readonly unattributedApproval?: boolean;
  readonly otherPrincipal?: boolean;
  readonly manualRerun?: boolean;
  readonly permissionStoreError?: string;
  /** The folder in which the call runs; the rules of its project apply. */
  readonly projectRulesCwd?: string;
  readonly approvalCacheKey?: string;
  readonly approvalMemory?: ApprovalMemoryKey;
  readonly rationaleAvailable?: boolean;
  readonly userIntent?: string;
  readonly currentTaskStep?: string;
  readonly allowedPluginIds?: ReadonlySet<string>;
  readonly additionalDirectories?: readonly string[];
  readonly disposableSubstrate?: unknown;

  readonly admissionDenial?: CodedReason;
  readonly floor?: CodedReason;
  readonly exfiltration?: { readonly reason: string };
  readonly paths?: readonly PathRecord[];

  /** Of file, web and MCP calls. Without it a write is nowhere near the project. */
  readonly intent?: ToolPermissionIntent;
  readonly readOnlyHint?: boolean;
  /** A changed file can be restored from a checkpoint that the host takes first. */
  readonly canCheckpointWrite?: boolean;
  /** By which a shell command will run; only it proves a sandbox. */
  readonly hostShellExecutionPlan?: ShellPlanEvidence;
}

/** What a decision reads of an execution plan. */
export interface ShellPlanEvidence {
  /** An answer for one plan holds for no other. */
  readonly identity: string;
  readonly mode: 'plain' | 'asrt' | 'blocked';
  readonly sandboxed: boolean;
  /** `host`: the command asked to run outside the sandbox. */
  readonly executionRequest: 'default' | 'host';
  readonly requiresExplicitUserApproval: boolean;
}

export interface StoredPermissionRule {
  pattern: string;
  action: 'allow' | 'ask' | 'deny';
  /** Of old rules that name a tool. */
  tier?: 'read' | 'write';
  source?: string;
  /** Under which reading of shell rules it was saved. */
  shellRuleVersion?: number;
}

/** What the rules of all scopes say about one call. Nothing set: they say nothing. */
export interface RuleVerdict {
  readonly decision?: 'deny' | 'ask' | 'allow';
  /** Absent when the line could not be inspected. */
  readonly pattern?: string | null;
  readonly floor?: string;
  readonly floorCode?: string;
  readonly exfiltration?: { readonly reason: string };
  readonly admissionDenial?: string;
}

/** The rules of projects, each loaded before a decision is made in it. */
export interface ProjectRules {
  ensureLoaded(folder: string): Promise<ProjectRulesState>;
  /** Throws when they were not loaded. */
  stateFor(folder: string): ProjectRulesState;
  getRevision(): number;
  addRule(folder: string, rule: StoredPermissionRule, authority?: ApprovalAuthority): Promise<void>;
  /** `storedIdentity`: of the file in which the rule was listed. */
  removeRule(
    folder: string,
    rule: Pick<StoredPermissionRule, 'pattern' | 'action'>,
    storedIdentity?: string,
  ): Promise<void>;
}

export type ProjectRulesState =
  | { readonly ok: true; readonly projectRoot: string; readonly rules: readonly StoredPermissionRule[] }
  | { readonly ok: false; readonly projectRoot: string; readonly error: Error };

/** The policy, as those see it who load, change and list rules. The permission manager holds it. */
export interface PolicyState {
  readonly permissionsFilePath: string;
  mode: PermissionMode;
  /** The user's, those that deny first. */
  rules: StoredPermissionRule[];
  /** Old patterns without a source that allow one tool by its name. */
  readonly alwaysAllowed: Map<string, 'read' | 'write'>;
  readonly sessionRules: Map<string, StoredPermissionRule[]>;
  readonly projectRuleScopes: ProjectRules;
  /** While it is set, every call is refused. */
  rulesLoadError: Error | undefined;
  /** Every decision made before this is void. */
  raisePolicyGeneration(): void;
  /** After each change of a rule, with what changed. */
  rulesChanged(reason: string): void;
}

export interface ApprovalAuthority {
  isCurrent(): boolean;
}

/** A question to a person. The shown part is {@link ApprovalRequestFacts}; the rest stays in the host. */
export interface ApprovalRequest extends ApprovalRequestFacts {
  readonly abortSignal?: AbortSignal;
  /** Only an explicit answer for this one call counts. */
  readonly forceExplicit?: boolean;
  readonly ownerUnattended?: boolean;
  /** Stops the clocks of the asking tool while the user thinks. */
  readonly toolApprovalWait?: <T>(wait: () => Promise<T>) => Promise<T>;
  readonly remoteControllerAuthority?: RemoteControllerAuthority;
  readonly remoteControllerOrigin?: RemoteControllerAuthority['kind'];
  readonly hostTerminal?: {
    readonly tabId: string;
    readonly terminalSessionId: string;
    readonly sessionId: string;
    readonly shell: string;
    readonly physicalCwd: string;
    readonly command: string;
    readonly afterExternalContent?: boolean;
  };
  readonly verifiedShellCommand?: unknown;
  readonly hostShellExecutionPermitBinding?: unknown;
  readonly reviewerOutcome?: ReviewerOutcome;
  readonly reviewerApprovalBasis?: unknown;
  readonly approvalRuleBasis?: unknown;
}

/** Made and frozen by the gate. That it expired, or that the host rejected the answer, the gate tells itself. */
export interface ApprovalDecision extends ApprovalAnswerExtras {
  readonly requestId: string;
  readonly choice: ApprovalChoice;
  /** The opened folder, or why the gate decided by itself. */
  readonly rememberPattern?: string;
}
