/*
 * Creates the notice services of a window and enters the notice views into the slots of the shell.
 * One history and one toast queue are shared by `notify`, the incoming notifications and the
 * views, so that they speak of the same notices.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { type AnnouncementEvents, Announcements } from './announcements.ts';
import { followNotifications, type NotificationEvents } from './follow-notifications.ts';
import { NoticeCenter } from './notice-center.ts';
import { WindowNoticeAnnouncer } from './notice-live-regions.tsx';
import { createNotify } from './notify.ts';
import { followNotificationClicks } from './open-notification.ts';
import { SuppressedNoticeKinds } from './suppressed-notice-kinds.ts';
import { ToastQueue } from './toast-queue.ts';

function createNotices(services: WindowServices): Partial<WindowServices> {
  // The event members are typed as possibly absent, so whoever takes `api` must allow for that.
  const api: WindowServices['api'] & Partial<NotificationEvents & AnnouncementEvents> = services.api;
  const noticeCenter = new NoticeCenter();
  const suppressedNoticeKinds = new SuppressedNoticeKinds(localStorage);
  // The queue gets the same object that is offered as a service, so what the settings change there
  // is what the queue consults.
  const toasts = new ToastQueue({ silenced: suppressedNoticeKinds });
  const places = { history: noticeCenter, toasts };
  followNotifications(api, places);
  // Gets the whole services object, and looks up the ways to open something at the click, not
  // here.
  followNotificationClicks(services);
  return {
    noticeCenter,
    suppressedNoticeKinds,
    toasts,
    notify: createNotify(places),
    announcements: new Announcements(api),
  };
}

/**
 * The lazy views are loaded when first drawn, while the announcer is imported with this module.
 */
export default defineSlots({
  services: [{ key: 'notices', order: 2, create: createNotices }],
  banners: [{ key: 'notices', order: 10, view: lazy(() => import('./app-banners.tsx')) }],
  footer: [{ key: 'status-bar', order: 10, view: lazy(() => import('./window-status-bar.tsx')) }],
  overlays: [{ key: 'notice-announcer', order: 60, view: WindowNoticeAnnouncer }],
});
