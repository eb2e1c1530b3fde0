import type { ShellRuleSuggestion } from '../../../shared/approval.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isSessionOnlyApprovalMemoryScope, resolveUserApprovalVerdict } from '../../../shared/permission-vocabulary.ts';
import type { RiskLevel } from '../../../shared/risk-verdict.ts';
import type { ApprovalRequest } from '../contracts.ts';
import type { ShellCall } from '../evidence/evidence-sources.ts';
import type { FolderIdentity } from '../folder-identity.ts';
import type { OpenQuestion } from './open-questions.ts';
import { shellCallOfRequest } from './rule-of-request.ts';

// What may be saved from the card of an open question, as the host knows it: a window's word on it counts for nothing.

export interface ApprovalSnapshot extends Pick<
  ApprovalRequest,
  | 'toolName'
  | 'args'
  | 'trustOrigin'
  | 'approvalCacheKey'
  | 'approvalMemory'
  | 'durableApprovalRecordAllowed'
  | 'sessionId'
  | 'verifiedShellCommand'
> {
  readonly source: NonNullable<ApprovalRequest['source']>;
  /** The answer may hold for longer than the conversation. */
  readonly persistentAllowAllowed: boolean;
  readonly projectCwd?: string;
  readonly workingDirectoryIdentity?: FolderIdentity;
  readonly shellRule?: ShellRuleSuggestion;
  /** What rules are compared with. */
  readonly shellCall?: ShellCall;
  /** The user may do without the missing sandbox until the conversation ends. */
  readonly floorSessionGrant?: { readonly code: string };
  readonly hostShellExecutionPlan?: unknown;
  readonly egress?: NonNullable<ApprovalRequest['egressHost']>;
  readonly verdictAtApproval: RiskLevel;
  readonly riskCeilingAtApproval: RiskLevel;
}

const FLOOR_CODE = 'sandbox-unavailable';

export function snapshotOf({ request, card, folder }: OpenQuestion): ApprovalSnapshot {
  const { approvalMemory, durableApprovalRecordAllowed, allowedChoices, hostShellExecutionPermitBinding } = request;
  const verdict = resolveUserApprovalVerdict(request);
  const isSessionOnly = approvalMemory?.kind === 'key' && isSessionOnlyApprovalMemoryScope(approvalMemory.scope);
  return definedFields({
    toolName: request.toolName,
    args: request.args,
    source: request.source ?? 'builtin',
    trustOrigin: request.trustOrigin,
    approvalCacheKey: request.approvalCacheKey,
    approvalMemory,
    durableApprovalRecordAllowed,
    persistentAllowAllowed:
      durableApprovalRecordAllowed !== false &&
      !isSessionOnly &&
      (allowedChoices === undefined || allowedChoices.includes('allow-always')),
    sessionId: request.sessionId,
    projectCwd: card.projectCwd,
    workingDirectoryIdentity: folder,
    shellRule: card.shellRule,
    shellCall: shellCallOfRequest(request),
    floorSessionGrant: request.floorSessionAllowed && { code: FLOOR_CODE },
    hostShellExecutionPlan: (hostShellExecutionPermitBinding as { plan?: unknown } | undefined)?.plan,
    verifiedShellCommand: request.verifiedShellCommand,
    egress: request.egressHost,
    verdictAtApproval: verdict,
    riskCeilingAtApproval: verdict,
  }) as ApprovalSnapshot;
}
