import { errorMessageOf } from '../../../shared/error-message.ts';
import { appShutdownSignal } from '../../lifecycle/shutdown-state.ts';
import { attachLogFiles } from '../../logging/log-sink.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SingleHopFetch } from '../host-services.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    relaunchApp(): void;
    singleHopNetworkFetch: SingleHopFetch;
  }
}

const log = createLogger('boot');

export const core: CompositionModule = {
  name: 'core',
  boot({ host, firstWindowShown }) {
    // a clone is what most people run: they need the log in a report, and whoever works on it reads along
    if (host.isPackaged || firstWindowShown) attachLogFiles({ echoes: !host.isPackaged });
    // a host that answers one prompt has no time for it, and the next window comes
    if (firstWindowShown) void firstWindowShown.then(sweepHome).catch(reportSweep);
    return { relaunchApp: () => host.relaunch(), singleHopNetworkFetch: host.singleHopNetworkFetch };
  },
};

/** The user's own files and the lock of this host are none of its business. */
async function sweepHome(): Promise<void> {
  const [{ cleanupStaleTmpFiles }, { qorHome }, { HOST_RUNTIME_DIRECTORY }] = await Promise.all([
    import('../../files/stale-temporary-files.ts'),
    import('../../home/qor-home.ts'),
    import('../../home/host-instance-lock.ts'),
  ]);
  const skip = new Set(['workspace', HOST_RUNTIME_DIRECTORY]);
  await cleanupStaleTmpFiles(qorHome(), { skip, signal: appShutdownSignal() });
}

const reportSweep = (error: unknown): void =>
  log.warn('boot: cleanupStaleTmpFiles failed (non-fatal): %s', errorMessageOf(error));
