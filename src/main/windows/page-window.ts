import { existsSync } from 'node:fs';
import { bridgeSetupScript, LINK_WINDOW_SHELL_ARGUMENT } from '../../contract/bridge-setup.ts';
import { PAGE_WINDOW_PATH, type PageWindowTexts } from '../../contract/page-window.ts';
import type { DesktopShell } from '../../desktop/shell.ts';
import type { AppWindow, PageContents } from '../../desktop/types.ts';
import { t } from '../../i18n/translate.ts';
import { requireScheme } from '../../shared/appearance/schemes.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { resolveBridgeScript } from '../host-resources/runtime-paths.ts';
import type { MessageSender } from '../ipc/messages.ts';
import { registerTextMenus } from '../menus/editable-context-menu.ts';
import { bindMenuKeys } from '../menus/menu-keys.ts';
import { currentAppearance } from './current-appearance.ts';
import { bindWindowStateBroadcast } from './window-state-broadcast.ts';

// A small window with a title bar of ours over one page that is not. Only that bar may ask us anything, and nothing but
// what its buttons do.
export interface PageWindowOptions {
  readonly title: string;
  /** The page has a title of its own to show. */
  readonly hidesTitle?: boolean;
  readonly partition: string;
  readonly width: number;
  readonly height: number;
}

export interface PageWindow {
  readonly window: AppWindow;
  /** Shows nothing yet: whoever opened the window guards the page, then loads it. */
  readonly guest: PageContents;
}

const open = new Map<number, AppWindow>();

/** The window whose title bar speaks. Its address says that it is the bar: no other document of the window counts. */
export function pageWindowOf({ contents, frame }: MessageSender): AppWindow | undefined {
  const isBar = frame.isMain && URL.parse(frame.url)?.pathname === PAGE_WINDOW_PATH;
  return isBar ? open.get(contents.id) : undefined;
}

export async function openPageWindow(
  shell: Pick<DesktopShell, 'openWindow'>,
  { title, hidesTitle = false, partition, width, height }: PageWindowOptions,
): Promise<PageWindow> {
  const bridge = resolveBridgeScript('main').path;
  const { mode, darkScheme, lightScheme } = currentAppearance();
  const texts: PageWindowTexts = {
    title,
    hidesTitle,
    partition,
    colors: { dark: colorsOf(darkScheme), light: colorsOf(lightScheme) },
    labels: {
      minimize: t('be_windowTitlebarShell.minimize'),
      maximize: t('be_windowTitlebarShell.maximize'),
      restore: t('be_windowTitlebarShell.restore'),
      close: t('be_windowTitlebarShell.close'),
    },
  };
  const attached = Promise.withResolvers<PageContents>();
  attached.promise.catch(() => {}); // the window may fail to open first
  const window = await shell.openWindow({
    page: `${PAGE_WINDOW_PATH}?shows=${encodeURIComponent(JSON.stringify(texts))}`,
    title,
    width,
    height,
    ...(existsSync(bridge) && { bridge }), // without it the window has no buttons, and still shows its page
    bridgeSetup: bridgeSetupScript({
      platform: process.platform,
      arguments: [LINK_WINDOW_SHELL_ARGUMENT],
      environment: process.env,
    }),
    prepare: (early) => {
      open.set(early.contents.id, early);
      early.setTheme(mode);
      bindWindowStateBroadcast(early);
      bindMenuKeys(early);
      registerTextMenus(early);
      let isTaken = false;
      early.on('will-attach-guest', (asked) => {
        if (isTaken || asked.src !== '' || asked.partition !== partition) asked.preventDefault();
        isTaken = true;
      });
      early.on('did-attach-guest', ({ contents }) => attached.resolve(contents));
      early.on('closed', () => {
        open.delete(early.contents.id);
        attached.reject(new CodedError('window-closed', 'The window was closed before its page could load'));
      });
    },
  });
  return { window, guest: await attached.promise };
}

function colorsOf(scheme: string): { background: string; foreground: string } {
  const { background, foreground } = requireScheme(scheme).terminal;
  return { background, foreground };
}
