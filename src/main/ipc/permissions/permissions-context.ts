import type { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import type { ApprovalServices } from '../../permissions/approval/approval-stage.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import type { Ipc, IpcNeeds } from '../handle.ts';

/** What the requests about permissions work with. */
export interface PermissionsDomainContext
  extends
    Pick<Ipc, 'handle'>,
    Pick<IpcNeeds, 'getAppWindows'>,
    Pick<ApprovalServices, 'approvalGate' | 'approvalPolicy'> {
  readonly permissionManager?: PermissionManager;
  readonly auditLogger?: AuditLogger;
}
