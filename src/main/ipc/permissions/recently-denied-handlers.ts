import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

/** What was refused lately, and "run it after all". */
export function registerRecentlyDeniedHandlers({ handle, permissionManager }: PermissionsDomainContext): void {
  const store = () => permissionManager?.getRecentlyDenied();

  handle(PERMISSIONS.recentlyDeniedList, {}, async () => ({ ok: true, entries: (await store()?.list()) ?? [] }));

  handle(PERMISSIONS.recentlyDeniedRerun, { intent: 'payload', auditIntent: true }, async (_sender, request) => {
    const id = isRecord(request) ? request.id : undefined;
    const denied = store();
    if (typeof id !== 'string' || !denied) return { ok: false, error: 'rerun-unavailable' };
    return denied.rerun(id);
  });
}
