import type { AppWindow } from '../../../desktop/types.ts';
import { mainWindow, onAppWindowClosed, onAppWindowOpened } from '../../windows/app-windows.ts';
import { approvalSurfaces, updateApprovalSurface } from './approval-surfaces.ts';

/**
 * Gives the questions of a closed window to those that are left. The main conversation is that of all windows, so one of them always
 * shows it.
 */
export function followAppWindows(mainSessionId: () => string | undefined): void {
  const showHere = () => {
    const surface = mainWindow()?.contents ?? null;
    updateApprovalSurface({ kind: 'attach-unattributed', surface });
    const sessionId = mainSessionId();
    if (surface && sessionId !== undefined && !approvalSurfaces.resolve(sessionId)) {
      updateApprovalSurface({ kind: 'attach', sessionId, surface });
    }
  };
  showHere();
  onAppWindowOpened(showHere);
  onAppWindowClosed(({ contents }: AppWindow) => {
    updateApprovalSurface({ kind: 'release-owner', surface: contents });
    showHere();
  });
}
