import type { ApprovalPolicyView } from '../../../contract/types/permissions.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import type { MergedPolicy } from '../../permissions/approval/policy-document.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

export function registerPolicyHandlers({ handle, approvalPolicy }: PermissionsDomainContext): void {
  handle(PERMISSIONS.policyGet, {}, () => viewOf(approvalPolicy.current()));

  handle(PERMISSIONS.policySet, { intent: 'payload', auditIntent: true }, async (_sender, { patch }) => {
    const requireExplicitApproval: unknown = isRecord(patch) ? patch.requireExplicitApproval : undefined;
    if (typeof requireExplicitApproval !== 'boolean') return { ok: false, error: 'invalid-policy' };
    try {
      return { ok: true, ...viewOf(await approvalPolicy.change({ requireExplicitApproval })) };
    } catch (error) {
      if (error instanceof CodedError) return { ok: false, error: error.code, message: error.message };
      throw error;
    }
  });
}

const viewOf = (policy: MergedPolicy): ApprovalPolicyView => {
  const { requireExplicitApproval, managed, source, adminPath, adminStatus, adminReason } = policy;
  const editable = !managed && adminPath === undefined;
  return definedFields({ requireExplicitApproval, editable, source, adminPath, adminStatus, adminReason });
};
