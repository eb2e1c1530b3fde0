/*
 * Connects the window's toast queue to the status bar: it subscribes to the snapshot and turns
 * clicks into queue calls by toast id or kind.
 */
import { useSyncExternalStore } from 'react';
import { useWindowService } from '../shell/window-services.ts';
import { useOpenNotification } from './open-notification.ts';
import { StatusBar } from './status-bar.tsx';

export default function WindowStatusBar() {
  const queue = useWindowService('toasts');
  const { persistent, visibleToast, pendingCount } = useSyncExternalStore(queue.subscribe, queue.getSnapshot);
  const openerOf = useOpenNotification();
  const open = openerOf(visibleToast?.notification);
  return (
    <StatusBar
      persistent={persistent}
      visibleToast={visibleToast}
      pendingCount={pendingCount}
      onToastClick={
        open &&
        (({ id }) => {
          // The toast leaves the queue before its notification opens, so it does not stay on top
          // of what was opened.
          queue.removeToast(id);
          open();
        })
      }
      onToastDismiss={({ id }) => queue.removeToast(id)}
      onToastSuppress={({ kind }) => kind && queue.suppressToastKind(kind)}
    />
  );
}
