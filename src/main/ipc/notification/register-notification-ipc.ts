/*
 * Connects the windows to the notification service: one request reports whether the sender is
 * ready for toasts, the other passes on a click. Both check the shape of their argument first and
 * answer invalid-arguments without calling the service.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { NotificationService } from '../../notifications/notification-service.ts';
import type { Ipc } from '../handle.ts';

interface NotificationDomainNeeds extends Pick<Ipc, 'handle'> {
  readonly notificationService: Pick<NotificationService, 'setListening' | 'open'>;
}

export function registerNotificationIpc({ handle, notificationService }: NotificationDomainNeeds): void {
  handle(CHANNELS.notification.toast, {}, (sender, report) => {
    if (!isRecord(report) || typeof report.ready !== 'boolean') return { ok: false, error: 'invalid-arguments' };
    notificationService.setListening(sender, report.ready);
    return { ok: true };
  });

  handle(CHANNELS.notification.clicked, {}, (_sender, click) => {
    if (!isRecord(click) || typeof click.kind !== 'string') return { ok: false, error: 'invalid-arguments' };
    // Only kind has been checked; contextRef goes on as it came, so the service must expect any
    // value.
    notificationService.open({ kind: click.kind, contextRef: click.contextRef });
    return { ok: true };
  });
}
