/*
 * Takes down a host whose boot did not get to the end, working from whatever has been registered
 * so far. `cleanupIncompleteBootstrap` aborts the shutdown signal and runs one list of steps
 * within the budget, gathering errors instead of stopping at them. If errors were gathered or the
 * time ran out, `endByForce` follows, and `finishShutdown` ends both ways.
 */
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import type { HostServices } from '../composition/host-services.ts';
import type { ShutdownSteps } from '../composition/module.ts';
import { createLogger } from '../logging/logger.ts';
import { drainManagedChildren } from '../managed-children/managed-children.ts';
import { runWithCleanupTimeout, type CleanupResult } from './bounded.ts';
import { releaseContainerHolders } from './container-holders.ts';
import { closeHost, endByForce, finishShutdown, LAST_STEP_MS } from './last-steps.ts';
import { beginShuttingDown, pluginRuntimeClosers, registeredBootRelease, shutdownSteps } from './shutdown-state.ts';

// Ends what a boot had started when it failed or was interrupted. Every step runs, whatever happened to those before
// it; only the budget ends the sequence.
const log = createLogger('shutdown');

const REASON = 'host bootstrap interrupted or failed';

export interface IncompleteBootLimits {
  readonly budgetMs?: number;
  readonly lastStepMs?: number;
}

export async function cleanupIncompleteBootstrap(
  host: HostServices | undefined,
  limits: IncompleteBootLimits = {},
): Promise<CleanupResult['status']> {
  const { budgetMs = TOOL_TIMEOUT_POLICY.shutdownCleanupMs, lastStepMs = LAST_STEP_MS } = limits;
  beginShuttingDown(REASON);
  const plugins = pluginRuntimeClosers();
  // Looks the step up when its turn comes; one that is not registered passes as done. No services
  // are handed over, so a step must cope without them.
  const step = (name: keyof ShutdownSteps) => (signal: AbortSignal) =>
    shutdownSteps()[name]?.({ reason: REASON, signal, urgent: false, services: undefined });
  let hostClosed = false;
  const order: ((signal: AbortSignal) => unknown)[] = [
    () => plugins?.closeAdmission(),
    () => registeredBootRelease()?.(),
    (signal) => plugins?.stopRuntime(signal),
    step('document-engine'),
    step('subscription-runtimes'),
    step('observation'),
    step('terminals'),
    releaseContainerHolders,
    () => drainManagedChildren(REASON),
    step('os-sandbox'),
    () => {
      // Set before the call, so that a close which throws or hangs is not started again by
      // `closeHost` below.
      hostClosed = true;
      return host?.close();
    },
  ];

  const result = await runWithCleanupTimeout(async (signal) => {
    const errors: unknown[] = [];
    for (const run of order) {
      // Tested between steps only; a step under way has to heed the signal itself.
      if (signal.aborted) return;
      try {
        await run(signal);
      } catch (error) {
        errors.push(error);
      }
    }
    // Thrown after the whole list has run, so a single failed step is enough to bring on the
    // forced end.
    if (errors.length > 0) throw new AggregateError(errors, 'incomplete host bootstrap cleanup failed');
  }, budgetMs);

  if (result.status !== 'completed') {
    // The release is asked for again even if the list got to it, because it may have failed or
    // been cut short there.
    await endByForce(REASON, lastStepMs, { 'releasing the containers': releaseContainerHolders });
    if (!hostClosed) await closeHost(host, lastStepMs);
    const err = result.status === 'failed' ? result.error : undefined;
    log.error({ status: result.status, err }, 'incomplete host bootstrap cleanup did not complete');
  }
  finishShutdown(result.status);
  return result.status;
}
