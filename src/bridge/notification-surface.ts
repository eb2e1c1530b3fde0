import { CHANNELS } from '../contract/app-contract.ts';
import type { NotificationRecord } from '../contract/types/app.ts';
import type { Channels } from './channels.ts';

const { toast, clicked } = CHANNELS.notification;

/** The main process holds its notices back until a window says that somebody listens. */
export function notificationSurface({ invoke, subscribe }: Channels) {
  let notificationHistorySubscribers = 0;
  // Only a report: when it fails the window still hears what comes later.
  const setNotificationHistoryReady = (ready: boolean) => void invoke(toast, { ready }).catch(() => {});

  return {
    onNotificationToast: (handler: (notice: NotificationRecord) => void): (() => void) => {
      const unsubscribe = subscribe(toast, handler); // first: what is released at once must find its listener
      if (++notificationHistorySubscribers === 1) setNotificationHistoryReady(true);
      let live = true;
      return () => {
        if (!live) return;
        live = false;
        unsubscribe();
        if (--notificationHistorySubscribers === 0) setNotificationHistoryReady(false);
      };
    },
    onNotificationClicked: (handler: (click: unknown) => void) => subscribe(clicked, handler),
    notifyClick: (click: unknown) => invoke(clicked, click),
  };
}
