import type { RiskLevel } from '../../../shared/risk-verdict.ts';
import type { ApprovalScope } from './approval-keys.ts';

export interface UserApprovalRecord {
  sessionId?: string;
  /** Where it was given. */
  projectCwd?: string;
  decision?: 'allow' | 'deny';
  approvedAt: string;
  scope: ApprovalScope;
  /** How risky the call looked to the user. */
  verdictAtApproval: RiskLevel;
  /** Up to which risk it may be used again. */
  riskCeilingAtApproval?: RiskLevel;
  /** The user's own words. */
  nlJustification: string | null;
  revokedAt: string | null;
  toolName: string;
  source: string;
  trustOrigin?: string;
  approvalCacheKey?: string;
  rememberBy: 'key' | 'args';
  /** Of an answer about a target: the arguments that the user saw. */
  argsIdentity?: string;
}

export type UserApprovalListEntry = { key: string } & Pick<
  UserApprovalRecord,
  | 'projectCwd'
  | 'sessionId'
  | 'decision'
  | 'approvedAt'
  | 'scope'
  | 'verdictAtApproval'
  | 'nlJustification'
  | 'revokedAt'
> &
  Partial<Pick<UserApprovalRecord, 'toolName' | 'source'>>;

export function toUserApprovalListEntry(key: string, record: UserApprovalRecord): UserApprovalListEntry {
  const { projectCwd, sessionId, decision, approvedAt, scope, verdictAtApproval, nlJustification, revokedAt } = record;
  const { toolName, source } = record;
  return {
    ...(projectCwd !== undefined && { projectCwd }),
    ...(sessionId !== undefined && { sessionId }),
    key,
    ...(decision !== undefined && { decision }),
    approvedAt,
    scope,
    verdictAtApproval,
    nlJustification,
    revokedAt,
    ...(toolName !== undefined && { toolName }),
    ...(source !== undefined && { source }),
  };
}
