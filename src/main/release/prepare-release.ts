/*
 * Starts crash dumps, telemetry, plugin telemetry and the updater, in that order, and returns
 * those that came up. Crash dumps come first because they are also kept in a run that may contact
 * nobody; such a run ends right after them. Settings are handed on as functions, so the services
 * read current values and not those of the start. What has to be stopped or sent at the end is
 * registered as a shutdown cleanup.
 */
import { join } from 'node:path';
import { CHANNELS } from '../../contract/channels.ts';
import type { AppWindow } from '../../desktop/types.ts';
import { t } from '../../i18n/translate.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { HostServices } from '../composition/host-services.ts';
import { qorHome } from '../home/qor-home.ts';
import { onHostEvent } from '../host-events/host-events.ts';
import type {} from '../host-events/plugin-events.ts';
import { emit } from '../ipc/handle.ts';
import { registerShutdownCleanup } from '../lifecycle/shutdown-state.ts';
import { createLogger } from '../logging/logger.ts';
import type { ServiceClient } from '../service-client/service-client.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { PluginTelemetryClient } from '../telemetry/plugin-telemetry.ts';
import { validateTelemetryEndpoint } from '../telemetry/telemetry-endpoint.ts';
import { TelemetryService } from '../telemetry/telemetry-service.ts';
import { APP_VERSION } from './app-version.ts';
import { AutoUpdater } from './auto-updater.ts';
import { startCrashReporting } from './crash-reporting.ts';

const log = createLogger('release');

export interface ReleaseOptions {
  host: Pick<HostServices, 'userDataPath' | 'isPackaged' | 'networkFetch'>;
  /**
   * Needed only where egress is allowed; its absence then ends the preparation after the crash
   * dumps.
   */
  mainWindow: AppWindow | undefined;
  getAppWindows: () => readonly AppWindow[];
  settingsService: Pick<SettingsService, 'get' | 'patch'>;
  bootAuditLogger: { log(row: object): void };
  /** Whether this run may contact anybody for the makers' sake. */
  discretionaryEgress: boolean;
  serviceClient: Pick<ServiceClient, 'ensureResolved' | 'telemetryEndpoint'> | undefined;
}

/**
 * Each field is set once its service has been started, so after a failure the object still holds
 * those that came before it.
 */
export interface ReleaseServices {
  telemetry?: TelemetryService;
  pluginTelemetry?: PluginTelemetryClient;
  autoUpdater?: AutoUpdater;
  autoUpdaterStop?: () => void;
}

/** What only an application in people's hands needs. The application runs without whatever of it fails. */
export async function prepareRelease(options: ReleaseOptions): Promise<ReleaseServices> {
  const { host, settingsService, discretionaryEgress } = options;
  const services: ReleaseServices = {};
  try {
    // Neither a dump folder setter nor a reporter is passed, so Node's own report is used and no
    // dump is uploaded, whatever the settings say.
    await startCrashReporting({
      userDataPath: host.userDataPath,
      telemetry: settingsService.get('telemetry'),
      remoteReporting: discretionaryEgress,
    });
    if (!discretionaryEgress) {
      log.info('boot: release prep wired (local crash dumps only)');
      return services;
    }
    // Thrown only to reach the catch below, which logs it and returns what there is.
    if (!options.mainWindow) throw new Error('Interactive release services require a main window');
    services.telemetry = startTelemetry(options);
    services.pluginTelemetry = startPluginTelemetry(options);
    const updater = createUpdater(options);
    updater.start();
    services.autoUpdater = updater;
    services.autoUpdaterStop = () => updater.stop();
    // A local constant, so that the cleanup holds the started service itself and not an optional
    // field that might change later.
    const { telemetry } = services;
    // Registered after the updater and telemetry have both started, since it acts on the two of
    // them.
    registerShutdownCleanup('auto-updater-and-telemetry-flush', () => {
      updater.stop();
      telemetry.stop();
      flushLast(telemetry, 'shutdown: telemetry final flush failed: %s');
    });
    log.info('boot: release prep wired (updater/crash/telemetry)');
  } catch (error) {
    log.warn('boot: release prep init failed (non-fatal): %s', errorMessageOf(error));
  }
  return services;
}

