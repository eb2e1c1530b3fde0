import type { IpcFailure } from '../../contract/ipc-result.ts';
import { isAppPageUrl, isFloatingDockUrl } from '../../contract/app-pages.ts';
import type { MessageSender, MessageWindow } from './messages.ts';

/** The main frame of a window, showing the application's own page. Cards, guests and previews all fail one of the three. */
export const validateHostRendererSender = ({ contents, frame }: MessageSender): boolean =>
  contents.kind === 'window' && !contents.destroyed && frame.isMain && isAppPageUrl(frame.url);

/** The same, and the window still is one of the application's: asked again before the last step of slow work. */
export const isAppWindowSender = (
  sender: MessageSender,
  { getAppWindows }: { getAppWindows: () => readonly MessageWindow[] },
): boolean =>
  validateHostRendererSender(sender) && getAppWindows().some(({ contents }) => contents.id === sender.contents.id);

export const isFloatingDockSender = ({ contents, frame }: MessageSender): boolean =>
  !contents.destroyed && isFloatingDockUrl(frame.url);

interface AuditLog {
  log(row: { timestamp: string; sessionId: string; type: string; input: string }): unknown;
}

const sessions = new WeakMap<object, () => string | undefined>();

/** Refusals name the conversation that was open when they happened, so its id is read anew for each. */
export const bindAuditLoggerSession = (audit: object, currentSessionId: () => string | undefined): void =>
  void sessions.set(audit, currentSessionId);

/** Leaves one record of a refused request. A handler refuses the same whether or not the log works. */
export function auditRefusedChannel(
  audit: AuditLog | undefined,
  channel: string,
  sender: MessageSender,
  error: IpcFailure['error'] = 'unauthorized-frame',
): void {
  if (!audit) return;
  try {
    const input = { channel, error, contentsId: sender.contents.id, conversation: sessions.get(audit)?.() };
    const row = { sessionId: 'ipc-guard', type: 'warn', input: JSON.stringify(input) };
    const written = audit.log({ timestamp: new Date().toISOString(), ...row });
    if (written instanceof Promise) written.catch(() => {}); // the log reports its own failures
  } catch {
    // the log reports its own failures
  }
}
