import { createLogger } from '../logging/logger.ts';
import { runWithCleanupTimeout } from '../lifecycle/bounded.ts';
import type { CompositionModule } from './module.ts';
import { SERVICE_CLOSINGS, SERVICE_STOPS, type ServiceStop } from './orders.ts';
import type { BootstrapContext, ServiceMap } from './service-map.ts';

// The finished application context: every service by its name, and the one ordered way to stop them.
const log = createLogger('application-services');

// A server that doesn't answer must not keep the audit log from being closed.
const CLOSING_MS = 2000;

export type ApplicationServices = Readonly<ServiceMap> & {
  // Stops every service once; later calls join the first. Rejects with all failures when any step failed.
  shutdown(): Promise<void>;
};

// `built` holds the services alone; the stops see the whole context that the stages saw.
export function createApplicationServices(
  built: Partial<ServiceMap>,
  context: BootstrapContext,
  modules: readonly CompositionModule[],
  closingMs: number = CLOSING_MS,
): ApplicationServices {
  let stopped: Promise<void> | undefined;
  const record = { ...built, shutdown: () => (stopped ??= stopServices(context, modules, closingMs)) };
  // Descriptors instead of values: a late service is read when it is asked for.
  for (const module of modules) {
    Object.defineProperties(record, Object.getOwnPropertyDescriptors(module.services?.(context) ?? {}));
  }
  return Object.freeze(record) as unknown as ApplicationServices;
}

async function stopServices(
  context: BootstrapContext,
  modules: readonly CompositionModule[],
  closingMs: number,
): Promise<void> {
  const reason = new Error('application shutdown');
  const failures: unknown[] = [];
  const stopsOf = (name: ServiceStop) => modules.flatMap((module) => module.stops?.[name] ?? []);

  for (const name of SERVICE_STOPS) {
    for (const stop of stopsOf(name)) {
      try {
        const work = stop(context, reason);
        // Begun, not awaited: what fails later can only be told to the log.
        if (work instanceof Promise)
          work.catch((error: unknown) => log.warn({ err: error }, 'shutdown: %s failed', name));
      } catch (error) {
        failures.push(error);
      }
    }
  }
  for (const name of SERVICE_CLOSINGS) {
    for (const close of stopsOf(name)) {
      const result = await runWithCleanupTimeout(() => close(context, reason), closingMs);
      if (result.status === 'failed') failures.push(result.error);
      if (result.status === 'timed-out') failures.push(new Error(`${name} did not close within ${closingMs} ms`));
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, 'application service shutdown failed');
}
