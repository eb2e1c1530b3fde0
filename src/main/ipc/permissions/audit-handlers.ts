/*
 * Answers what a window asks about the permission audit and the trust in hooks. Both audit
 * requests need the logger, which knows the folder, and fail without it, while a hook list without
 * its service is an empty success.
 */
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { showPermissionAudit, verifyPermissionAudit } from '../../permissions/slash/permission-slash-audit.ts';
import { parsePermissionAuditCommand } from '../../permissions/slash/permission-slash-parser.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

// What was decided, and which scripts may run beside the calls, as the settings show it.

const NO_AUDIT = { ok: false, error: 'audit-unavailable' } as const;

export function registerAuditHandlers({ handle, auditLogger, hookTrust }: PermissionsDomainContext): void {
  handle(PERMISSIONS.auditShow, {}, (_sender, request: unknown) => {
    if (!auditLogger) return NO_AUDIT;
    // The number is put into the command's text so that the parser's checks hold for it: 5 becomes
    // "show --last=5". Without a number the option is left out, and the parser settles the count.
    const last = isRecord(request) && typeof request.last === 'number' ? ` --last=${request.last}` : '';
    const command = parsePermissionAuditCommand(`show${last}`);
    return 'error' in command ? command : showPermissionAudit(command.last, { auditDir: auditLogger.getAuditDir() });
  });

  handle(PERMISSIONS.auditVerify, {}, () => {
    if (!auditLogger) return NO_AUDIT;
    return verifyPermissionAudit({
      auditDir: auditLogger.getAuditDir(),
      secret: auditLogger.getPermissionAuditSecret(),
      sealStore: auditLogger.getPermissionAuditSealStore(),
    });
  });

  handle(
    PERMISSIONS.hookTrustList,
    {},
    () => hookTrust?.listHookTrustState() ?? { ok: true, verb: 'list', active: [], disabled: [] },
  );
}
