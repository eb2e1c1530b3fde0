import { t } from '../../i18n/runtime.ts';
import type { ApprovalMemory } from '../../shared/approval.ts';
import { CodedError } from '../../shared/coded-error.ts';
import type { RationaleCoordinatorPort, RationaleRequiredControl } from '../conversation/rationale-ports.ts';
import {
  type AuthorizationRequiredState,
  issueAuthorizationRequiredControl,
} from '../permissions/authorization-required.ts';
import { NO_APPROVER_REASON, type PermissionDecision } from '../permissions/contracts.ts';
import type { AuditedCall, CallAuditMetadata } from './audit/audit-rows.ts';
import type { AuditWriter } from './audit/audit-writer.ts';
import type {
  ExecuteOptions,
  HookChainEntry,
  PermissionContext,
  ToolCallMeta,
  ToolCategory,
  ToolInput,
  ToolRecord,
  ToolUse,
  ToolUseResult,
  TrustLevel,
} from './contracts.ts';
import type { HookRunner } from './in-process-hooks.ts';
import type { ResolvedOperation } from './registry/operation-policy.ts';
import type { PreparedShellCall, ToolExecutorServices } from './ports.ts';
import type { RateLimiter } from './rate-limiter.ts';
import type { ResumeContext } from './rationale/sealed-resume.ts';

// One call on its way from the model's words to their effect. Each step reads what earlier ones found and adds its own;
// a step that ends the call throws a refusal.

export interface CallServices extends ToolExecutorServices {
  /** The whole way once more, for a call that follows from this one. */
  readonly runAgain: (request: CallRequest) => Promise<ToolUseResult | RationaleRequiredControl>;
  readonly hookRunner: HookRunner;
  readonly audit: AuditWriter;
  readonly rateLimiter: RateLimiter;
}

/** The batch that a call belongs to, where a risky call can be given back to the model for its reasons. */
export interface RationaleBatch {
  readonly runtime: RationaleCoordinatorPort;
  readonly batchId: string;
  readonly originalToolUseIds: readonly string[];
  readonly completedToolUseIds: readonly string[];
}

export interface CallRequest {
  readonly toolUse: ToolUse;
  readonly batchId: string;
  readonly displayOrder: number;
  readonly options: ExecuteOptions;
  readonly rationaleBatch?: RationaleBatch;
  readonly resume?: ResumeContext;
}

/** A decision of the permission manager, or one that a later step put in its place. */
export type CallDecision = Omit<PermissionDecision, 'pipelineRequest'> &
  Partial<Pick<PermissionDecision, 'pipelineRequest'>>;

/** Ends a call with an answer for the model. */
export class CallRefusal extends CodedError {
  readonly decision: CallDecision | undefined;

  /** Without a decision the call failed; nobody denied it. */
  constructor(content: string, decision?: CallDecision) {
    super('call-refused', content);
    this.name = 'CallRefusal';
    this.decision = decision;
  }
}

export const denial = (reason: string, reasonCode: string, more: Partial<CallDecision> = {}): CallDecision => ({
  ...more,
  decision: 'deny',
  reason,
  reasonCode,
});

export class ToolCall {
  readonly services: CallServices;
  readonly request: CallRequest;
  readonly tool: ToolRecord;
  readonly trust: TrustLevel;
  readonly cwd: string;
  readonly permissionContext: PermissionContext;
  readonly meta: ToolCallMeta;
  readonly startedAt: number;

  /** As the model gave it, until a hook of the host changes it. */
  input: ToolInput;
  category: ToolCategory;
  operation: ResolvedOperation | undefined;
  /** Absolute paths that the input names. */
  targets: readonly string[] = [];
  sensitivePathsAdjacent: readonly string[] = [];
  /** A path that lies in no folder of the call, so that the user has to open it. */
  outsidePath: string | undefined;
  /** What the user or a rule opened for this call alone. */
  openedPaths: readonly string[] = [];
  approvalCacheKey: string | undefined;
  approvalMemory: ApprovalMemory = { kind: 'args' };
  shell: PreparedShellCall | undefined;
  rateLimitRemaining: number | undefined;

  decision: CallDecision | undefined;
  /** What the permission manager issued last. Only it can be decided again. */
  issued: PermissionDecision | undefined;
  humanApproved = false;
  approvedEpoch: string | undefined;
  resumePassed = false;
  permit: unknown;
  routeGrant: unknown;
  control: RationaleRequiredControl | undefined;

  readonly hookChain: HookChainEntry[] = [];
  readonly hookFeedback: string[] = [];
  authorizationRequired: AuthorizationRequiredState | undefined;
  denialIsListed = false;

