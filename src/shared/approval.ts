import type { TrustOrigin } from './chat-origin.ts';
import type { BrowserSiteChoice, UserOwnedSurface, UserOwnedSurfaceChoice } from './permission-vocabulary.ts';
import type { RiskVerdict } from './risk-verdict.ts';

// A question to the user, as the host puts it and as a window shows it, and the answer that comes back.

export const APPROVAL_CHOICES = ['allow-once', 'allow-session', 'allow-always', 'deny-once'] as const;
export type ApprovalChoice = (typeof APPROVAL_CHOICES)[number];

/** How far an allowed network destination reaches. */
export const EGRESS_SCOPES = ['once', 'session', 'tab', 'project', 'always'] as const;
export type EgressScope = (typeof EGRESS_SCOPES)[number];

export type ToolCategory = 'read' | 'write' | 'network' | 'shell' | 'meta';
export type ToolSource = 'builtin' | 'plugin' | 'mcp';

/** What a remembered answer is about when it isn't bound to the very arguments of a call. */
export type ApprovalMemoryScope =
  | { readonly kind: 'mcp-tool'; readonly serverId: string; readonly toolName: string }
  | { readonly kind: 'origin'; readonly origin: string }
  | { readonly kind: 'path'; readonly path: string }
  | { readonly kind: 'paths'; readonly paths: readonly string[] }
  | {
      readonly kind: 'transfer';
      readonly sourcePath: string;
      readonly destinationPath: string;
      readonly overwrite: boolean;
    }
  | { readonly kind: 'command' }
  | BrowserOriginScope
  | { readonly kind: 'browser-agent-tabs' }
  | TerminalCommandScope;

export interface BrowserOriginScope {
  readonly kind: 'browser-origin';
  readonly origin: string;
  readonly tabOpener: 'user' | 'agent';
  readonly tabId: string;
  readonly documentId: number;
  readonly controlGeneration: number;
}

export interface TerminalCommandScope {
  readonly kind: 'terminal-command';
  readonly commandSha256: string;
  readonly tabId: string;
  /** The manual one is the user's own terminal. */
  readonly lane: 'agent' | 'manual';
  readonly terminalSessionId: string;
  readonly sandboxGeneration?: string;
  readonly sessionId?: string;
  readonly turnId?: string;
  readonly shell?: string;
  readonly cwd?: string;
  readonly cwdForMatch?: string;
  readonly physicalCwd?: string;
  readonly cwdDevice?: string;
  readonly cwdInode?: string;
  readonly controlGeneration?: number;
}

export type ApprovalMemory =
  | { readonly kind: 'args' }
  | { readonly kind: 'key'; readonly key: string; readonly scope: ApprovalMemoryScope };

/** Under which conditions a call was judged, for the reviewer and for the curious user. */
export interface ReviewerContextRecord {
  readonly version: string;
  readonly reviewerFrameworkVersion: string;
  readonly policyMode: string;
  readonly headless: boolean;
  readonly source: string;
  readonly category: string;
  readonly trustOrigin: string;
  readonly executionCwd: string;
  readonly allowedDirectories: readonly string[];
  readonly pathFields: readonly string[];
  readonly targetFilePaths: readonly string[];
  readonly sensitivePathsAdjacent: readonly string[];
}

export interface ShownSandbox {
  readonly kind: string;
  readonly confidence: string;
  readonly confines?: { readonly filesystem: boolean; readonly process: boolean; readonly network: boolean };
}

export interface EgressHostRequest {
  readonly host: string;
  readonly port: number;
  readonly scopes: readonly EgressScope[];
  readonly network: 'public' | 'local' | 'unverified';
  /** What would be saved for a wider scope than this one connection. */
  readonly rule?: string;
  readonly terminalTabId?: string;
  readonly projectCwd?: string;
}

