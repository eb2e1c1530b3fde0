// The browser refuses a guest's wish to notify without asking anybody. This asks, as for the other permissions.
import { linkWorlds } from './world-link.ts';

export interface GuestLayer {
  requestNotifications: () => Promise<NotificationPermission>;
}

if (top === self && isSecureContext && typeof Notification === 'function')
  linkWorlds(true, ({ requestNotifications }: GuestLayer) => {
    const requestPermission = async (tell?: (permission: NotificationPermission) => void) => {
      const permission = Notification.permission === 'granted' ? 'granted' : await requestNotifications();
      tell?.(permission);
      return permission;
    };
    Object.defineProperty(Notification, 'requestPermission', {
      value: requestPermission,
      configurable: true,
      writable: true,
    });
  });