  constructor(
    services: CallServices,
    request: CallRequest,
    facts: Pick<ToolCall, 'tool' | 'trust' | 'cwd' | 'permissionContext' | 'startedAt'>,
  ) {
    const { toolUse, batchId, displayOrder } = request;
    const { tool } = facts;
    this.services = services;
    this.request = request;
    this.tool = tool;
    this.trust = facts.trust;
    this.cwd = facts.cwd;
    this.permissionContext = facts.permissionContext;
    this.startedAt = facts.startedAt;
    this.input = toolUse.input;
    this.category = tool.category;
    this.meta = {
      groupId: batchId,
      toolUseId: toolUse.id,
      displayOrder,
      source: tool.source,
      category: tool.category,
      ...(tool.pluginId && { pluginId: tool.pluginId }),
      ...(tool.mcpServerId && { mcpServerId: tool.mcpServerId }),
    };
  }

  get sessionId(): string | undefined {
    return this.request.options.sessionId;
  }

  get signal(): AbortSignal | undefined {
    return this.request.options.abortSignal;
  }

  get allowedDirectories(): readonly string[] {
    const { getAdditionalDirectories, additionalDirectories = [] } = this.permissionContext;
    return getAdditionalDirectories?.() ?? additionalDirectories;
  }

  get canAskPerson(): boolean {
    const { headless, approvalSurface } = this.permissionContext;
    return !headless && approvalSurface !== 'unavailable' && this.services.approvalGate !== undefined;
  }

  get audit(): CallAuditMetadata {
    const { shell, routeGrant, input, tool } = this;
    const correlation = routeGrant === undefined ? undefined : shell?.correlationOf?.(routeGrant);
    const operation = input['operation'];
    return {
      toolUseId: this.meta.toolUseId,
      ...(shell && { executionPlan: shell.shownPlan, executionRoute: shell.shownRoute }),
      ...(correlation !== undefined && { workloadBrokerCorrelation: correlation }),
      ...(tool.operationPolicy && { governedOperation: typeof operation === 'string' ? operation : null }),
    };
  }

  get audited(): AuditedCall {
    const { tool, category, permissionContext, cwd, audit } = this;
    const { trustOrigin } = permissionContext;
    return { toolName: tool.name, source: tool.source, category, trustOrigin, directory: cwd, audit };
  }

  /** Takes over what the permission manager issued. For a tool of the host that needs no rules, the tool itself speaks. */
  decide(issued: PermissionDecision): CallDecision {
    const { decisionOverride, name } = this.tool;
    this.issued = issued;
    this.decision = issued;
    if (!decisionOverride || issued.reasonCode !== 'unsupported-tool-kind') return issued;
    this.decision =
      decisionOverride === 'ask'
        ? { ...issued, decision: 'ask', reason: t('be_executor.metaApproval', { name }), reasonCode: 'meta-ask' }
        : { ...issued, decision: 'allow', reason: 'The host allows this tool.', reasonCode: 'meta-allow' };
    return this.decision;
  }

  /** What the user is told the question is about. */
  get question(): string {
    const { decision, outsidePath } = this;
    const isAboutFolder = outsidePath !== undefined && decision?.decision === 'allow';
    return isAboutFolder ? t('be_executor.outsideFolders', { path: outsidePath }) : (decision?.reason ?? '');
  }

  /** The call ends here. Every refusal for want of a person also says so to the turn, which then stops. */
  refuse(content: string, decision: CallDecision): never {
    this.decision = decision;
    if (decision.reason === NO_APPROVER_REASON) this.noteApprovalUnavailable();
    throw new CallRefusal(content, decision);
  }

  deny(reason: string, reasonCode: string): never {
    return this.refuse(reason, denial(reason, reasonCode, this.decision));
  }

  noteApprovalUnavailable(): void {
    if (this.permissionContext.approvalSurface !== 'unavailable') return;
    const { tool, category, shell } = this;
    this.authorizationRequired ??= issueAuthorizationRequiredControl({
      kind: 'tool',
      toolName: tool.name,
      source: tool.source,
      category,
      reason: 'approval-surface-unavailable',
      ...(shell && { executionPlan: shell.shownPlan }),
    }).state;
  }

  reportReview(status: 'reviewing' | 'auto_approved' | 'needs_approval' | 'failed', more: ReviewDetails = {}): void {
    const { tool, category, meta, request } = this;
    request.options.callbacks?.onPermissionReview?.({
      status,
      toolName: tool.name,
      toolCategory: category,
      source: tool.source,
      groupId: meta.groupId,
      toolUseId: meta.toolUseId,
      displayOrder: meta.displayOrder,
      ...(this.approvalPurpose !== undefined && { approvalPurpose: this.approvalPurpose }),
      ...more,
    });
  }

  /** Why the model wants a command to run outside the sandbox. */
  get approvalPurpose(): string | undefined {
    const { justification } = this.input;
    return this.shell && typeof justification === 'string' && justification.trim() ? justification : undefined;
  }
}

interface ReviewDetails {
  verdictLevel?: 'low' | 'medium' | 'high';
  reason?: string;
}
