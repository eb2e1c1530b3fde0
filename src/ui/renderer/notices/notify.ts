import { hasCardOfItsOwn } from './notice.ts';
import type { NoticeCenter } from './notice-center.ts';
import type { ToastInput } from './toast.ts';
import type { ToastQueue } from './toast-queue.ts';

/** Tells the user something. Answers the id of the notice. */
export type Notify = (notice: ToastInput) => string;

declare module '../shell/window-services.ts' {
  interface WindowServices {
    notify: Notify;
  }
}

interface Places {
  history: Pick<NoticeCenter, 'push' | 'upsert'>;
  toasts: Pick<ToastQueue, 'upsertToast'>;
}

// Each notice goes into the history, and from there onto the screen for a while. What a toast offers to do passes with it.
export function createNotify({ history, toasts }: Places): Notify {
  return (toast) => {
    const { action: _action, suppressible: _suppressible, ...notice } = toast;
    const id = history.push(notice);
    if (!hasCardOfItsOwn(toast.notification)) toasts.upsertToast(id, toast);
    return id;
  };
}