/** The part of a question that may be shown. */
export interface ApprovalRequestFacts {
  readonly id: string;
  readonly category: 'tool' | 'agent-action';
  /** Absent means `tool`. */
  readonly kind?: 'tool' | 'agent-action' | 'out-of-allowed-dir' | 'egress-host';
  readonly toolName: string;
  readonly toolCategory: ToolCategory;
  /** Absent means `builtin`. */
  readonly source?: ToolSource;
  readonly sourcePluginId?: string;
  readonly approvalScope?: string;
  readonly sessionId?: string;
  readonly args: Readonly<Record<string, unknown>>;
  readonly reason: string;
  readonly approvalReasonPrefix?: string;
  readonly approvalPurpose?: string;
  readonly createdAt: number;
  readonly trustOrigin?: TrustOrigin;
  /** Absent means every choice that the card knows for its kind. */
  readonly allowedChoices?: readonly ApprovalChoice[];
  readonly durableApprovalRecordAllowed?: boolean;
  /** The card may offer to do without the missing sandbox for the whole conversation. */
  readonly floorSessionAllowed?: true;
  readonly childProvenance?: {
    readonly childSessionId: string;
    readonly childTitle: string;
    readonly originSessionId: string;
    readonly spawnTaskSummary: string;
    readonly background: boolean;
  };
  readonly target?: { readonly filePath: string };
  readonly outOfAllowedDir?: { readonly candidatePath: string; readonly suggestedParent: string };
  readonly browserSite?: { readonly url: string; readonly site: string };
  readonly userOwnedSurface?: UserOwnedSurface;
  /** The reviewer did not allow an action on the user's own surface, so the person is asked after all. */
  readonly userOwnedSurfaceReviewFallback?: boolean;
  readonly egressHost?: EgressHostRequest;
  readonly approvalCacheKey?: string;
  readonly approvalMemory?: ApprovalMemory;
  readonly reviewerVerdict?: RiskVerdict;
  readonly ruleVerdict?: RiskVerdict;
  readonly executionPlan?: { readonly capability: ShownSandbox; readonly requiresExplicitUserApproval?: boolean };
  readonly sandboxCapability?: ShownSandbox;
  readonly evaluationContext?: ReviewerContextRecord;
  readonly sensitivePathPattern?: string;
}

/** What a card may save for a shell command: a rule for this very command, and none that is wider. */
export interface ShellRuleSuggestion {
  readonly dialect: 'bash' | 'powershell';
  readonly exactRule: string | null;
  readonly denyRule: string | null;
  readonly denyAllowed: boolean;
  readonly projectCwd: string;
  readonly projectRoot: string;
  /** The command hides others in an encoded text. */
  readonly decodedCommands?: readonly string[];
  readonly sessionAllowed: boolean;
  readonly persistentAllowed: boolean;
}

/** The card that a window gets. Only an answer that repeats its nonce and hmac counts. */
export interface ApprovalCard extends ApprovalRequestFacts {
  readonly nonce: string;
  readonly hmac: string;
  readonly projectCwd?: string;
  readonly shellRule?: ShellRuleSuggestion;
  /** An agent that works for the conversation asks, not the conversation's own. */
  readonly requestingAgentTitle?: string;
  readonly hostTerminalAfterExternalContent?: boolean;
  /** The home stores no permissions at the moment: nothing can be allowed for longer than this run. */
  readonly homeFolderRefused?: boolean;
  /** Escape must not answer. */
  readonly requireExplicit?: boolean;
}

/** What an answer may carry beside its choice, each only where the card offered it. */
export interface ApprovalAnswerExtras {
  readonly egressScope?: EgressScope;
  readonly browserSiteChoice?: BrowserSiteChoice;
  readonly userOwnedSurfaceChoice?: UserOwnedSurfaceChoice;
  readonly elicitationContent?: Readonly<Record<string, unknown>>;
}

export interface ApprovalResponse extends ApprovalAnswerExtras {
  readonly requestId: string;
  readonly choice: ApprovalChoice;
  /** The folder that the user opens, of those that the card offered. */
  readonly rememberPattern?: string;
  readonly nonce: string;
  readonly hmac: string;
}
