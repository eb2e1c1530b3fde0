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
  SealedRationaleResumeRequest,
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

/** What became of the reviewer's refusal: too many that stand stop the automatic review. */
export type ReviewerChoice = 'allow' | 'ask' | 'deny';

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
  /** Puts the call to the user under the id of its ticket, with the model's reason where there is one. */
  readonly requestHumanApproval: (question: {
    id: string;
    purpose?: string;
    abortSignal: AbortSignal;
  }) => Promise<ApprovalDecision>;
  /** The call will never run: the user finds it among what was denied. */
  readonly recordTerminalDenial: (reason: string) => Promise<void>;
  readonly reportReviewerChoice: (choice: ReviewerChoice) => void;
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
  readonly resumes?: SealedResumes;
}

export interface ResumeFacts extends CandidateIdentity {
  readonly eligibilityContext: HostRationaleEligibilityContext;
  readonly finalInput: ToolInput;
  readonly permission: PermissionDecision;
}

export type ResumeStart =
  | {
      readonly ok: true;
      readonly started: unknown;
      /** Where it was the user who allowed the call. */
      readonly answer?: ApprovalDecision;
    }
  | { readonly ok: false; readonly message: string };

/** A call that was allowed after its reasons were heard starts through here, or not at all. */
export interface SealedResumes {
  isValidRequest(resumeRequest: unknown): resumeRequest is SealedRationaleResumeRequest;
  /** Tests all that the approval rested on, and commits the start. */
  start(resumeRequest: SealedRationaleResumeRequest, facts: ResumeFacts): Promise<ResumeStart>;
  /** Writes down how it ended. */
  finish(started: unknown, succeeded: boolean): Promise<boolean>;
  /** It never started, and will not. */
  revoke(resumeRequest: unknown): void;
}
