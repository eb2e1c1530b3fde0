import type { ToolCategory, ToolSource } from '../../../shared/approval.ts';
import type { PermissionMode } from '../../../shared/permission-vocabulary.ts';
import type {
  PermissionContext,
  PermissionPipelineRequest,
  PermissionRuleEvidence,
  RuleVerdict,
  ShellPlanEvidence,
  StoredPermissionRule,
  ToolPermissionIntent,
} from '../contracts.ts';

// What the evidence of a call is gathered from. An analysis that a host lacks proves nothing, and the call is judged as
// the worst that it could be.

export interface CallToJudge {
  readonly toolName: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  /** A connection has none. */
  readonly input: Readonly<Record<string, unknown>> | undefined;
  readonly context: PermissionContext;
}

export interface PolicyOfCall {
  readonly mode: PermissionMode;
  /** The user's, the project's and the conversation's. */
  readonly rules: readonly (readonly StoredPermissionRule[])[];
  /** Old patterns that allow one tool by its name. */
  readonly alwaysAllowed: ReadonlyMap<string, 'read' | 'write'>;
  readonly projectRoot: string | undefined;
  /** The user does without the missing sandbox in this conversation. */
  readonly hasFloorSessionGrant: boolean;
}

export interface ShellCall {
  readonly dialect: 'bash' | 'powershell';
  readonly command: string;
  readonly cwd: string;
  readonly plan: ShellPlanEvidence | undefined;
}

export interface ShellRuleVerdict {
  readonly decision: 'deny' | 'ask' | 'allow' | null;
  /** Null when the line as a whole could not be inspected. */
  readonly pattern?: string | null;
  readonly patterns?: readonly string[];
  readonly reason: string;
}

export interface ShellFindings {
  readonly isProven: boolean;
  readonly isDestructive: boolean;
  readonly isReadOnly: boolean;
  readonly sensitivePath?: string;
  readonly exfiltration?: string;
}

export interface EvidenceSources {
  matchToolRules?(
    intent: ToolPermissionIntent,
    projectFolder: string,
    ...rules: readonly (readonly StoredPermissionRule[])[]
  ): RuleVerdict;
  matchShellRules?(call: ShellCall, ...rules: readonly (readonly StoredPermissionRule[])[]): ShellRuleVerdict;
  /** Nothing for a shell that this host cannot read. */
  inspectShell?(call: ShellCall): ShellFindings | undefined;
  /** The file holds what only its owner should read. */
  isSecretFile?(canonicalPath: string): boolean;
  /** What the user answered earlier about this very call, as far as it forbids or questions it. */
  rememberedDenial?(call: CallToJudge): PermissionRuleEvidence;
  /** Why the address itself may carry data out. */
  screenUrl?(url: string, allowPrivateNetwork: boolean): string | undefined;
}

/** What one kind of call adds to the record that is decided. */
export type Evidence = Partial<
  Pick<
    PermissionPipelineRequest,
    | 'rules'
    | 'admissionDenial'
    | 'floor'
    | 'floorSessionEligible'
    | 'exfiltration'
    | 'secretRead'
    | 'fileWrite'
    | 'shell'
  >
>;
