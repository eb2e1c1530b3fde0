import { context, trace, type Tracer } from '@opentelemetry/api';
import { errorMessageOf } from '../../shared/error-message.ts';
import { homeNamespace } from '../home/home-namespace.ts';
import { createLogger } from '../logging/logger.ts';
import { createFileSpanExporter } from './file-span-exporter.ts';
import type { TelemetryConfig } from './telemetry-config.ts';

// Records what the host's turns do and how long it takes, for an operator who asked for it.
const log = createLogger('tracing');

const ATTRIBUTES_PER_EVENT = 32;

export interface TracingHandle {
  tracer: Tracer;
  enabled: boolean;
  forceFlush: () => Promise<void>;
  shutdown: () => Promise<void>;
}

/** Once in a process: the tracer and the model calls' own spans are shared by all of it. */
export async function initializeTracing(config: TelemetryConfig, version: string): Promise<TracingHandle> {
  if ('error' in config || config.kind === 'off') return disabled();
  if (config.kind === 'file' && config.legacyLocal) {
    try {
      await homeNamespace('traces').childDir('spans');
    } catch (error) {
      log.warn('tracing: QOR_TRACE sink unavailable, tracing off: %s', errorMessageOf(error));
      return disabled();
    }
  }
  const [sdk, { resourceFromAttributes }, { AsyncLocalStorageContextManager }, models, { OpenTelemetry }] =
    await Promise.all([
      import('@opentelemetry/sdk-trace'),
      import('@opentelemetry/resources'),
      import('@opentelemetry/context-async-hooks'),
      import('ai'),
      import('@ai-sdk/otel'),
    ]);
  const exporter =
    config.kind === 'file'
      ? createFileSpanExporter(config.path)
      : new (await import('@opentelemetry/exporter-trace-otlp-http')).OTLPTraceExporter({ url: config.url });
  const provider = new sdk.TracerProvider({
    resource: resourceFromAttributes({ 'service.name': 'qor', 'service.version': version }),
    spanLimits: { attributePerEventCountLimit: ATTRIBUTES_PER_EVENT },
    spanProcessors: [new sdk.BatchSpanProcessor({ exporter })],
  });
  trace.setGlobalTracerProvider(provider);
  context.setGlobalContextManager(new AsyncLocalStorageContextManager().enable());
  const tracer = trace.getTracer('qor');
  models.registerTelemetry(new OpenTelemetry({ tracer, usage: true }));
  // The address may carry a password or a key.
  log.info('telemetry: tracing to %s', config.kind === 'file' ? config.path : new URL(config.url).origin);
  return {
    tracer,
    enabled: true,
    forceFlush: () => provider.forceFlush(),
    shutdown: () => provider.shutdown(),
  };
}

const disabled = (): TracingHandle => ({
  tracer: trace.getTracer('qor'),
  enabled: false,
  forceFlush: async () => {},
  shutdown: async () => {},
});
