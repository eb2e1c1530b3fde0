/*
 * Registers the one global key of the application and reports the outcome as a status. Each call
 * of registerToggleWindowShortcut gives back the key held so far, then checks the new one and asks
 * the port for it; the held key stays in a module variable between calls. The system and the user
 * are reached through a GlobalShortcutPort, so a caller can put its own in place of the default. A
 * port that throws while registering counts as a refusal.
 */
import { randomUUID } from 'node:crypto';
import { CHANNELS } from '../../contract/channels.ts';
import { t } from '../../i18n/translate.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { shortcutPlatform, type ShortcutSettings } from '../../shared/shortcuts.ts';
import { parseAccelerator, sanitizeGlobalAccelerator } from '../../shared/shortcuts/accelerator.ts';
import { fixedKeyOwner } from '../../shared/shortcuts/bindings.ts';
import { emit } from '../ipc/handle.ts';
import { createLogger } from '../logging/logger.ts';
import { appWindows, lastFocusedAppWindow } from '../windows/app-windows.ts';
import { requestShowOrCreateMainWindow } from '../windows/native-window-coordinator.ts';

// One key that shows or hides the application from wherever the user is.
const log = createLogger('global-shortcuts');

export type ToggleWindowShortcutSettings = Pick<ShortcutSettings, 'enabled' | 'toggleWindow'>;

export type ToggleWindowShortcutStatus =
  | { readonly status: 'disabled' | 'no-accelerator' }
  | { readonly status: 'invalid' | 'registered' | 'conflict'; readonly accelerator: string };

export interface GlobalShortcutPort {
  /** False when the system did not take the key. */
  register(accelerator: string, handler: () => void): boolean;
  unregister(accelerator: string): void;
  onToggle(): void;
  notifyFailure(accelerator: string): void;
}

/** The browser that shows the windows holds no key outside of them, so none is taken, and the user is told. */
const desktopShortcutPort: GlobalShortcutPort = {
  register: () => false,
  unregister: () => {},
  onToggle() {
    const window = lastFocusedAppWindow();
    // Only a window that has the focus is hidden; with no window, or with another application in
    // front, the main window is asked for instead.
    if (window?.focused) window.hide();
    else void requestShowOrCreateMainWindow();
  },
  notifyFailure: (shortcut) =>
    emit(appWindows(), CHANNELS.notification.toast, {
      id: randomUUID(),
      createdAt: Date.now(),
      kind: 'toggle-window-shortcut',
      title: t('be_main.toggleWindowFailedTitle'),
      body: t('be_main.toggleWindowFailedBody', { shortcut }),
    }),
};

/**
 * Undefined while no key is held. The variable is shared by all ports, so the port that took a key
 * must also be given to the next call, which releases it.
 */
let registered: string | undefined;

export function registerToggleWindowShortcut(
  { enabled, toggleWindow }: ToggleWindowShortcutSettings,
  port: GlobalShortcutPort = desktopShortcutPort,
): ToggleWindowShortcutStatus {
  // Comes before every check, so a disabled, cleared or invalid setting leaves no old key behind:
  // going from Alt+W to CommandOrControl+C releases Alt+W and registers nothing.
  release(port);
  if (!enabled) return { status: 'disabled' };
  if (toggleWindow === null) return { status: 'no-accelerator' };
  const platform = shortcutPlatform(process.platform === 'darwin');
  const accelerator = sanitizeGlobalAccelerator(toggleWindow);
  // The key must survive cleaning, parse on this platform and not belong to a fixed key such as
  // copying. The user is told the text as it was set, not the cleaned one.
  if (!accelerator || !parseAccelerator(accelerator, platform) || fixedKeyOwner(accelerator, platform)) {
    log.warn('global-shortcuts: invalid accelerator %s', JSON.stringify(toggleWindow));
    port.notifyFailure(toggleWindow);
    return { status: 'invalid', accelerator: toggleWindow };
  }
  if (isTaken(port, accelerator)) {
    registered = accelerator;
    log.info('global-shortcuts: registered toggle accelerator %s', accelerator);
    return { status: 'registered', accelerator };
  }
  log.warn('global-shortcuts: failed to register %s (conflict or invalid)', accelerator);
  port.notifyFailure(accelerator);
  return { status: 'conflict', accelerator };
}

function release(port: GlobalShortcutPort): void {
  if (registered === undefined) return;
  try {
    port.unregister(registered);
  } catch (error) {
    log.warn('global-shortcuts: unregister failed: %s', errorMessageOf(error));
  }
  // Forgotten even when the port threw, so that later calls do not try to release the same key
  // again.
  registered = undefined;
}

function isTaken(port: GlobalShortcutPort, accelerator: string): boolean {
  try {
    return port.register(accelerator, () => port.onToggle());
  } catch (error) {
    log.warn('global-shortcuts: register threw for %s: %s', accelerator, errorMessageOf(error));
    return false;
  }
}
