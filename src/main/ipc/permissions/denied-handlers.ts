import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

/** What was refused lately, and its second chance, in which the user is always asked. */
export function registerDeniedHandlers({ handle, permissionManager: manager }: PermissionsDomainContext): void {
  const store = () => manager?.getRecentlyDenied();
  handle(PERMISSIONS.recentlyDeniedList, {}, async () => ({ ok: true, entries: (await store()?.list()) ?? [] }));
  handle(PERMISSIONS.recentlyDeniedRerun, { intent: 'payload', auditIntent: true }, async (_sender, { id }) => {
    if (typeof id !== 'string') return { ok: false, error: 'rerun-unavailable' };
    return (await store()?.rerun(id)) ?? { ok: false, error: 'rerun-unavailable' };
  });
}
