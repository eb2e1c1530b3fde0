/*
 * Turns the telemetry variables of the environment into a tracer and the functions that go with
 * it, or into nothing. A faulty configuration is logged and then treated like tracing that is off,
 * so it does not fail the boot. The tracing modules are imported after that check, which spares a
 * run without traces from loading them.
 */
import type { Tracer } from '@opentelemetry/api';
import type { StepTracer } from '../../conversation/service-ports.ts';
import { createLogger } from '../../logging/logger.ts';
import { APP_VERSION } from '../../release/app-version.ts';
import { parseTelemetryEnv } from '../../tracing/telemetry-config.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Absent, as the next three, unless somebody asked for traces. */
    tracer?: Tracer;
    createStepTracer?: (sessionId: string, tracer?: Tracer) => StepTracer;
    flushTracing?: () => Promise<void>;
    stopTracing?: () => Promise<void>;
  }
}

const log = createLogger('tracing');

export const tracing: CompositionModule = {
  name: 'tracing',
  async boot() {
    const config = parseTelemetryEnv(process.env.QOR_TELEMETRY, process.env.QOR_TRACE);
    if ('error' in config) log.warn(config.error);
    if ('error' in config || config.kind === 'off') return;
    const [{ initializeTracing }, { createStepTracer }] = await Promise.all([
      import('../../tracing/tracing.ts'),
      import('../../tracing/step-tracer.ts'),
    ]);
    const { enabled, tracer, forceFlush, shutdown } = await initializeTracing(config, APP_VERSION);
    // A valid configuration may still come back as not enabled; then no service is added and the
    // stop below has nothing to call.
    return enabled ? { tracer, createStepTracer, flushTracing: forceFlush, stopTracing: shutdown } : undefined;
  },
  stops: { tracing: ({ stopTracing }) => stopTracing?.() },
};
