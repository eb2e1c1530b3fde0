/*
 * Looks up the workspace bridge on the global `qor` at each call, not at import, and picks the
 * message key for the reveal action by platform.
 */
import type { QorNamespace } from '../../../bridge/globals.ts';
import { readQorPlatform } from '../qor-api.ts';

export const workspace = (): QorNamespace['workspace'] =>
  (globalThis as unknown as { qor: Pick<QorNamespace, 'workspace'> }).qor.workspace;

/** What the file manager of this system is called. */
export function revealLabelKey(): string {
  if (readQorPlatform()?.isDarwin) return 'folderView.revealFinder';
  return navigator.userAgent.includes('Windows') ? 'folderView.revealExplorer' : 'folderView.revealFileManager';
}
