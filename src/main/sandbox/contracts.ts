// What confines a process, and how the commands of an agent run because of it. Types alone: the parts of the sandbox, the
// shells and the terminals need each other.

export type SandboxKind = 'none' | 'asrt' | 'disposable-container' | 'partial' | 'fs-only';

export interface Confinement {
  readonly filesystem: boolean;
  readonly network: boolean;
  readonly process: boolean;
}

export interface SandboxCapability {
  readonly kind: SandboxKind;
  /** `assumed`: nobody has proven it, and cards show it as unconfined. */
  readonly confidence: 'verified' | 'assumed';
  readonly platform: string;
  /** One line: what confines the process, or why nothing does. */
  readonly reason: string;
  readonly confines?: Confinement;
}

export type ShellPlanMode = 'plain' | 'asrt' | 'blocked';

export type ShellPlanFallback =
  | 'none'
  | 'disabled-by-setting'
  | 'platform-unsupported'
  | 'requested-sandbox-unavailable'
  | 'windows-partial-shell-acl-unsafe'
  | 'active-sandbox-not-shell-contained';

/** How commands run at the moment. */
export interface HostShellExecutionPlan {
  readonly version: string;
  /** An answer for one plan holds for no other. */
  readonly identity: string;
  readonly platform: string;
  readonly requestedSandbox: boolean;
  /** `host`: the command asks to run outside the sandbox. */
  readonly executionRequest: 'default' | 'host';
  readonly mode: ShellPlanMode;
  readonly sandboxed: boolean;
  readonly substrate: 'asrt' | 'mxc' | 'none';
  readonly capability: SandboxCapability;
  readonly fallbackReason: ShellPlanFallback;
  readonly requiresExplicitUserApproval: boolean;
}

/** What the start found out about the sandbox. */
export interface SandboxBootOutcome {
  readonly action: 'activate' | 'degrade' | 'abort' | 'skip';
  readonly reason: string;
  readonly onSignal?: boolean;
  /** Short codes, at least one where the sandbox was asked for and isn't there. */
  readonly causes: readonly string[];
}

/** A path, or a pattern; `literal` makes it a path whatever characters it holds. */
export type PathEntry = string | { readonly path: string; readonly literal: true };

/** What one command may reach beside or instead of what all may. */
export interface PerCommandFilesystemRequest {
  readonly allowRead?: readonly PathEntry[];
  readonly allowWrite?: readonly PathEntry[];
  /** Replaces the usual places of secrets; those that the host itself was set up with stay closed. */
  readonly denyRead?: readonly PathEntry[];
  readonly denyWrite?: readonly PathEntry[];
  /** Places of secrets that this command may read all the same. Counts only beside `allowRead`. */
  readonly floorPierces?: readonly string[];
  /** The folders that it may write in can't be replaced by others. */
  readonly pinWriteRoots?: boolean;
  readonly denyPluginsRoot?: boolean;
}

export interface FilesystemPolicy {
  readonly allowWrite: readonly PathEntry[];
  readonly denyWrite: readonly PathEntry[];
  readonly denyRead?: readonly PathEntry[];
  readonly allowRead?: readonly PathEntry[];
}
