/*
 * Starts the watcher telemetry at boot and leaves the other release services to `prepareRelease`,
 * which writes its results into the shared context when it is called. The getters and
 * `isUpdateInstallInProgress` read that context at each access, so until then they find nothing
 * there. The stops use optional calls, because a run may end without these services.
 */
import { join } from 'node:path';
import { isE2eTestRuntime } from '../../../shared/development-env-policy.ts';
import { qorHome } from '../../home/qor-home.ts';
import { onHostEvent } from '../../host-events/host-events.ts';
import { registerShutdownCleanup } from '../../lifecycle/shutdown-state.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ReleaseServices } from '../../release/prepare-release.ts';
import { startWatcherTelemetry } from '../../telemetry/watcher-telemetry.ts';
import { appWindows } from '../../windows/app-windows.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  /** They come with `prepareRelease`, and not on every host. */
  interface ServiceMap extends ReleaseServices {
    /** Once the first window shows its interface. Never rejects. */
    prepareRelease(): Promise<void>;
    isUpdateInstallInProgress(): boolean;
  }
}

const log = createLogger('watcher-telemetry');

export const release: CompositionModule = {
  name: 'release',
  boot() {
    const polls = startWatcherTelemetry({
      filePath: join(qorHome(), 'telemetry', 'watcher-polls.jsonl'),
      subscribe: onHostEvent,
      log: (message, reason) => log.warn(`${message}: %s`, reason),
    });
    // Registered here and not under `stops`, because `polls` is known only inside this function
    // and is not put into the context.
    registerShutdownCleanup('watcher-telemetry', polls.stop);
  },
  services: (context) => ({
    async prepareRelease() {
      // Imported at the call, so that booting this slot does not load the release code.
      const { prepareRelease } = await import('../../release/prepare-release.ts');
      const { host, getMainWindow, serviceClient } = context;
      const services = await prepareRelease({
        host,
        mainWindow: getMainWindow?.(),
        getAppWindows: appWindows,
        discretionaryEgress: !isE2eTestRuntime(process.env),
        serviceClient,
        ...need(context, 'settingsService', 'bootAuditLogger'),
      });
      // Written into the same context that the getters below read, which is how they come to show
      // the services.
      Object.assign(context, services);
    },
    isUpdateInstallInProgress: () => context.autoUpdater?.isInstalling ?? false,
    // A getter, because this object exists before `prepareRelease` has run; a plain property would
    // keep the value of that earlier moment.
    get telemetry() {
      return context.telemetry;
    },
    get pluginTelemetry() {
      return context.pluginTelemetry;
    },
    get autoUpdater() {
      return context.autoUpdater;
    },
    get autoUpdaterStop() {
      return context.autoUpdaterStop;
    },
  }),
  stops: {
    'auto-updater': ({ autoUpdaterStop }) => autoUpdaterStop?.(),
    'product-telemetry': ({ telemetry }) => telemetry?.stop(),
    'plugin-telemetry': ({ pluginTelemetry }) => pluginTelemetry?.stop(),
  },
};
