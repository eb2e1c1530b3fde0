import type { DesktopShell } from '../../desktop/shell.ts';
import type { AppWindow, PageContents } from '../../desktop/types.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { openPageWindow } from './page-window.ts';

export interface LinkWindowOptions {
  /** Already known to be a web address. */
  readonly url: string;
  readonly persistPartition?: string;
  readonly windowTitle?: string;
  readonly width?: number;
  readonly height?: number;
}

/** Shows one web page. Answers once it is there, or once the user has closed the window. */
export async function openLinkWindow(
  shell: Pick<DesktopShell, 'openWindow'>,
  options: LinkWindowOptions,
): Promise<void> {
  const { url, persistPartition = 'link-window', windowTitle: title = 'External Link' } = options;
  const { width = 1024, height = 768 } = options;
  const { window, guest } = await openPageWindow(shell, { title, partition: persistPartition, width, height });
  await showPage(window, guest, url, 'link-window');
}

/** What cannot be loaded closes its window again. A page that sends the user on while it loads has not failed. */
export async function showPage(window: AppWindow, guest: PageContents, url: string, name: string): Promise<void> {
  const shown = new Promise<void>((resolve) => {
    guest.on('did-navigate', () => resolve());
    window.on('closed', resolve);
  });
  const loaded = guest.load(url).catch((error: unknown) => {
    const reason = errorMessageOf(error).replace(`${url}: `, '');
    const isGone = window.destroyed || (error instanceof CodedError && error.code === 'page-gone');
    if (isGone || reason.includes('ERR_ABORTED')) return shown;
    window.destroy();
    throw new CodedError('load-failed', `${name} load failed (${reason})`, { cause: error });
  });
  await Promise.race([shown, loaded]);
}
