import { use, useMemo } from 'react';
import { isRecord } from '../../../shared/is-record.ts';
import { type WindowServices, WindowServicesContext } from '../shell/window-services.ts';
import type { NotificationRef } from './notice.ts';

type Ways = Partial<Pick<WindowServices, 'conversationActions' | 'viewNavigation'>>;

/** The way to what a notification speaks of. Some speak of nothing that has a place in the window. */
function notificationOpener(services: Ways, notification: NotificationRef | undefined): (() => void) | undefined {
  if (!notification) return undefined;
  const { kind, contextRef } = notification;
  const { conversationActions, viewNavigation } = services;
  const sessionId = isRecord(contextRef) ? contextRef.sessionId : undefined;
  if (typeof sessionId === 'string' && conversationActions) return () => void conversationActions.open(sessionId);
  if (kind === 'routine' && viewNavigation) return () => viewNavigation.handleViewSelect('routines');
  return undefined;
}

export function useOpenNotification(): (notification: NotificationRef | undefined) => (() => void) | undefined {
  const services = use(WindowServicesContext);
  return useMemo(() => (notification) => notificationOpener(services, notification), [services]);
}

/** A click on a notice of the desktop leads to the same place. */
export function followNotificationClicks(services: WindowServices): void {
  services.api.onNotificationClicked((click) => {
    if (isRecord(click) && typeof click.kind === 'string') {
      notificationOpener(services, { kind: click.kind, contextRef: click.contextRef })?.();
    }
  });
}
