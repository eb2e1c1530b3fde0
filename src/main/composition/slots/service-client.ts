/*
 * Schedules a refresh of the model catalog and, where there is a main window to serve, opens the
 * service client and starts the announcement checks. The refresh is set up before the window is
 * asked about, so a run without one gets it too. Boot awaits neither background job, and a failure
 * of either becomes a warning in the log. Opening the client is awaited, so a rejection there
 * fails the boot.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isShuttingDown } from '../../lifecycle/shutdown-state.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ServiceClient } from '../../service-client/service-client.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Absent where there is no service to ask. */
    serviceClient?: ServiceClient;
  }
}

const log = createLogger('service-client');

/** What can wait does not compete with the start. */
const AFTER_START_MS = 5_000;
/**
 * One hour: 60 × 60 × 1000 = 3,600,000 ms.
 */
const ANNOUNCEMENT_INTERVAL_MS = 60 * 60 * 1000;

export const serviceClient: CompositionModule = {
  name: 'service-client',
  async boot(context) {
    const { settingsService } = need(context, 'settingsService');
    const refresh = async () => {
      if (isShuttingDown()) return;
      const { refreshModelCatalog } = await import('../../models/catalog/refresh-job.ts');
      await refreshModelCatalog({ settingsService });
    };
    // Unreferenced, so that a process with nothing else left to do is not kept alive for the
    // refresh.
    setTimeout(() => {
      refresh().catch((error: unknown) => log.warn('model data is not refreshed: %s', errorMessageOf(error)));
    }, AFTER_START_MS).unref();

    const { host, getMainWindow } = context;
    if (!getMainWindow) return; // all else is for people at a window
    const { openServiceClient } = await import('../../service-client/open-service-client.ts');
    const client = await openServiceClient(host);
    if (!client) return;
    const announce = async () => {
      await context.firstWindowShown; // the host is often ready before it
      // Asked after the wait, since the shutdown may have begun before a window was shown.
      if (isShuttingDown()) return;
      const { startAnnouncementChecks } = await import('../../service-client/announcement-checks.ts');
      startAnnouncementChecks({
        getMainWindow,
        settingsService,
        listAnnouncements: () => client.announcements(),
        intervalMs: ANNOUNCEMENT_INTERVAL_MS,
      });
    };
    announce().catch((error: unknown) => log.warn('no news are looked for: %s', errorMessageOf(error)));
    return { serviceClient: client };
  },
};
