import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import { forceKillManagedChildren, releaseProcessGroupReaper } from '../managed-children/managed-children.ts';
import type { HostServices } from '../composition/host-services.ts';
import { type CleanupResult, runWithCleanupTimeout } from './bounded.ts';
import { runShutdownCleanups, shutdownSteps } from './shutdown-state.ts';

// What follows when a shutdown could not end in order, and what ends every shutdown. Nothing here may throw or wait
// for long: the process must reach its exit.
const log = createLogger('shutdown');

// Long enough for the services to give up on one that doesn't answer and still close the audit log.
export const LAST_STEP_MS = 3000;

async function settle(name: string, boundMs: number, step: (signal: AbortSignal) => unknown): Promise<void> {
  const result = await runWithCleanupTimeout(step, boundMs);
  if (result.status === 'failed') log.error({ err: result.error }, 'shutdown: %s failed', name);
  if (result.status === 'timed-out') log.error('shutdown: %s did not end in time', name);
}

export async function resetOsSandboxBeforeExit(reason: string, boundMs: number = LAST_STEP_MS): Promise<void> {
  const reset = shutdownSteps()['os-sandbox'];
  if (!reset) return;
  const result = await runWithCleanupTimeout(
    (signal) => reset({ reason, signal, urgent: true, services: undefined }),
    boundMs,
  );
  if (result.status === 'timed-out') {
    log.error({ reason }, 'shutdown: OS sandbox runtime reset did not finish before exit');
  } else if (result.status === 'failed') {
    log.error({ reason }, 'shutdown: OS sandbox runtime reset failed: %s', errorMessageOf(result.error));
  }
}

export const closeHost = (host: HostServices | undefined, boundMs: number): Promise<void> =>
  settle('closing the host', boundMs, () => host?.close());

// Ends by force what the orderly steps left. `rest` names what they have not begun, such as containers.
export async function endByForce(
  reason: string,
  boundMs: number,
  rest: Readonly<Record<string, (signal: AbortSignal) => unknown>>,
): Promise<number> {
  const killedCount = forceKillManagedChildren(reason);
  const terminals = shutdownSteps().terminals;
  const all = {
    ...rest,
    'ending the terminals': (signal: AbortSignal) => terminals?.({ reason, signal, urgent: true, services: undefined }),
  };
  await Promise.all(Object.entries(all).map(([name, step]) => settle(name, boundMs, step)));
  await resetOsSandboxBeforeExit(reason, boundMs);
  return killedCount;
}

export function finishShutdown(status: CleanupResult['status']): void {
  releaseProcessGroupReaper();
  runShutdownCleanups();
  // Something may not have been written: whoever started the program learns of it.
  if (status !== 'completed') process.exitCode ||= 1;
}
