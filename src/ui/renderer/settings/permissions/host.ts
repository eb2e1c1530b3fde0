/*
 * Fetches the permission parts of the global bridge anew at each call, and throws where there is
 * none.
 */
import type { QorNamespace } from '../../../../bridge/globals.ts';

export type PermissionHost = Pick<QorNamespace, 'permission' | 'policy' | 'userApproval'>;

export function permissionHost(): PermissionHost {
  const { qor } = globalThis as unknown as { qor?: PermissionHost };
  if (!qor) throw new Error('The permissions cannot be reached from this page.');
  return qor;
}
