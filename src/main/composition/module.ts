import type { ServiceStop, ShutdownStep } from './orders.ts';
import type { BootstrapContext, ServiceMap } from './service-map.ts';

export interface ShutdownRun {
  readonly reason: string;
  readonly signal: AbortSignal;
  // No time is left: kill, and don't wait for anything to end by itself.
  readonly urgent: boolean;
  // Absent when the boot ended before they were complete: a step must be harmless for what never started.
  readonly services: Partial<ServiceMap> | undefined;
}

export interface BrokerCleanup {
  readonly state: string;
  readonly outcomes: readonly { readonly requiresExternalRelease: boolean }[];
}

// What the shutdown wants to know of a step; all others answer nothing that it reads.
interface ShutdownAnswers {
  'running-turns': { readonly turns: number; readonly settled: boolean };
  'broker-shells': readonly BrokerCleanup[];
}

type Answer<K extends ShutdownStep> = K extends keyof ShutdownAnswers ? ShutdownAnswers[K] : unknown;

export type ShutdownSteps = { readonly [K in ShutdownStep]?: (run: ShutdownRun) => Answer<K> | Promise<Answer<K>> };

// What one subsystem gives to the composition. Each member is optional: a slot grows with its subsystem.
export interface CompositionModule {
  readonly name: string;
  // Builds the stage's services from those of earlier stages; what it answers joins the context.
  readonly boot?: (context: BootstrapContext) => Partial<ServiceMap> | void | Promise<Partial<ServiceMap> | void>;
  // Late members of the finished record: accessors (`get x()`) that read the context when they are used, operations
  // that start something after the boot.
  readonly services?: (context: BootstrapContext) => Partial<ServiceMap>;
  // A turn that is still running ends with the given error.
  readonly stops?: { readonly [K in ServiceStop]?: (context: BootstrapContext, reason: Error) => unknown };
  readonly shutdown?: ShutdownSteps;
}
