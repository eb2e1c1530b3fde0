import type {
  RationaleCoordinatorPort,
  RationaleEligibilityContext,
  RationaleProvenance,
  RationaleRequiredControl,
  RequestAnchor,
} from '../../conversation/rationale-ports.ts';
import type { ApprovalDecision, PermissionDecision } from '../../permissions/contracts.ts';
import type { ToolCategory, ToolInput, ToolSource } from '../contracts.ts';
import type { SandboxCapabilityRecord } from '../ports.ts';

// What passes between a risky call and those who let the model justify it. Types alone.

/** A call as far as an approval of it is bound to it. */
export interface CandidateIdentity {
  readonly toolName: string;
  readonly toolVersion: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  readonly pluginId?: string;
  readonly mcpServerId?: string;
  readonly workerId?: string;
  readonly approvalCacheKey?: string;
  readonly invocationTrustOrigin: string;
  readonly canonicalTargets: readonly string[];
  readonly sandboxExecutionPlan: unknown;
}

export interface RationaleCandidate extends CandidateIdentity {
  readonly now: number;
  readonly requestAnchor: RequestAnchor;
  readonly rationaleProvenance: RationaleProvenance;
  readonly triggeringBatchDisposition: { readonly batchDigest: string };
  readonly toolUseId: string;
  readonly originalInput: ToolInput;
  readonly finalInput: ToolInput;
  readonly sandboxCapability: SandboxCapabilityRecord;
  readonly permission: PermissionDecision;
  readonly eligibilityContext: RationaleEligibilityContext;
  /** Puts the call to the user under the id of its ticket, so that the question can be taken back. */
  readonly requestHumanApproval?: (question: { id: string; abortSignal?: AbortSignal }) => Promise<ApprovalDecision>;
  /** The call will never run: the user finds it among what was denied. */
  readonly recordTerminalDenial?: (reason: string) => Promise<void>;
}

export interface ExecutorControl {
  readonly channel: 'executor-control';
  readonly outcome: 'rationale-required';
  readonly control: SealedControl;
  readonly triggeringBatchDisposition: { readonly batchDigest: string };
  readonly anchorRoundReservation: { readonly reservationId: string };
  readonly transcriptVisibility: 'hidden';
  readonly ordinaryToolResult: null;
  readonly executionAuthorized: false;
}

export interface SealedControl extends RationaleRequiredControl {
  readonly invocationDigest: string;
  readonly anchor: RequestAnchor;
  readonly action: ActionIdentityRecord;
  readonly triggeringBatchDisposition: { readonly batchId: string; readonly batchDigest: string };
  readonly anchorRoundReservation: { readonly reservationId: string };
  readonly sealedAction: {
    readonly toolUseId: string;
    readonly toolName: string;
    readonly originalInput: ToolInput;
    readonly finalInput: ToolInput;
  };
}

export interface ActionIdentityRecord extends CandidateIdentity {
  readonly anchorId: string;
  readonly actionDigest: string;
}

export interface MaterializedControl {
  readonly action: ActionIdentityRecord;
  readonly control: SealedControl;
  readonly ticket: { readonly ticketId: string; readonly actionDigest: string; readonly state: string };
  readonly executorControl: ExecutorControl;
}

/** The coordinator of a turn, as far as the executor calls it. */
export interface RationaleRuntime extends RationaleCoordinatorPort {
  materializeRationaleControl?(candidate: RationaleCandidate): Promise<MaterializedControl | null>;
  revokeUnstartedResume?(resumeRequest: unknown): unknown;
}

/** The pure tests and makers of these records, from those who define them. */
export interface RationaleRecords {
  isRationaleEligible(facts: {
    permission: PermissionDecision;
    anchor: RequestAnchor;
    invocationTrustOrigin: string;
    rationaleProvenance: RationaleProvenance;
    headless: boolean;
    forceModal: boolean;
    approvalReasonPrefix: string | null;
    now: number;
  }): boolean;
  createTriggeringBatchDisposition(batch: {
    batchId: string;
    originalToolUseIds: readonly string[];
    triggeringToolUseId: string;
    completedToolUseIds: readonly string[];
  }): { readonly batchDigest: string };
  isValidRationaleRequiredControl(
    control: unknown,
    options: { now: number; currentEligibilityContext: RationaleEligibilityContext },
  ): boolean;
  readonly noTargetSentinel: string;
}

export interface ResumeFacts extends CandidateIdentity {
  readonly eligibilityContext: RationaleEligibilityContext;
  readonly finalInput: ToolInput;
  readonly permission: PermissionDecision;
}

/** A call that was allowed after its reasons were heard starts through here, or not at all. */
export interface SealedResumes {
  isValidRequest(resumeRequest: unknown, runtime: RationaleRuntime): Promise<boolean>;
  /** Tests all that the approval rested on, and commits the start. */
  start(
    resumeRequest: unknown,
    facts: ResumeFacts,
    runtime: RationaleRuntime,
  ): Promise<{ ok: true; started: unknown } | { ok: false; message: string }>;
  /** Writes down how it ended. */
  finish(started: unknown, succeeded: boolean): Promise<boolean>;
}
