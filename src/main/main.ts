import { ignoredFlagsWarning, setIsPackaged } from '../boot/dev-flags.ts';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createDesktopShell, type EngineEnd, type ShellOptions } from '../desktop/shell.ts';
import type { AppWindow } from '../desktop/types.ts';
import { isE2eTestRuntime } from '../shared/development-env-policy.ts';
import { MAIN_WINDOW_HEIGHT, MAIN_WINDOW_WIDTH } from '../shared/shell-geometry.ts';
import { isBrowserGuest } from './browser/guests/browser-addresses.ts';
import { browserUserAgent } from './browser/guests/browser-user-agent.ts';
import type { ApplicationServices } from './composition/application-services.ts';
import { bootstrapApplication } from './composition/bootstrap.ts';
import { configureHostResources } from './composition/host-resources.ts';
import { systemLocale } from './composition/system-locale.ts';
import { injectCorporateCa } from './corporate-ca/corporate-ca.ts';
import { readEarlySettings } from './desktop-boot/early-settings.ts';
import { prepareBeforeReady } from './desktop-boot/prepare-before-ready.ts';
import { resolveHeadlessUserDataDir } from './headless/user-data-dir.ts';
import { type HomeOutcome, runHomePreconditions } from './home/home-preconditions.ts';
import { pagesPath, projectRoot, runtimeAssetPath } from './host-resources/runtime-paths.ts';
import { claimHomeOrHandOver, linkAmong, receiveLaunches } from './links/launches.ts';
import { handleQorUri, openMarketplaceLinksWith } from './links/handle-qor-uri.ts';
import { showMarketplaceLink } from './links/show-marketplace-link.ts';
import { endHost, quitOnSignals, shutDownBeforeQuit } from './lifecycle/end-host.ts';
import { isShuttingDown, publishHostServices } from './lifecycle/shutdown-state.ts';
import { proxyCredentials } from './permissions/network/upstream-proxy/host-proxy.ts';
import { createLogger } from './logging/logger.ts';
import { keepApplicationMenu } from './menus/menu-keys.ts';
import { APP_VERSION } from './release/app-version.ts';
import { openDesktopSecretEncryption } from './secrets/desktop-key.ts';
import { createDesktopStartup } from './startup-launch/desktop-startup.ts';
import { appWindows, lastFocusedAppWindow, mainWindow, onAppWindowClosed } from './windows/app-windows.ts';
import { configureAppZoom } from './windows/app-zoom.ts';
import { CrashReload } from './windows/crash-reload.ts';
import { currentAppearance, readAppearanceFrom } from './windows/current-appearance.ts';
import { registerInitialAppearanceHandler } from './windows/initial-appearance.ts';
import { createMainWindow, loadInterface, type MainWindowNeeds } from './windows/main-window.ts';
import { configureNativeWindowCoordinator } from './windows/native-window-coordinator.ts';
import { pageWindowOf } from './windows/page-window.ts';
import { isSplashUrl, updateSplashStatus, waitForMinimumBootstrapSplash } from './windows/splash.ts';

// Starts Qor with its windows, and beside them everything that they will ask for.
const log = createLogger('main');

// An installed application comes without its sources.
const isPackaged = !existsSync(join(projectRoot, 'src', 'main', 'main.ts'));
setIsPackaged(isPackaged);
const isTest = !isPackaged && isE2eTestRuntime(process.env);
const isHeadless = isTest && process.env.QOR_DEV_SHOW_WINDOWS !== '1';

// A fault in one listener must not take the user's work with it.
process.on('uncaughtException', (error) => log.error({ err: error }, 'an error reached nobody'));

function prepareShell(): ShellOptions {
  configureHostResources({ resourcePath: join(projectRoot, 'resources'), isPackaged });
  const ignoredFlags = ignoredFlagsWarning();
  if (ignoredFlags) log.warn(ignoredFlags);
  const { name, browserArguments } = prepareBeforeReady({ isPackaged });
  return {
    userDataPath: resolveHeadlessUserDataDir(process.argv.slice(2)),
    documentsPath: pagesPath(),
    scriptsPath: runtimeAssetPath('page'),
    name,
    version: APP_VERSION,
    // The first window then opens in its size, instead of taking it on afterwards.
    browserArguments: [...browserArguments, `--window-size=${MAIN_WINDOW_WIDTH},${MAIN_WINDOW_HEIGHT}`],
    theme: currentAppearance().mode,
    guestUserAgent: browserUserAgent,
    proxyCredentials,
  };
}

/** So long the page asks for one thing after the other, and what no user waits for would hold its answers up. */
const PAGE_START_MS = 1000;

async function start(): Promise<void> {
  const link = linkAmong(process.argv.slice(2));
  const homeOutcome = await claimHomeOrHandOver(runHomePreconditions, link);
  if (!homeOutcome) return shell.exit(0); // the running application has taken over
  await receiveLaunches(takeLaunch);
  if (link) void handleQorUri(link);
  void startup.registerProtocolClient();
  registerInitialAppearanceHandler(shell.messages);
  // The host boots while the browser starts: both take their time, and neither needs the other for it.
  const spawned = Promise.withResolvers<void>();
  const shown = Promise.withResolvers<void>();
  const booted = spawned.promise.then(() => boot(homeOutcome, shown.promise));
  booted.catch(() => {}); // told below, in the window
  const window = await openFirstWindow(spawned.resolve, booted);
  const services = await booted;
  if (isSplashUrl(window.contents.url())) {
    await waitForMinimumBootstrapSplash();
    await loadInterface(window);
  }
  setTimeout(() => {
    if (isShuttingDown()) return;
    shown.resolve();
    void services.prepareRelease();
  }, PAGE_START_MS);
  openWindow = openNewMainWindow;
  startup.applyShortcutSettings(services.settingsService.get('shortcuts'));
  await openMarketplaceLinksWith(showMarketplaceLink);
}

