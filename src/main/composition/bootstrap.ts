import { setImmediate } from 'node:timers/promises';
import { CodedError } from '../../shared/coded-error.ts';
import {
  appShutdownSignal,
  publishApplicationServices,
  publishHostServices,
  publishShutdownSteps,
  trackBoot,
} from '../lifecycle/shutdown-state.ts';
import { createApplicationServices, type ApplicationServices } from './application-services.ts';
import { configureHostResources } from './host-resources.ts';
import type { CompositionModule, ShutdownSteps } from './module.ts';
import { SERVICE_CLOSINGS, SERVICE_STOPS, SHUTDOWN_STEPS } from './orders.ts';
import type { BootGivens, BootstrapContext, ServiceMap } from './service-map.ts';

// Composes the main process, for the windowed application and for the headless host alike: the stages run one after
// the other, each on what the earlier ones built.

// What the splash shows from which stage on.
const STATUSES: Readonly<Record<string, BootstrapStatus>> = {
  'model-catalog': 'be_main.bootstrapStatusPreparingRuntime',
  settings: 'be_main.bootstrapStatusLoadingSettingsAndMemory',
  revocations: 'be_main.bootstrapStatusVerifyingPluginIntegrity',
  'installer-egress': 'be_main.bootstrapStatusSyncingMarketplace',
  conversation: 'be_main.bootstrapStatusOpeningWorkspace',
};

export type BootstrapStatus =
  | 'be_main.bootstrapStatusPreparingRuntime'
  | 'be_main.bootstrapStatusLoadingSettingsAndMemory'
  | 'be_main.bootstrapStatusVerifyingPluginIntegrity'
  | 'be_main.bootstrapStatusSyncingMarketplace'
  | 'be_main.bootstrapStatusOpeningWorkspace';

export interface BootOptions {
  // Without them it is the whole application, which is loaded only then.
  readonly modules?: readonly CompositionModule[];
  readonly onStatus?: (status: BootstrapStatus) => void;
}

// A boot that throws has started things: the caller ends the host with `endHost`.
export function bootstrapApplication(givens: BootGivens, options: BootOptions = {}): Promise<ApplicationServices> {
  return trackBoot(() => boot(givens, options));
}

async function boot(givens: BootGivens, options: BootOptions): Promise<ApplicationServices> {
  const { modules = (await import('./modules.ts')).modules, onStatus } = options;
  assertKnownNames(modules);
  configureHostResources(givens.host);
  publishHostServices(givens.host);
  publishShutdownSteps(collectShutdownSteps(modules));
  const built: Partial<ServiceMap> = {};
  const context: BootstrapContext = { ...givens };
  for (const module of modules) {
    assertNotInterrupted();
    const status = STATUSES[module.name];
    if (status) onStatus?.(status);
    const services = await module.boot?.(context);
    await setImmediate(); // whatever else waits for this process gets its turn: the browser starts meanwhile
    Object.assign(built, services);
    Object.assign(context, services);
  }
  assertNotInterrupted();
  const services = createApplicationServices(built, context, modules);
  publishApplicationServices({ services, shutdown: () => services.shutdown() });
  return services;
}

function assertNotInterrupted(): void {
  if (appShutdownSignal().aborted) {
    throw new CodedError('host-bootstrap-interrupted', undefined, { cause: appShutdownSignal().reason });
  }
}

// The compiler checks the names too, but only where it sees a literal.
function assertKnownNames(modules: readonly CompositionModule[]): void {
  const stops = new Set<string>([...SERVICE_STOPS, ...SERVICE_CLOSINGS]);
  const steps = new Set<string>(SHUTDOWN_STEPS);
  for (const { name, stops: ownStops = {}, shutdown = {} } of modules) {
    const unknown = [
      ...Object.keys(ownStops).filter((stop) => !stops.has(stop)),
      ...Object.keys(shutdown).filter((step) => !steps.has(step)),
    ];
    if (unknown.length > 0) throw new Error(`composition: ${name} registers unknown names: ${unknown.join(', ')}`);
  }
}

// One owner for each step: two would have to agree on an order that nobody wrote down.
function collectShutdownSteps(modules: readonly CompositionModule[]): ShutdownSteps {
  const steps: Record<string, unknown> = {};
  for (const module of modules) {
    for (const [name, step] of Object.entries(module.shutdown ?? {})) {
      if (steps[name]) throw new Error(`composition: ${name} is registered twice, the second time by ${module.name}`);
      steps[name] = step;
    }
  }
  return steps;
}
