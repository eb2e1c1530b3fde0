import type { RationaleCoordinatorPort } from '../../conversation/rationale-ports.ts';
import type { ApprovalDecision, PermissionDecision } from '../../permissions/contracts.ts';
import type { ToolInput } from '../contracts.ts';
import type { SandboxCapabilityRecord } from '../ports.ts';
import type {
  ActionIdentity,
  HostRationaleEligibilityContext,
  RationaleExecutorControlOutcome,
  RationaleRequiredControl,
  RationaleTicketStateRecord,
  RequestAnchor,
  TriggeringBatchDisposition,
} from './contracts/records.ts';

// What passes between a risky call and those who let the model justify it. Types alone.

/** A call as far as an approval of it is bound to it. */
export interface CandidateIdentity extends Pick<
  ActionIdentity,
  | 'toolName'
  | 'toolVersion'
  | 'source'
  | 'category'
  | 'pluginId'
  | 'mcpServerId'
  | 'workerId'
  | 'approvalCacheKey'
  | 'canonicalTargets'
  | 'sandboxExecutionPlan'
> {
  readonly invocationTrustOrigin: string;
}

export interface RationaleCandidate extends CandidateIdentity, Pick<ActionIdentity, 'rationaleProvenance'> {
  readonly now: number;
  readonly requestAnchor: RequestAnchor;
  readonly triggeringBatchDisposition: TriggeringBatchDisposition;
  readonly toolUseId: string;
  readonly originalInput: ToolInput;
  readonly finalInput: ToolInput;
  readonly sandboxCapability: SandboxCapabilityRecord;
  readonly permission: PermissionDecision;
  readonly eligibilityContext: HostRationaleEligibilityContext;
  /** Puts the call to the user under the id of its ticket, so that the question can be taken back. */
  readonly requestHumanApproval?: (question: { id: string; abortSignal?: AbortSignal }) => Promise<ApprovalDecision>;
  /** The call will never run: the user finds it among what was denied. */
  readonly recordTerminalDenial?: (reason: string) => Promise<void>;
}

export interface MaterializedControl {
  readonly action: ActionIdentity;
  readonly control: RationaleRequiredControl;
  readonly ticket: RationaleTicketStateRecord;
  readonly executorControl: RationaleExecutorControlOutcome;
}

/** The coordinator of a turn, as far as the executor calls it. */
export interface RationaleRuntime extends RationaleCoordinatorPort {
  readonly requestAnchor: RequestAnchor;
  materializeRationaleControl?(candidate: RationaleCandidate): Promise<MaterializedControl | null>;
  revokeUnstartedResume?(resumeRequest: unknown): unknown;
}

export interface ResumeFacts extends CandidateIdentity {
  readonly eligibilityContext: HostRationaleEligibilityContext;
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
