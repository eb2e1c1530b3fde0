/*
 * Finds where a notification leads and goes there, for clicks in the window as well as on the
 * desktop. Both ways end in `notificationOpener`, which answers a function to call, or undefined
 * when there is no place to go or the service for it is absent.
 */
import { use, useMemo } from 'react';
import { isRecord } from '../../../shared/is-record.ts';
import { SETTINGS_TABS } from '../../../shared/settings/settings-tabs.ts';
import { type WindowServices, WindowServicesContext } from '../shell/window-services.ts';
import type { NotificationRef } from './notice.ts';
import { openSettings } from './open-settings.ts';

/**
 * Partial, because a part of the tree may be given just some of the services.
 */
type Ways = Partial<Pick<WindowServices, 'api' | 'conversationActions' | 'viewNavigation'>>;

/** The way to what a notification speaks of. Some speak of nothing that has a place in the window. */
function notificationOpener(services: Ways, notification: NotificationRef | undefined): (() => void) | undefined {
  if (!notification) return undefined;
  const { kind, contextRef } = notification;
  const { api, conversationActions, viewNavigation } = services;
  // `contextRef` is unknown data, so its fields are read from a record or not at all, and checked
  // below.
  const { sessionId, settingsTab } = isRecord(contextRef) ? contextRef : {};
  const tab = SETTINGS_TABS.find((name) => name === settingsTab);
  // The order matters: a routine notification with a `sessionId` opens that conversation, and the
  // list of routines when it names neither a conversation nor a settings tab.
  if (typeof sessionId === 'string' && conversationActions) return () => void conversationActions.open(sessionId);
  if (tab && api && viewNavigation) return () => openSettings({ api, viewNavigation }, tab);
  if (kind === 'routine' && viewNavigation) return () => viewNavigation.handleViewSelect('routines');
  return undefined;
}

export function useOpenNotification(): (notification: NotificationRef | undefined) => (() => void) | undefined {
  const services = use(WindowServicesContext);
  // The same function is kept while the services stay the same, so it can serve as a dependency or
  // a prop.
  return useMemo(() => (notification) => notificationOpener(services, notification), [services]);
}

/** A click on a notice of the desktop leads to the same place. */
export function followNotificationClicks(services: WindowServices): void {
  services.api.onNotificationClicked((click) => {
    // The payload is checked here because it comes from outside the window; one without a text
    // `kind` is ignored.
    if (isRecord(click) && typeof click.kind === 'string') {
      notificationOpener(services, { kind: click.kind, contextRef: click.contextRef })?.();
    }
  });
}
