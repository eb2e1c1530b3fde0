/*
 * Passes the page's update requests on to the updater, and answers that it is idle, or that the
 * action failed, while there is none.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { AutoUpdater } from '../../release/auto-updater.ts';
import type { Ipc } from '../handle.ts';

interface UpdateNeeds extends Pick<Ipc, 'handle'> {
  /** It comes after the windows, and not on every host. */
  readonly autoUpdater?: Pick<AutoUpdater, 'state' | 'download' | 'install' | 'skip'>;
}

export function registerUpdateIpc(context: UpdateNeeds): void {
  // `autoUpdater` is not taken out here: it may be set after registration, so the handlers read it
  // from `context` on every call.
  const { handle } = context;
  const { getState, downloadNow, installNow, skipVersion } = CHANNELS.update;
  handle(getState, {}, () => context.autoUpdater?.state ?? { kind: 'idle' });
  handle(downloadNow, {}, () => context.autoUpdater?.download() ?? { ok: false });
  handle(installNow, {}, () => context.autoUpdater?.install() ?? { ok: false });
  handle(skipVersion, {}, () => context.autoUpdater?.skip() ?? { ok: false });
}
