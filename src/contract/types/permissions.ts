import type { ApprovalCard, ApprovalChoice, ApprovalResponse } from '../../shared/approval.ts';
import type { PERMISSIONS } from '../../shared/ipc-channels.ts';
import type { RiskLevel } from '../../shared/risk-verdict.ts';
import type { UpstreamProxySettings } from '../../shared/settings/upstream-proxy.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcFailure, IpcResult } from '../ipc-result.ts';
import type { GestureProof } from './chat.ts';

// Channels of permissions, sandbox and approvals.

/** Why something in the home folder does not count until the user has decided. */
export type HomeTrustReason =
  | 'new'
  | 'changed'
  | 'link'
  | 'unreadable'
  | 'foreign-owner'
  | 'foreign-access'
  | 'home-refused'
  | 'home-recovery';

export interface HomeTrustRow {
  readonly key: string;
  readonly path: string;
  readonly kind: 'file' | 'entry';
  readonly hash?: string;
  readonly reason: HomeTrustReason;
  readonly approvable: boolean;
  /** What it would be allowed to do, in one line. */
  readonly summary?: string;
}

export interface HomeTrustReview {
  /** Decisions name it: they hold for what was shown. */
  readonly snapshotId: string;
  readonly state?: 'fresh' | 'bootstrapped:false' | 'bootstrapped:true';
  readonly unavailable?: 'permissions' | 'recovery';
  /** What the user must move aside before a restart can repair the home. */
  readonly configurationFolder?: string;
  readonly rows: readonly HomeTrustRow[];
  readonly approveAllOffered: boolean;
  readonly pendingAtBoot: boolean;
}

export { PERMISSION_MODES, type PermissionMode } from '../../shared/permission-vocabulary.ts';

/** What becomes of the commands that agents run in a shell. */
export interface ShellSandboxStatus {
  state: 'on' | 'off' | 'pending-on' | 'pending-off' | 'unknown' | 'error' | 'unavailable' | 'unsupported';
  /** As it is saved; the environment may force it on all the same. */
  setting: boolean;
  envForced: boolean;
  causes: readonly string[];
}

export interface SandboxStatusReport {
  shell: ShellSandboxStatus;
  shellExecutionPlan?: { sandboxed: boolean; requestedSandbox?: boolean; fallbackReason?: string };
  windowsSubstrate?: {
    extensionPlan?: { requestedBackend: string; readiness: string };
    shellLocalNetworkAccess?: boolean;
    mxc?: { state: string };
  };
  platform?: string;
  /** As it is saved, or as the environment forces it. */
  enabled?: boolean;
  kind?: 'full' | 'none';
  available?: boolean;
  /** What the sandbox of this platform confines when it is on. */
  reason?: string;
  potentialReason?: string;
  confines?: SandboxConfinement;
  runtime?: SandboxRuntimeView;
  workerRuntime?: SandboxRuntimeView;
  /** The confinement of extensions was changed since the start. */
  workerRestartPending?: boolean;
  homePrivacyError?: HomePrivacyError;
  /** Null until the start has found out. */
  boot?: { action: string; reason: string; causes: readonly string[] } | null;
}

export interface SandboxConfinement {
  readonly filesystem: boolean;
  readonly network: boolean;
  readonly process: boolean;
}

/** What confines processes right now. */
export interface SandboxRuntimeView {
  readonly kind: string;
  readonly confidence: string;
  readonly reason: string;
  readonly confines?: SandboxConfinement;
}

export interface HomePrivacyError {
  readonly path: string;
  readonly category: string;
  readonly extraPrincipals: readonly { readonly sid: string; readonly account?: string }[];
  readonly approvedForSession: boolean;
}

/** The part of the sandbox that Windows needs installed. */
export interface WindowsSandboxStatus {
  readonly applicable: boolean;
  readonly userState: string | null;
  readonly wfpState: string | null;
  readonly ready: boolean;
  readonly instructions: string;
  readonly homePrivacyError?: HomePrivacyError;
  readonly helperError?: string;
}

/** Who wanted to connect. */
export type EgressSource =
  | { readonly kind: 'unattributed' }
  | { readonly kind: 'shell'; readonly toolName: string; readonly toolUseId: string | null }
  | { readonly kind: 'terminal'; readonly tabId: string }
  | {
      readonly kind: 'worker';
      readonly role: string;
      readonly pluginId: string | null;
      readonly instanceId: string | null;
    };

export interface EgressDenial {
  readonly timestamp: string;
  readonly target: string;
  readonly source: EgressSource;
  readonly deny: { readonly reason: string };
}

export interface EgressGrantRow {
  readonly scope: 'session' | 'tab' | 'project' | 'always';
  readonly host: string;
  readonly port: number;
  readonly network?: 'public' | 'local' | 'unverified';
  readonly grantedAt: string;
  readonly sessionId?: string;
  readonly tabId?: string;
  readonly origin?: 'shell' | 'terminal';
  readonly projectRoot?: string;
}

export interface UpstreamProxyRoute {
  readonly kind: 'direct' | 'http' | 'https';
  /** Host and port of a proxy. */
  readonly endpoint?: string;
  /** It is given a user name and a password. */
  readonly credentials?: true;
}

