import type { DesktopShell } from '../../desktop/shell.ts';
import type { Cookie } from '../../desktop/types.ts';
import { validateExternalUrl } from '../../shared/external-url.ts';
import { createLogger } from '../logging/logger.ts';
import { mainWindow } from './app-windows.ts';
import { retainSessionCookiesAcrossRestart } from './auth-partitions.ts';
import { showPage } from './link-window.ts';
import { isDisallowedUserAgentError, LoginCancelledError, type LoginWindowOptions } from './oauth-login-attempt.ts';
import { openPageWindow } from './page-window.ts';

// Windows in which the user signs in to something.
const log = createLogger('sign-in');

const SIZE = { width: 560, height: 720 };

/** Answers once the page is shown. The window ends with the sign-in; `onCancel` hears when it ends without. */
export async function openOAuthLogin(
  shell: Pick<DesktopShell, 'openWindow' | 'system'>,
  url: string,
  { completion, timeoutMs, onCancel }: LoginWindowOptions,
): Promise<void> {
  if (!mainWindow()) throw new Error('OAuth login requires a main window');
  const checked = validateExternalUrl(url);
  if (!checked.ok) throw new Error(`OAuth login: ${checked.error}`);
  const title = new URL(url).hostname;
  const { window, guest } = await openPageWindow(shell, { title, partition: 'oauth-login', ...SIZE });
  let isInBrowser = false;
  const timer = setTimeout(() => {
    onCancel('timed-out');
    window.destroy();
  }, timeoutMs);
  window.on('closed', () => {
    if (isInBrowser) return; // the time is still running there
    clearTimeout(timer);
    onCancel('closed'); // heard only while the sign-in is open
  });
  void completion.then(() => {
    clearTimeout(timer);
    window.destroy();
  });
  guest.on('did-navigate', ({ url: address }) => {
    if (!isDisallowedUserAgentError(address)) return;
    isInBrowser = true;
    window.destroy();
    shell.system.openExternal(url).catch((error: unknown) => {
      log.warn({ err: error }, 'the sign-in page could not be opened in the browser');
      onCancel('failed');
    });
  });
  try {
    await showPage(window, guest, url, 'sign-in');
  } catch (error) {
    clearTimeout(timer);
    throw error;
  }
  if (window.destroyed && !isInBrowser) throw new LoginCancelledError('closed');
}

export interface AuthWindowRequest {
  readonly url: string;
  /** Whose cookies the plugin wants to have in the end. */
  readonly cookieHosts?: readonly string[];
  readonly persistPartition: string;
  readonly windowTitle?: string;
}

export interface AuthWindowResult {
  /** Where the user was when the window closed. */
  readonly url: string;
  readonly cookies: readonly Cookie[];
}

/** Answers when the user closes the window: only the user knows when the sign-in is done. */
export async function openAuthWindow(
  shell: Pick<DesktopShell, 'openWindow' | 'partition'>,
  { url, cookieHosts = [], persistPartition, windowTitle }: AuthWindowRequest,
): Promise<AuthWindowResult> {
  const checked = validateExternalUrl(url);
  if (!checked.ok) throw new Error(`openAuthWindow: ${checked.error}`);
  const title = windowTitle ?? new URL(url).hostname;
  const { window, guest } = await openPageWindow(shell, { title, partition: persistPartition, ...SIZE });
  const closing = new Promise<void>((resolve) => {
    window.on('close', (event) => {
      event.preventDefault(); // the storage is read while its page still lives
      resolve();
    });
    window.on('closed', resolve);
  });
  await Promise.race([showPage(window, guest, url, 'auth window'), closing]);
  await closing;
  const partition = shell.partition(persistPartition);
  try {
    const all = await partition.cookies();
    if (persistPartition.startsWith('persist:')) await retainSessionCookiesAcrossRestart(partition, all);
    const byHost = await Promise.all(cookieHosts.map((host) => partition.cookies(`https://${host}/`)));
    return { url: guest.url(), cookies: byHost.flat() };
  } finally {
    window.destroy();
  }
}
