import type { NotificationRecord } from '../../../contract/types/app.ts';
import { t } from '../../../i18n/runtime.ts';
import { formatIpcError } from '../format-ipc-error.ts';
import { hasCardOfItsOwn, type NoticeInput, shorten } from './notice.ts';
import type { NoticeCenter } from './notice-center.ts';
import type { ToastQueue } from './toast-queue.ts';

export interface PluginOutcome {
  slug: string;
  success: boolean;
  error?: string;
  message?: string;
}

type Subscribe<T> = (handler: (payload: T) => void) => () => void;

/** What the bridge tells of. A window without one of them hears nothing of it. */
export interface NotificationEvents {
  onNotificationToast: Subscribe<NotificationRecord>;
  onPluginInstallResult: Subscribe<PluginOutcome>;
  onPluginUninstallResult: Subscribe<PluginOutcome>;
}

interface Places {
  history: NoticeCenter;
  toasts: Pick<ToastQueue, 'upsertToast'>;
}

/** Brings what the main process tells into the window's notices, for as long as the window lives. */
export function followNotifications(events: Partial<NotificationEvents>, { history, toasts }: Places): void {
  const openedAt = Date.now();

  events.onNotificationToast?.((notification) => {
    const notice = noticeOf(notification);
    if (!notice) return;
    const before = history.getLatest();
    const id = history.receive(`notification:${notification.id}`, notice);
    const isNew = history.getLatest() !== before;
    // What happened before the window opened is in its history; one toast after another would only get in the way.
    if (isNew && (notice.sticky || notification.createdAt >= openedAt)) toasts.upsertToast(id, notice);
  });
  events.onPluginInstallResult?.((outcome) => {
    const { target, notice } = outcomeNotice(outcome, 'install');
    toasts.upsertToast(history.upsert(`install:plugin:${target}`, notice), notice);
  });
  events.onPluginUninstallResult?.((outcome) => {
    const { notice } = outcomeNotice(outcome, 'uninstall');
    toasts.upsertToast(history.push(notice), notice);
  });
}

function noticeOf({ id, createdAt, kind, title, body, sticky, contextRef }: NotificationRecord) {
  const notification = { kind, contextRef };
  if (hasCardOfItsOwn(notification) || typeof id !== 'string' || !id || !Number.isFinite(createdAt)) return undefined;
  const mustBeRead = sticky === true; // it says what is wrong and what to do, and that at its end
  return {
    createdAt,
    severity: mustBeRead ? 'warning' : kind === 'routine' ? 'success' : 'info',
    message: `${shorten(title, 64)}: ${mustBeRead ? body : shorten(body, 80)}`,
    ttlMs: 5000,
    ...(mustBeRead && { sticky }),
    notification,
  } satisfies NoticeInput;
}

const OUTCOMES = {
  install: { success: 'useStatusBarInstall.installSuccess', failure: 'useStatusBarInstall.installFailure' },
  uninstall: { success: 'useStatusBarInstall.uninstallSuccess', failure: 'useStatusBarInstall.uninstallFailure' },
} as const;

function outcomeNotice({ slug, success, error, message }: PluginOutcome, did: keyof typeof OUTCOMES) {
  const target = shorten(slug, 64);
  const notice: NoticeInput = success
    ? { severity: 'success', message: t(OUTCOMES[did].success, { target }) }
    : {
        severity: 'error',
        message: t(OUTCOMES[did].failure, { target, error: shorten(formatIpcError(error, message), 200) }),
        ttlMs: 10_000,
      };
  return { target, notice };
}