/** How one address is reached now. */
export interface UpstreamProxyDiagnostic {
  readonly url: string;
  /** Tried in this order. */
  readonly routes: readonly UpstreamProxyRoute[];
  readonly source:
    | 'off'
    | 'manual'
    | 'manual-bypass'
    | 'environment'
    | 'environment-bypass'
    | 'system'
    | 'system-unavailable';
  /** The variable of the environment that names the proxy. */
  readonly envVar?: string;
  readonly skipped: readonly string[];
  /** Why it is not reached at all. */
  readonly refusal?: string;
}

export interface UpstreamProxyView extends Readonly<UpstreamProxySettings> {
  readonly hasCredentials: boolean;
  readonly effective: UpstreamProxyDiagnostic;
}

/** What is absent stays as it is. An address may bring its user name and password along. */
export interface UpstreamProxyPatch extends Partial<Readonly<UpstreamProxySettings>> {
  readonly clearCredentials?: boolean;
}

/** The rule that a card saves before it answers. */
export interface ApprovalCardRule {
  readonly action: 'allow' | 'deny';
  readonly scope: 'session' | 'project' | 'always';
  /** Only when the user wrote it. */
  readonly pattern?: string;
}

/** An answer that the user wants remembered. */
export interface UserApprovalRecordEntry {
  readonly requestId: string;
  readonly toolName: string;
  readonly args: string;
  readonly source: string;
  readonly decision: 'allow' | 'deny';
  readonly scope: 'session' | 'persistent' | 'global';
  readonly rule?: ApprovalCardRule;
  /** The risk that the card showed. */
  readonly verdictAtApproval: RiskLevel;
  readonly nlJustification: string | null;
  readonly trustOrigin?: string;
  readonly approvalCacheKey?: string;
}

export interface ScopedPermissionRule {
  readonly pattern: string;
  readonly action: 'allow' | 'ask' | 'deny';
  readonly source?: string;
  readonly scope: 'user' | 'project';
  readonly projectCwd?: string;
  readonly storedFile?: string;
  /** Why it does nothing. */
  readonly inertReason?: string;
}

export interface RememberedApproval {
  readonly key: string;
  readonly toolName?: string;
  readonly source?: string;
  readonly decision?: 'allow' | 'deny';
  readonly scope: 'session' | 'project' | 'global';
  readonly projectCwd?: string;
  readonly sessionId?: string;
  readonly approvedAt: string;
  readonly verdictAtApproval: RiskLevel;
  readonly nlJustification: string | null;
}

/** Whether a card can only be answered on purpose, and who decides that. */
export interface ApprovalPolicyView {
  readonly requireExplicitApproval: boolean;
  readonly editable: boolean;
  readonly source: 'defaults' | 'user' | 'admin' | 'merged';
  readonly adminPath?: string;
  readonly adminStatus?: 'invalid';
  readonly adminReason?: string;
}

/** Whether a model looks at the calls that nothing else decides, and what counts when it fails. */
export interface ReviewerChoice {
  readonly mode: 'llm' | 'disabled';
  readonly fallbackOnError: 'deny' | 'rule';
}

/** `persisted`: those that the user opened for good. */
export type OpenFolders =
  | { readonly ok: true; readonly verb: 'list'; readonly userAdditions: readonly string[] }
  | {
      readonly ok: true;
      readonly verb: 'allow' | 'deny';
      readonly persisted: readonly string[];
      readonly warnings?: readonly string[];
    };

/** A change that holds for this run only says why in its notice. */
type Changed = IpcResult<{ notice?: unknown }>;