async function openFirstWindow(onSpawned: () => void, booted: Promise<unknown>): Promise<AppWindow> {
  await shell.start({ headless: isHeadless, onSpawned });
  const window = await createMainWindow(windowNeeds, { booted });
  if (await startup.wasOpenedAsHidden()) window.hide();
  if (isTest) (await import('./windows/test-driver.ts')).offerPagesToParent();
  return window;
}

/** Answers once every request of a page has its handler. */
async function boot(homeOutcome: HomeOutcome, firstWindowShown: Promise<void>): Promise<ApplicationServices> {
  const [{ encryption, protection }, { createDesktopHost }, { createDesktopWindows }] = await Promise.all([
    openDesktopSecretEncryption(),
    import('./desktop-host/create-desktop-host.ts'),
    import('./windows/desktop-windows.ts'),
    injectCorporateCa(),
  ]);
  const host = createDesktopHost({
    shell,
    applicationRoot: projectRoot,
    isPackaged,
    encryption,
    windowServices: {
      fileOpener: shell.system,
      secretProtection: protection,
      startup,
      ...createDesktopWindows(shell, shellOptions, isHeadless),
    },
  });
  publishHostServices(host); // a boot that fails from here on has it to close
  const services = await bootstrapApplication(
    {
      host,
      projectRoot,
      mode: 'desktop',
      firstWindowShown,
      getMainWindow: mainWindow,
      homeOutcome,
      qorHomeDocUpgradeMarkers: homeOutcome.upgradeMarkers,
    },
    { onStatus: (status) => void updateSplashStatus(status) },
  );
  readAppearanceFrom(services.settingsService);
  configureAppZoom(services.settingsService);
  const { registerIpcHandlers } = await import('./ipc/register-ipc.ts');
  registerIpcHandlers({
    services,
    messages: shell.messages,
    getMainWindow: mainWindow,
    getAppWindows: appWindows,
    isTrustedChrome: (sender) => pageWindowOf(sender) !== undefined,
    isProduction: isPackaged,
  });
  // The keys of the menu work as soon as the page does.
  configureNativeWindowCoordinator({
    showOrCreateMainWindow: async () => (lastFocusedAppWindow() ?? mainWindow() ?? (await openNewMainWindow())).show(),
    openNewMainWindow,
    refreshNativeChrome: keepApplicationMenu(shell, services),
  });
  windowNeeds.crashReload.beginServing();
  return services;
}

const openNewMainWindow = () => createMainWindow(windowNeeds);

/** The user has started Qor once more, and means this one. Only while it ends does the new one wait for its turn. */
function takeLaunch(link: string | undefined): boolean {
  if (link) void handleQorUri(link);
  if (isShuttingDown()) return link !== undefined;
  (lastFocusedAppWindow() ?? mainWindow())?.show();
  return true;
}

// Everything that the user has open lives on in this process: only its windows are gone.
function reopenAfterBrowserCrash(): void {
  let last = -Infinity;
  const reopen = async (end: EngineEnd) => {
    const now = performance.now();
    if (end.exitCode === 0) return shell.quit(); // the user ended it
    if (now - last < 60_000 || !openWindow) {
      const { lastWords } = end;
      log.error({ lastWords }, 'the browser of the windows crashed and cannot stay up: Qor ends');
      process.exitCode = 1;
      return shell.quit();
    }
    last = now;
    log.error({ lastWords: end.lastWords }, 'the browser of the windows crashed: they are opened again');
    await end.restart();
    await openWindow();
  };
  shell.onEngineGone((end) => {
    reopen(end).catch((error: unknown) => {
      log.error({ err: error }, 'the windows could not be opened again');
      process.exitCode = 1;
      shell.quit();
    });
  });
}

/** Once the host can answer its page. */
let openWindow: (() => Promise<AppWindow>) | undefined;

const shellOptions = prepareShell();
const shell = createDesktopShell(shellOptions);
const startup = createDesktopStartup(isPackaged);
const windowNeeds: MainWindowNeeds = {
  shell,
  crashReload: new CrashReload(),
  admitGuest: (_window, guest) => isBrowserGuest(guest),
};
shutDownBeforeQuit(shell, () => endHost({ reason: 'before-quit', exitOnTimeout: true }));
quitOnSignals(() => shell.quit());
reopenAfterBrowserCrash();
// Without a window nothing could open one again.
onAppWindowClosed(async () => {
  if (appWindows().length === 0 && (await shell.isBrowserAlive())) shell.quit();
});

async function showStartError(title: string, detail: string): Promise<void> {
  await shell.start({ headless: isHeadless }).catch(() => {}); // it runs already, unless the home refused before
  await shell.showError(title, detail);
}

start().catch(async (error: unknown) => {
  if (isShuttingDown()) return; // the user left during the start
  process.exitCode = 1; // also for who ends it instead of reading what is wrong
  const { tellStartFailure } = await import('./startup-launch/start-failure.ts');
  const language = readEarlySettings().appearance?.language ?? systemLocale();
  await tellStartFailure(error, { language, showError: showStartError }).catch(
    () => {}, // the user has closed the window instead of the message
  );
  await endHost({ reason: 'boot-failed', exitOnTimeout: true });
  shell.exit(1);
});