function startTelemetry({ host, settingsService, bootAuditLogger }: ReleaseOptions): TelemetryService {
  const telemetry = new TelemetryService({
    // A function, so that a user who withdraws consent is heard without a restart.
    settings: () => settingsService.get('telemetry'),
    appVersion: APP_VERSION,
    isPackaged: host.isPackaged,
    auditLogger: bootAuditLogger,
    fetchImpl: host.networkFetch,
  });
  telemetry.start();
  telemetry.track('app_start');
  return telemetry;
}

function startPluginTelemetry({ host, settingsService, serviceClient }: ReleaseOptions): PluginTelemetryClient {
  const client = new PluginTelemetryClient({
    settings: () => settingsService.get('telemetry'),
    // A valid endpoint from the settings wins. Otherwise the service client is prompted to resolve
    // itself and gives its own address; without such a client the answer is null.
    endpoint() {
      // An organisation that collects by itself gets these events too, and nobody else does.
      const { endpoint } = settingsService.get('telemetry');
      // The allowlist is read from the environment at each call, and validation also depends on
      // whether the application is packaged.
      const rules = { isPackaged: host.isPackaged, allowlistEnv: process.env.QOR_TELEMETRY_ALLOWLIST };
      if (endpoint && validateTelemetryEndpoint(endpoint, rules).valid) return endpoint;
      serviceClient?.ensureResolved();
      return serviceClient ? serviceClient.telemetryEndpoint() : null;
    },
    deviceUuidPath: join(qorHome(), 'telemetry', 'device-uuid'),
    fetchImpl: host.networkFetch,
  });
  client.start();
  // Makes one listener for each event name. An event with pluginId `mail` is tracked with the slug
  // `mail`, one without an id as `unknown`; the events are not read for a version.
  const track = (name: 'plugin_install' | 'plugin_uninstall') => (event: { pluginId?: string }) =>
    client.track(name, { slug: event.pluginId ?? 'unknown', version: 'unknown' });
  onHostEvent('plugin.installed', track('plugin_install'));
  onHostEvent('plugin.uninstalled', track('plugin_uninstall'));
  registerShutdownCleanup('plugin-telemetry-flush', () => {
    client.stop();
    flushLast(client, 'shutdown: plugin telemetry final flush failed: %s');
  });
  return client;
}

/**
 * Starts the last flush and returns at once, because the cleanups that call it don't wait. The
 * catch keeps a failed flush from becoming an unhandled rejection during shutdown.
 */
function flushLast(events: { flush(): Promise<void> }, failure: string): void {
  events.flush().catch((error: unknown) => log.warn(failure, errorMessageOf(error)));
}

/**
 * Passes no `source`, so the updater stays idle: checks do nothing, and downloads, installs and
 * skips are refused.
 */
function createUpdater({ settingsService, mainWindow, getAppWindows, bootAuditLogger }: ReleaseOptions): AutoUpdater {
  return new AutoUpdater({
    appVersion: APP_VERSION,
    isEnabled: () => settingsService.get('updates').autoCheckEnabled,
    getSkippedVersion: () => settingsService.get('updates').skippedVersion,
    setSkippedVersion: (skippedVersion) => settingsService.patch({ updates: { skippedVersion } }),
    async confirmInstall(version) {
      // The question belongs to the window the user is working in; the main window takes it when
      // none has the focus.
      const parent = getAppWindows().find(({ focused }) => focused) ?? mainWindow;
      const answer = await parent?.dialogs.showMessage({
        title: t('be_autoUpdater.installTitle', { version }),
        detail: t('be_autoUpdater.installDetail'),
        buttons: [t('desktopShell.cancel'), t('be_autoUpdater.install')],
        defaultButton: 1,
        cancelButton: 0,
      });
      // The number is the position in `buttons`: 0 cancels and 1 installs. Anything else, even no
      // answer at all, counts as a no.
      return answer?.button === 1;
    },
    // The windows are listed anew for each state, so one opened later is told as well.
    publish: (state) => emit(getAppWindows(), CHANNELS.update.state, state),
    auditLogger: bootAuditLogger,
  });
}
