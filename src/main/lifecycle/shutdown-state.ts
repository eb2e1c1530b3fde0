import type { HostServices } from '../composition/host-services.ts';
import type { ShutdownSteps } from '../composition/module.ts';
import type { ServiceMap } from '../composition/service-map.ts';
import { createLogger } from '../logging/logger.ts';

// What the running host tells the shutdown about itself, kept apart from the shutdown's own code so that every
// subsystem can register what must end without importing what ends it.
const log = createLogger('shutdown');

export interface ContainerHolder {
  readonly label: string;
  release(): Promise<void>;
}

export interface PluginRuntimeClosers {
  // Refuses new plugin starts and operations.
  closeAdmission(): void | Promise<void>;
  stopRuntime(signal: AbortSignal): Promise<void>;
}

export interface RunningServices {
  readonly services: Partial<ServiceMap>;
  shutdown(): Promise<void>;
}

const begun = new AbortController();
const cleanups = new Map<string, () => void>();
const holders = new Set<ContainerHolder>();
let host: HostServices | undefined;
let running: RunningServices | undefined;
let steps: ShutdownSteps = {};
let pluginRuntime: PluginRuntimeClosers | undefined;
let budget: (() => unknown) | undefined;
let boot: Promise<unknown> | undefined;
let bootRelease: (() => unknown) | undefined;
let graceful: 'idle' | 'pending' | 'ended' = 'idle';

// Aborted with the reason as soon as a shutdown begins: whoever still starts work tests or follows it.
export const appShutdownSignal = (): AbortSignal => begun.signal;
export const isShuttingDown = (): boolean => begun.signal.aborted;
export const isShutdownEnded = (): boolean => graceful === 'ended';

export function beginShuttingDown(reason: string): void {
  if (!begun.signal.aborted) begun.abort(new Error(reason));
}

export function markGracefulShutdown(phase: 'pending' | 'ended'): void {
  graceful = phase;
}

// A short synchronous clean-up that runs last of all. The name belongs to one owner, whose newer operation replaces
// the older one.
export function registerShutdownCleanup(name: string, operation: () => void): () => void {
  cleanups.set(name, operation);
  return () => {
    if (cleanups.get(name) === operation) cleanups.delete(name);
  };
}

export function runShutdownCleanups(): void {
  for (const [name, operation] of cleanups) {
    try {
      operation();
    } catch (error) {
      log.warn({ err: error }, 'shutdown: clean-up %s failed', name);
    }
  }
  cleanups.clear();
}

// Whoever holds a container open registers how it is let go. A holder whose clean-up fails stays registered, so that
// the shutdown tries again and reports it.
export function registerContainerHolder(label: string, cleanup: () => Promise<void>): Pick<ContainerHolder, 'release'> {
  const holder: ContainerHolder = {
    label,
    async release() {
      await cleanup();
      holders.delete(holder);
    },
  };
  holders.add(holder);
  return holder;
}

export const containerHolders = (): readonly ContainerHolder[] => [...holders];

// Registered as soon as the plugin runtime exists, so that a boot that fails later still stops what it started.
export function registerPluginRuntimeShutdown(closers: PluginRuntimeClosers): void {
  pluginRuntime = closers;
}

export const pluginRuntimeClosers = (): PluginRuntimeClosers | undefined => pluginRuntime;

// How long the user gives a shutdown, in milliseconds. Anything else than a usable number means the usual time.
export function registerShutdownBudget(read: () => unknown): void {
  budget = read;
}

export function shutdownBudget(): unknown {
  try {
    return budget?.();
  } catch {
    return undefined; // settings that cannot be read must not keep the host from ending
  }
}

// What the unfinished boot itself holds and no service owns yet, such as the home lock.
export function registerBootRelease(release: () => unknown): void {
  bootRelease = release;
}

export const registeredBootRelease = (): (() => unknown) | undefined => bootRelease;

// The boot while it runs: a shutdown lets its current stage settle before it ends what was started.
export function trackBoot<T>(start: () => Promise<T>): Promise<T> {
  const work = Promise.resolve().then(start); // known before its first line runs, which may be the one to quit
  const settled = () => (boot = undefined);
  boot = work.then(settled, settled);
  return work;
}

export const runningBoot = (): Promise<unknown> | undefined => boot;

export function publishHostServices(services: HostServices): void {
  host = services;
}

export const publishedHostServices = (): HostServices | undefined => host;

export function publishApplicationServices(services: RunningServices): void {
  running = services;
}

export const publishedApplicationServices = (): RunningServices | undefined => running;

export function publishShutdownSteps(registered: ShutdownSteps): void {
  steps = registered;
}

export const shutdownSteps = (): ShutdownSteps => steps;