declare module '../channel-map.ts' {
  interface RequestMap {
    [PERMISSIONS.getMode]: { args: []; answer: { mode: string } | string };
    [PERMISSIONS.setMode]: { args: [request: { mode: string; intent: GestureProof }]; answer: Changed };
    [PERMISSIONS.listRules]: {
      args: [];
      answer: { rules: readonly Pick<ScopedPermissionRule, 'pattern' | 'action'>[] };
    };
    [PERMISSIONS.listScopedRules]: {
      args: [];
      answer: {
        rules: readonly ScopedPermissionRule[];
        errors: readonly { readonly filePath: string; readonly errorCode: string }[];
      };
    };
    [PERMISSIONS.addRule]: {
      args: [request: { pattern: string; action: string; intent: GestureProof }];
      answer: IpcResult<{ rule: { pattern: string; action: 'allow' | 'deny' } }>;
    };
    [PERMISSIONS.removeRule]: {
      args: [request: { pattern: string; action: string; intent: GestureProof }];
      answer: IpcResult;
    };
    [PERMISSIONS.removeScopedRule]: {
      args: [rule: ScopedPermissionRule & { intent: GestureProof }];
      answer: IpcResult;
    };
    [PERMISSIONS.approvalRespond]: { args: [response: ApprovalResponse]; answer: IpcResult };
    [PERMISSIONS.approvalPending]: { args: []; answer: readonly ApprovalCard[] };
    /** Which choice of an open card a sentence means. It answers nothing. */
    [PERMISSIONS.approvalSentenceSelect]: {
      args: [request: { requestId: string; input: string; intent: GestureProof }];
      answer: IpcResult<{ requestId: string; choice: ApprovalChoice }>;
    };
    [PERMISSIONS.userApprovalRecord]: {
      args: [entry: UserApprovalRecordEntry & { intent: GestureProof }];
      answer: IpcResult<{ warning?: string }>;
    };
    [PERMISSIONS.userApprovalRevoke]: { args: [request: { key: string; intent: GestureProof }]; answer: IpcResult };
    /** Those that are stored, or those of the running conversations. */
    [PERMISSIONS.userApprovalList]: {
      args: [request?: { scope: 'session' }];
      answer: IpcResult<{ approvals: readonly RememberedApproval[] }>;
    };
    [PERMISSIONS.policyGet]: { args: []; answer: ApprovalPolicyView };
    [PERMISSIONS.policySet]: {
      args: [request: { patch: { requireExplicitApproval?: boolean }; intent: GestureProof }];
      answer: IpcResult<ApprovalPolicyView>;
    };
    /** As behind "/permission reviewer". */
    [PERMISSIONS.reviewerDispatch]: {
      args: [request: { rawArgs: string; intent: GestureProof }];
      answer: IpcResult<{ settings: ReviewerChoice; fault?: { readonly kind: string }; notice?: unknown }>;
    };
    /** As behind "/permission dir". */
    [PERMISSIONS.dirDispatch]: {
      args: [request: { rawArgs: string; intent: GestureProof }];
      answer: OpenFolders | (IpcFailure & { warnings?: readonly string[]; requiresAcknowledgement?: true });
    };
    /** The newest first. */
    [PERMISSIONS.auditShow]: {
      args: [request: { last: number }];
      answer: IpcResult<{
        entries: readonly Readonly<Record<string, unknown>>[];
        total: number;
        summary: { readonly files: number; readonly bytes: number };
      }>;
    };
    [PERMISSIONS.auditVerify]: {
      args: [];
      answer: IpcResult<{ intact: boolean; totalFiles: number; totalEntries: number; firstBrokenFile?: string }>;
    };
    [PERMISSIONS.hookTrustList]: {
      args: [];
      answer: IpcResult<{
        active: readonly { readonly fileName: string }[];
        disabled: readonly { readonly fileName: string }[];
      }>;
    };
    [PERMISSIONS.sandboxCapability]: { args: []; answer: SandboxStatusReport };
    [PERMISSIONS.sandboxWindowsStatus]: { args: []; answer: IpcResult<WindowsSandboxStatus> };
    [PERMISSIONS.sandboxWindowsInstall]: {
      args: [request: { intent: GestureProof }];
      answer: IpcResult<{ outcome: 'failed'; errorCode: string }>;
    };
    /** Of the last 24 hours, the newest first. */
    [PERMISSIONS.egressDenialsRecent]: { args: []; answer: readonly EgressDenial[] | IpcFailure };
    [PERMISSIONS.egressGrantsList]: { args: []; answer: IpcResult<{ grants: readonly EgressGrantRow[] }> };
    /** Names one grant like its row does, without the time. */
    [PERMISSIONS.egressGrantRevoke]: {
      args: [request: { readonly intent: GestureProof; readonly [field: string]: unknown }];
      answer: IpcResult;
    };
    [PERMISSIONS.upstreamProxyGet]: { args: []; answer: IpcResult<{ view: UpstreamProxyView }> };
    [PERMISSIONS.upstreamProxySet]: {
      args: [request: UpstreamProxyPatch & { readonly intent: GestureProof }];
      answer: IpcResult<{ view: UpstreamProxyView; credentialsRemoved?: true }>;
    };
    [PERMISSIONS.recentlyDeniedList]: { args: []; answer: IpcResult<{ entries: readonly unknown[] }> };
    /** The call is asked about once more before it runs. */
    [PERMISSIONS.recentlyDeniedRerun]: { args: [request: { id: string; intent: GestureProof }]; answer: IpcResult };
    [PERMISSIONS.homeTrustReview]: { args: []; answer: IpcResult<HomeTrustReview> };
    /** Without keys: everything that the review showed. */
    [PERMISSIONS.homeTrustApprove]: {
      args: [request: { snapshotId: string; keys?: readonly string[]; intent: GestureProof }];
      answer: IpcResult<{ approved: number }>;
    };
    [PERMISSIONS.homeTrustRemove]: {
      args: [request: { snapshotId: string; key: string; intent: GestureProof }];
      answer: IpcResult;
    };
  }
  interface EventMap {
    [CHANNELS.approval.request]: ApprovalCard;
    [CHANNELS.approval.settled]: { requestId: string };
    [PERMISSIONS.modeChanged]: { mode: string };
    [PERMISSIONS.reviewSuggestion]: {
      reason: 'allow-always' | 'repeat-allow';
      allowCount: number;
      allowAlwaysCount: number;
      threshold: number;
      windowMs: number;
    };
    [PERMISSIONS.recentlyDeniedChanged]: { total: number };
  }
}
