import type { QorNamespace } from '../../../../bridge/globals.ts';
import type { IpcResult } from '../../../../contract/ipc-result.ts';

/** Hands a file to the program that the system has for it. The main process checks whether it may. */
export const openInDefaultApp = (path: string): Promise<IpcResult> =>
  (globalThis as unknown as { qor: Pick<QorNamespace, 'attach'> }).qor.attach.openExternal(path);
