import type { ToolSchemaEntry } from '../models/provider.ts';
import type { ToolUse } from './tool-ports.ts';

// A risky call may first have to be justified: the model gets one round in which it can do nothing but give its reasons,
// then a reviewer or the user decides. The engine only carries the records between those who make and judge them.

/** The user's request that a justification is measured against. A turn without one has no such rounds. */
export interface RequestAnchor {
  readonly anchorId: string;
  readonly sessionId: string;
  readonly turnId: string;
}

/** How the turn began, and whether anything from outside has entered it since. */
export interface RationaleProvenance {
  readonly startedFromUserKeyboard: boolean;
  readonly taint: 'none' | 'external-content' | 'other-principal';
}

export interface RationaleEligibilityContext {
  readonly headless: boolean;
  readonly forceModal: boolean;
  readonly approvalReasonPrefix: string | null;
}

export interface RationaleRequiredControl {
  readonly ticketId: string;
  readonly sealedAction: { readonly toolUseId: string; readonly toolName: string };
  readonly eligibilityContext: RationaleEligibilityContext;
}

export type RationaleGenerationFailure = 'generation-timeout' | 'generation-unavailable' | 'generation-error';

export type RationaleRoundOutcome =
  | { kind: 'batch-decision'; decision: unknown; usage: RationaleUsage | null }
  | { kind: 'interrupted'; usage: null }
  | {
      kind: 'generation-failure';
      generationOutcome: RationaleGenerationFailure;
      streamKind: 'interrupted' | 'stream_error' | 'context_error';
      classification: string;
      usage: null;
    };

export interface RationaleUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
  reasoningTokens?: number;
}

export interface RationaleCoordinatorPort {
  readonly requestAnchor: RequestAnchor;
  readonly rationaleProvenance: RationaleProvenance;
  handleRationaleRoundResult(input: {
    ticketId: string;
    result: RationaleRoundOutcome;
    abortSignal?: AbortSignal;
  }): Promise<{ modelDenied?: boolean; autoApproved?: boolean } | null>;
  promptForApproval(
    ticketId: string,
    options: { abortSignal?: AbortSignal },
  ): Promise<{ outcome: string; reason?: string } | null>;
  createSealedResume(input: {
    ticketId: string;
    currentEligibilityContext: RationaleEligibilityContext;
  }): Promise<{ resumeRequest: unknown } | null>;
  abort(ticketId: string): unknown;
}

export interface RationaleCoordinatorRequest {
  requestAnchor: RequestAnchor;
  rationaleProvenance: RationaleProvenance;
  sessionId: string;
  userRoleTexts: string[];
  getUserRoleTexts(): string[];
}

/** The pure functions over these records. */
export interface RationaleContracts {
  createRequestAnchor(input: {
    inputOrigin: string;
    sessionId: string;
    turnId: string;
    inputMessageId: string;
    rawIntent: string;
  }): RequestAnchor | null;
  projectRationaleControlForModel(control: RationaleRequiredControl): unknown;
  createRationaleOnlyRoundContract(control: RationaleRequiredControl): { schemas: ToolSchemaEntry[] };
  evaluateRationaleOnlyBatch(control: RationaleRequiredControl, calls: ToolUse[], now: number): unknown;
  createCancelledSiblingProposalGuard(input: { anchorId: string; toolName: string; originalInput: unknown }): unknown;
}
