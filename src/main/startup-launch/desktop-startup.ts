/*
 * Gathers the toggle shortcut, launch at login and link registration behind one object for the
 * desktop application. The login item and the link scheme share one set of desktop entries, made
 * from the command that started this process. What the launch functions need is collected anew for
 * each call.
 */
import { createDesktopEntries } from '../../desktop/login-item.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { readEarlySettings } from '../desktop-boot/early-settings.ts';
import type { StartupServices } from '../ipc/settings/settings-effects.ts';
import { protocolClientInputs, shouldRegisterProtocolClient } from '../links/protocol-client.ts';
import { createLogger } from '../logging/logger.ts';
import { registerToggleWindowShortcut } from '../menus/toggle-window-shortcut.ts';
import { applyLaunchAtStartup, readLaunchAtStartup, type StartupLaunchDeps } from './startup-launch.ts';

// What the system itself knows of the application: when to start it, and which links to give it.
const log = createLogger('startup-launch');

export interface DesktopStartup extends StartupServices {
  /** The user wants this start to go unseen. */
  wasOpenedAsHidden(): Promise<boolean>;
  registerProtocolClient(): Promise<void>;
}

export function createDesktopStartup(isPackaged: boolean): DesktopStartup {
  // Repeats the present start: the runtime, its own flags, then the script in argv[1].
  const entries = createDesktopEntries({ command: [process.execPath, ...process.execArgv, process.argv[1]!] });
  // A function and not a constant, so that launchMinimized is read from the settings at each use
  // and a later change counts.
  const deps = (): StartupLaunchDeps => ({
    isPackaged,
    platform: process.platform,
    setLoginItemSettings: (item) => entries.setLoginItem(item),
    getLoginItemSettings: () => entries.getLoginItem(),
    argv: process.argv,
    launchMinimized: readEarlySettings().system?.launchMinimized === true,
  });
  return {
    applyShortcutSettings: (shortcuts) => registerToggleWindowShortcut(shortcuts),
    applyLaunchAtStartup: (launch) => applyLaunchAtStartup(launch, deps()),
    wasOpenedAsHidden: async () => (await readLaunchAtStartup(deps())).wasOpenedAsHidden,
    async registerProtocolClient() {
      const decision = await shouldRegisterProtocolClient(protocolClientInputs(isPackaged));
      if (!decision.register) return log.debug('qor: links are left to another installation: %s', decision.reason);
      // A failed registration is logged and goes no further, so the caller's promise still
      // resolves and only the links are lost.
      await entries.registerLinkScheme().catch((error: unknown) => {
        log.warn('qor: links do not open Qor: %s', errorMessageOf(error));
      });
    },
  };
}
