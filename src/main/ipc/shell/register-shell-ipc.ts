/*
 * Passes a window's URL to the desktop host and turns the outcome into an answer; without a
 * desktop the answer is 'open-failed'.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import type { DesktopHostServices } from '../../composition/host-services.ts';
import type { Ipc } from '../handle.ts';

interface ShellNeeds extends Pick<Ipc, 'handle'> {
  readonly desktop?: Pick<DesktopHostServices, 'shellOpenExternal'>;
}

export function registerShellIpc({ handle, desktop }: ShellNeeds): void {
  handle(CHANNELS.shell.openExternal, { senders: 'host+dock' }, async (_sender, url) => {
    if (!desktop) return { ok: false, error: 'open-failed' };
    try {
      await desktop.shellOpenExternal(url);
      return { ok: true };
    } catch (error) {
      // A coded error becomes an answer with its code; anything else is rethrown and fails the
      // request.
      if (error instanceof CodedError) return { ok: false, error: error.code, message: error.message };
      throw error;
    }
  });
}
