import type { UserApprovalRecordEntry } from '../../../contract/types/permissions.ts';
import { type IpcFailure, UNAUTHORIZED_FRAME_RESULT } from '../../../contract/ipc-result.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { isRiskLevel } from '../../../shared/risk-verdict.ts';
import { listUserApprovals, revokeUserApproval } from '../../permissions/answers/approval-memory.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';
import { saveCardApproval } from './save-card-approval.ts';
import { saveCardRule } from './save-card-rule.ts';

// What the user wants remembered of their answers, and what they take back.

const isOneOf = (value: unknown, ...words: string[]) => words.some((word) => word === value);

export function registerUserApprovalHandlers(context: PermissionsDomainContext): void {
  const { handle, approvalGate, auditLogger, permissionManager: manager } = context;

  /** Every change stands in the log, and a refusal is an answer. */
  const audited = async <T extends { ok: boolean }>(
    action: string,
    detail: object,
    change: () => Promise<T>,
  ): Promise<T | IpcFailure> => {
    try {
      const answer = await change();
      if (!answer.ok) return answer;
      const output = JSON.stringify({ action, who: 'user-ui', ...detail });
      auditLogger?.log({ timestamp: new Date().toISOString(), sessionId: 'permissions', type: 'approval', output });
      return answer;
    } catch (error) {
      if (error instanceof CodedError) return { ok: false, error: error.code, message: error.message };
      throw error;
    }
  };

  handle(PERMISSIONS.userApprovalList, {}, (_sender, request) => ({
    ok: true,
    approvals: listUserApprovals(isRecord(request) && request.scope === 'session' ? 'session' : 'stored'),
  }));

  handle(PERMISSIONS.userApprovalRevoke, { intent: 'payload', auditIntent: true }, async (_sender, request) => {
    const key = isRecord(request) ? request.key : undefined;
    if (typeof key !== 'string' || key === '') return { ok: false, error: 'invalid-key' };
    return audited('revoke', { key }, async () => {
      await revokeUserApproval(key);
      return { ok: true };
    });
  });

  handle(PERMISSIONS.userApprovalRecord, { intent: 'payload', auditIntent: true }, async ({ contents }, entry) => {
    if (!isEntry(entry)) return { ok: false, error: 'invalid-approval' };
    const { requestId, toolName, decision, scope } = entry;
    const snapshot = approvalGate.getRequestSnapshot(requestId);
    if (!snapshot) return { ok: false, error: 'not-pending' };
    if (!approvalGate.canAccessRendererRequest(requestId, contents, 'desk')) return UNAUTHORIZED_FRAME_RESULT;
    // The question may end while its answer is being written.
    const authority = { isCurrent: () => approvalGate.getRequestSnapshot(requestId) !== undefined };
    return audited('record', { toolName, decision, scope }, () =>
      entry.rule === undefined
        ? saveCardApproval(approvalGate, snapshot, entry, authority)
        : saveCardRule(snapshot, entry, { gate: approvalGate, manager, authority }),
    );
  });
}

const isEntry = (entry: unknown): entry is UserApprovalRecordEntry =>
  isRecord(entry) &&
  typeof entry.requestId === 'string' &&
  typeof entry.toolName === 'string' &&
  isOneOf(entry.decision, 'allow', 'deny') &&
  isOneOf(entry.scope, 'session', 'persistent', 'global') &&
  isRiskLevel(entry.verdictAtApproval) &&
  (entry.nlJustification === null || typeof entry.nlJustification === 'string');
