import type { QorNamespace } from '../../../../../bridge/globals.ts';

/** A page that stands alone has none. */
export const permissionApi = (): QorNamespace['permission'] | undefined =>
  (globalThis as unknown as { qor?: Pick<QorNamespace, 'permission'> }).qor?.permission;
