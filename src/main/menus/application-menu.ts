/*
 * Builds the application's menu as plain data and touches no window until an item is clicked.
 * Texts, accelerators and the labels of plugin views are worked out during the build, so a change
 * of language, shortcuts or plugins shows only after another build. The platform decides the title
 * and the first lines of the first menu, and the form in which accelerators are looked up. An item
 * is a separator, an edit command with a role, or a click that is handed its window.
 */
import type { EditCommand } from '../../desktop/link-messages.ts';
import type { AppWindow } from '../../desktop/types.ts';
import { getLocale, t } from '../../i18n/translate.ts';
import type { ZoomCommand } from '../../shared/appearance.ts';
import { type ListedPluginView, pluginViewLabel } from '../../shared/plugin-view-label.ts';
import {
  effectiveShortcutAccelerator,
  type ShortcutId,
  shortcutPlatform,
  type ShortcutSettings,
} from '../../shared/shortcuts.ts';
import { pluginViewKeyFor } from '../../shared/view-key.ts';
import { createLogger } from '../logging/logger.ts';
import { runAppZoomCommand } from '../windows/app-zoom.ts';
import { requestOpenNewMainWindow } from '../windows/native-window-coordinator.ts';
import { showView } from './show-view.ts';

// What the application's menu offers. Its keys work in every window; `menu-keys.ts` shows it.
const log = createLogger('menu');

export interface ApplicationMenuItem {
  readonly label?: string;
  readonly type?: 'separator';
  readonly role?: EditCommand;
  /** Works also when the item is hidden: such an item is there for its keys alone. */
  readonly accelerator?: string | null;
  /**
   * Absent counts as visible; only an explicit false hides the item.
   */
  readonly visible?: boolean;
  /**
   * Gets the window in which the key was pressed or the menu opened. A promise should be returned,
   * so that whoever runs the click can catch its failure.
   */
  readonly click?: (window: AppWindow) => unknown;
}

export interface ApplicationMenu {
  readonly label: string;
  readonly items: readonly ApplicationMenuItem[];
}

export interface ApplicationMenuNeeds {
  readonly name: string;
  readonly version: string;
  readonly quit: () => void;
  readonly shortcuts: ShortcutSettings;
  /** Absent while no plugins can be there. */
  readonly pluginViews?: readonly ListedPluginView[];
  readonly platform?: NodeJS.Platform;
}

const SEPARATOR: ApplicationMenuItem = { type: 'separator' };

export function buildApplicationMenu(needs: ApplicationMenuNeeds): ApplicationMenu[] {
  const { name, version, quit, shortcuts, pluginViews, platform = process.platform } = needs;
  const isMac = platform === 'darwin';
  // Can be null, and the item then stays in the menu without a key.
  const keysOf = (id: ShortcutId) => effectiveShortcutAccelerator(id, shortcuts, shortcutPlatform(isMac));
  const showAbout = ({ dialogs }: AppWindow) =>
    dialogs.showMessage({ title: `${name} ${version}`, buttons: [t('desktopShell.ok')] });
  const own: ApplicationMenuItem[] = [
    {
      label: t('shortcuts.label.openSettings'),
      accelerator: keysOf('menu.settings'),
      click: () => showView('settings'),
    },
    { label: t('be_main.menuShortcuts'), click: () => showView('settings', 'shortcuts') },
    {
      label: t('be_main.menuNewWindow'),
      accelerator: keysOf('menu.newWindow'),
      click: () => requestOpenNewMainWindow(),
    },
    SEPARATOR,
    { label: t('shortcuts.label.quit'), click: quit },
  ];
  // On darwin these items follow an About line and a separator under the application's name, so
  // the settings come third there and first elsewhere.
  return [
    isMac
      ? { label: name, items: [{ label: t('be_main.menuAbout', { name }), click: showAbout }, SEPARATOR, ...own] }
      : { label: t('be_main.menuApp'), items: own },
    buildEditMenu(),
    buildPluginsMenu(pluginViews),
    {
      label: t('be_main.menuView'),
      items: [
        { label: t('shortcuts.label.reload'), click: ({ contents }) => contents.reload() },
        SEPARATOR,
        ...buildZoomMenuItems(keysOf),
        SEPARATOR,
        { label: t('be_main.menuFullScreen'), click: (window) => window.setFullScreen(!window.fullScreen) },
      ],
    },
    {
      label: t('be_main.menuWindow'),
      items: [
        { label: t('be_main.menuMinimize'), click: (window) => window.minimize() },
        { label: t('be_main.menuMaximize'), click: (window) => window.toggleMaximize() },
        { label: t('be_main.menuCloseWindow'), click: (window) => window.close() },
      ],
    },
  ];
}

/**
 * The edit items have a role but neither click nor accelerator, so their keys are not among those
 * that the menu claims.
 */
export const buildEditMenu = (): ApplicationMenu => ({
  label: t('be_main.menuEdit'),
  items: [
    { role: 'undo', label: t('be_main.menuUndo') },
    { role: 'redo', label: t('be_main.menuRedo') },
    SEPARATOR,
    { role: 'cut', label: t('be_main.menuCut') },
    { role: 'copy', label: t('be_main.menuCopy') },
    { role: 'paste', label: t('be_main.menuPaste') },
    { role: 'pasteAndMatchStyle', label: t('be_main.menuPasteAndMatchStyle') },
    { role: 'delete', label: t('be_main.menuDelete') },
    SEPARATOR,
    { role: 'selectAll', label: t('be_main.menuSelectAll') },
  ],
});

/**
 * A missing list and an empty one differ: without a list the menu has no items at all, while an
 * empty list still gives Home. Of a mail view in the sidebar and a dock view in the floating slot,
 * only the mail view is listed, after Home.
 */
export function buildPluginsMenu(views?: readonly ListedPluginView[]): ApplicationMenu {
  const inSidebar = views?.filter(({ extension }) => extension.slot === 'sidebar') ?? [];
  return {
    label: t('be_main.menuPlugins'),
    items: views
      ? [
          { label: t('be_main.menuHome'), click: () => showView('home') },
          ...inSidebar.map((view) => ({
            label: pluginViewLabel(view, getLocale()),
            click: () => showView(pluginViewKeyFor(view)),
          })),
        ]
      : [],
  };
}

/** A key has two more forms: with Shift, where the sign needs it, and on the keypad. */
export function buildZoomMenuItems(keysOf: (id: ShortcutId) => string | null): ApplicationMenuItem[] {
  const item = (id: ShortcutId, label: string, command: ZoomCommand, visible = true): ApplicationMenuItem => ({
    label,
    accelerator: keysOf(id),
    visible,
    // The failure is caught here so that it is logged as a zoom that was not saved, and not as a
    // failed menu item.
    click: () =>
      runAppZoomCommand(command).catch((error: unknown) => log.warn({ err: error }, 'Could not save app zoom')),
  });
  const [zoomIn, zoomOut] = [t('be_main.menuZoomIn'), t('be_main.menuZoomOut')];
  // Zooming in and zooming out take three items each, one shown and two hidden with the same label
  // and command, because an item holds a single accelerator. Of the seven items three are seen.
  return [
    item('menu.zoomIn', zoomIn, 'in'),
    item('menu.zoomInShifted', zoomIn, 'in', false),
    item('menu.zoomInKeypad', zoomIn, 'in', false),
    item('menu.zoomOut', zoomOut, 'out'),
    item('menu.zoomOutShifted', zoomOut, 'out', false),
    item('menu.zoomOutKeypad', zoomOut, 'out', false),
    item('menu.resetZoom', t('be_main.menuResetZoom'), 'reset'),
  ];
}
