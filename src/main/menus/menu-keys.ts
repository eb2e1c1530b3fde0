/*
 * Keeps the current application menu in one module variable, gives its accelerators to the shell
 * and answers them in each bound window. keepApplicationMenu fills the variable and refills it on
 * later changes; bindMenuKeys looks into it at the moment of a press, so windows bound earlier
 * follow a rebuilt menu without being bound again. A press that matches no item opens the menu
 * itself as a popup, made from the same data.
 */
import type { MenuItem } from '../../desktop/dialogs.ts';
import type { DesktopShell } from '../../desktop/shell.ts';
import type { AppWindow } from '../../desktop/types.ts';
import { onLocaleChange } from '../../i18n/translate.ts';
import type { ListedPluginView } from '../../shared/plugin-view-label.ts';
import { shortcutPlatform } from '../../shared/shortcuts.ts';
import { acceleratorLabel } from '../../shared/shortcuts/accelerator.ts';
import { onHostEvent } from '../host-events/host-events.ts';
import { createLogger } from '../logging/logger.ts';
import { APP_VERSION } from '../release/app-version.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { type ApplicationMenu, buildApplicationMenu } from './application-menu.ts';

// No bar of menus is drawn over a window. The menu's keys work all the same, and one key shows the menu itself.
const log = createLogger('menu');

const MENU_KEY = 'F10';

let menus: readonly ApplicationMenu[] = [];

interface MenuServices {
  readonly settingsService: Pick<SettingsService, 'get' | 'onChanged'>;
  readonly pluginRuntime?: { listUiExtensions(): readonly ListedPluginView[] };
}

/** Installs the menu and keeps it in line with keys, language and plugins. The answer does so at once. */
export function keepApplicationMenu(shell: Pick<DesktopShell, 'setAccelerators' | 'quit'>, services: MenuServices) {
  const install = () => {
    menus = buildApplicationMenu({
      name: 'Qor',
      version: APP_VERSION,
      quit: () => shell.quit(),
      shortcuts: services.settingsService.get('shortcuts'),
      pluginViews: services.pluginRuntime?.listUiExtensions() ?? [],
    });
    // Hidden items are included, as they exist for their keys.
    const keys = menus.flatMap(({ items }) => items.flatMap(({ accelerator }) => accelerator ?? []));
    shell.setAccelerators([MENU_KEY, ...keys]);
  };
  // The first build runs at once, then four subscriptions repeat it. None of them is taken back
  // here, so a second call would double the work of each change.
  install();
  services.settingsService.onChanged('shortcuts', install);
  onLocaleChange(install);
  onHostEvent('plugin.installed', install);
  onHostEvent('plugin.uninstalled', install);
  return install;
}

export function bindMenuKeys(window: AppWindow): void {
  window.on('accelerator', (accelerator) => {
    const item = menus.flatMap(({ items }) => items).find((candidate) => candidate.accelerator === accelerator);
    // F10 belongs to no item unless a shortcut is bound to it, so it falls through to the menu.
    run(() => (item ? item.click?.(window) : showApplicationMenu(window)));
  });
}

function showApplicationMenu(window: AppWindow): Promise<void> {
  const platform = shortcutPlatform(process.platform === 'darwin');
  // The items are copied for the popup: hidden ones drop out, so three of the seven zoom items are
  // left, the accelerator becomes a text to read, and each click is tied to this window.
  const entries = menus.map(({ label, items }): MenuItem => ({
    label,
    enabled: items.length > 0,
    submenu: items
      .filter(({ visible = true }) => visible)
      .map(({ accelerator, click, type, role, label: text }) => ({
        type,
        role,
        label: text,
        ...(accelerator && { accelerator: acceleratorLabel(accelerator, platform) }),
        ...(click && { click: () => run(() => click(window)) }),
      })),
  }));
  return window.dialogs.popupMenu(entries, 0, 0);
}

// Whatever an item starts, nobody waits for it.
function run(action: () => unknown): void {
  (async () => action())().catch((error: unknown) => log.error({ err: error }, 'a menu item failed'));
}
