/*
 * Opens an application window and ties it to the rest of the host. createMainWindow reads the
 * appearance once and uses that one reading for the background, the theme and the zoom; wire does
 * the binding from within prepare, on the window it is handed there. A window given booted may
 * begin with the splash, and then loadInterface has to bring in the real page later.
 */
import { existsSync } from 'node:fs';
import { APP_PAGE_PATHS } from '../../contract/app-pages.ts';
import { bridgeSetupScript } from '../../contract/bridge-setup.ts';
import { APP_ORIGIN } from '../../desktop/origins.ts';
import type { DesktopShell } from '../../desktop/shell.ts';
import type { AppWindow, GuestAttachment } from '../../desktop/types.ts';
import { type Appearance, zoomLevelToZoomFactor } from '../../shared/appearance.ts';
import { requireScheme } from '../../shared/appearance/schemes.ts';
import {
  MAIN_WINDOW_HEIGHT,
  MAIN_WINDOW_MIN_HEIGHT,
  MAIN_WINDOW_MIN_WIDTH,
  MAIN_WINDOW_WIDTH,
} from '../../shared/shell-geometry.ts';
import { onHostEvent } from '../host-events/host-events.ts';
import { resolveBridgeScript } from '../host-resources/runtime-paths.ts';
import { createLogger } from '../logging/logger.ts';
import { registerTextMenus } from '../menus/editable-context-menu.ts';
import { bindMenuKeys } from '../menus/menu-keys.ts';
import { registerAppWindow } from './app-windows.ts';
import { bindAppWindowZoom } from './app-zoom.ts';
import type { CrashReload } from './crash-reload.ts';
import { currentAppearance } from './current-appearance.ts';
import { keepLinksOutside } from './external-links.ts';
import { isSplashUrl, markBootstrapSplashShown, splashUnlessReady } from './splash.ts';
import { bindWindowStateBroadcast } from './window-state-broadcast.ts';

const log = createLogger('window');

export interface MainWindowNeeds {
  readonly shell: Pick<DesktopShell, 'openWindow' | 'system'>;
  readonly crashReload: CrashReload;
  /** Whether the window's page may show this guest, and how. */
  readonly admitGuest: (window: AppWindow, guest: GuestAttachment) => boolean;
}

/** Opens one more window of the application. The first one may have to show a splash until the host has booted. */
export async function createMainWindow(
  needs: MainWindowNeeds,
  { booted }: { booted?: Promise<unknown> } = {},
): Promise<AppWindow> {
  const bridge = resolveBridgeScript('main').path;
  // Checked before a window exists, so a missing script leaves nothing open to clean up.
  if (!existsSync(bridge)) {
    throw new Error(`[qor] The bridge script ${bridge} is missing: build it with "npm run build"`);
  }
  const appearance = currentAppearance();
  const window = await needs.shell.openWindow({
    page: booted ? () => splashUnlessReady(booted, APP_PAGE_PATHS.main) : APP_PAGE_PATHS.main,
    title: 'Qor',
    width: MAIN_WINDOW_WIDTH,
    height: MAIN_WINDOW_HEIGHT,
    minWidth: MAIN_WINDOW_MIN_WIDTH,
    minHeight: MAIN_WINDOW_MIN_HEIGHT,
    background: backgroundOf(appearance),
    bridge,
    bridgeSetup: bridgeSetupScript({ platform: process.platform, environment: process.env }),
    prepare: (early) => wire(early, appearance, needs),
  });
  // Passing booted does not mean that the splash was chosen, so the address the window really has
  // decides.
  if (isSplashUrl(window.contents.url())) markBootstrapSplashShown(window);
  return window;
}

/** In place of the splash, once every request of the page has its handler. */
export const loadInterface = (window: AppWindow): Promise<void> =>
  window.contents.load(APP_ORIGIN + APP_PAGE_PATHS.main);

function wire(window: AppWindow, appearance: Appearance, needs: MainWindowNeeds): void {
  const { contents } = window;
  registerAppWindow(window);
  window.setTheme(appearance.mode);
  // The appearance holds a level, while setZoom takes a factor.
  contents.setZoom(zoomLevelToZoomFactor(appearance.zoomLevel));
  bindAppWindowZoom(window);
  bindWindowStateBroadcast(window);
  bindMenuKeys(window);
  registerTextMenus(window);
  keepLinksOutside(contents, needs.shell.system);
  needs.crashReload.follow(window);
  const followTheme = onHostEvent('host.theme.changed', ({ tokens }) => {
    // A theme event without this token, or with an empty one, leaves the background as it is.
    if (tokens['--qor-bg']) window.setBackground(tokens['--qor-bg']);
  });
  // followTheme is what onHostEvent returned, not the handler above; it is called when the window
  // closes.
  window.on('closed', followTheme);
  // A guest is attached unless that is prevented, so one that admitGuest turns down has to be
  // stopped here; its source and partition go to the log.
  window.on('will-attach-guest', (guest) => {
    if (needs.admitGuest(window, guest)) return;
    guest.preventDefault();
    log.warn({ src: guest.src, partition: guest.partition }, 'blocked webview attach');
  });
  contents.on('did-fail-load', (failure) => log.error(failure, 'window failed to load'));
}

// What follows the system is left to the browser, which knows whether that is dark.
function backgroundOf({ mode, darkScheme, lightScheme }: Appearance): string | undefined {
  // Has to come first: below, every mode but 'dark' takes the light scheme, so 'system' would get
  // a light background on a dark system.
  if (mode === 'system') return undefined;
  return requireScheme(mode === 'dark' ? darkScheme : lightScheme).terminal.background;
}
