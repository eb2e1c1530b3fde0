import { createLogger } from '../logging/logger.ts';
import { runWithCleanupTimeout } from './bounded.ts';
import { runGracefulShutdown, type ShutdownOutcome, type ShutdownRequest } from './graceful-shutdown.ts';
import { cleanupIncompleteBootstrap } from './incomplete-boot.ts';
import {
  beginShuttingDown,
  publishedApplicationServices,
  publishedHostServices,
  runningBoot,
} from './shutdown-state.ts';

// The one way in which a host ends, whoever asks: the last window, a signal, a boot that failed.
const log = createLogger('shutdown');

const BOOT_SETTLE_MS = 5000;

let ending: Promise<ShutdownOutcome> | undefined;

export function endHost(request: ShutdownRequest): Promise<ShutdownOutcome> {
  ending ??= end(request);
  return ending;
}

async function end(request: ShutdownRequest): Promise<ShutdownOutcome> {
  const { reason, budgetMs, lastStepMs } = request;
  const boot = runningBoot();
  if (boot) {
    // Its next stage refuses to begin; what the current one still starts must be there to be stopped.
    beginShuttingDown(reason);
    await runWithCleanupTimeout(() => boot, Math.min(BOOT_SETTLE_MS, budgetMs ?? BOOT_SETTLE_MS));
  }
  if (publishedApplicationServices()) return runGracefulShutdown(request);
  return cleanupIncompleteBootstrap(publishedHostServices(), { budgetMs, lastStepMs });
}

export interface QuitRequests {
  onQuitRequest(listener: (event: { cancel(): void }) => void): () => void;
  quit(): void;
}

// Holds every request to quit until the shutdown has ended, then quits. Installed before the boot, so that a user who
// leaves during the splash leaves nothing running.
export function shutDownBeforeQuit(
  application: QuitRequests,
  shutDown: () => Promise<unknown>,
  applies: () => boolean = () => true,
): () => void {
  let phase: 'running' | 'ending' | 'ended' = 'running';
  return application.onQuitRequest((event) => {
    if (phase === 'ended' || (phase === 'running' && !applies())) return;
    event.cancel();
    if (phase === 'ending') return;
    phase = 'ending';
    void shutDown()
      .catch((error: unknown) => log.error({ err: error }, 'shutdown: ended with an error'))
      .then(() => {
        phase = 'ended';
        application.quit();
      });
  });
}

// A terminal that closes, Ctrl+C and the system's own end are requests to quit, not to stop in the middle.
export function quitOnSignals(quit: () => void): () => void {
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
  for (const signal of signals) process.on(signal, quit);
  return () => {
    for (const signal of signals) process.off(signal, quit);
  };
}
