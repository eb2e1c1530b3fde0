import { appendFileSync } from 'node:fs';
import type { HrTime } from '@opentelemetry/api';
import type { ReadableSpan, SpanExporter } from '@opentelemetry/sdk-trace';
import { OWNER_ONLY_FILE } from '../files/atomic-write.ts';

/** One finished span a line. A batch is written in one piece, so that two never mix. */
export function createFileSpanExporter(path: string): Required<SpanExporter> {
  return {
    export(spans, done) {
      try {
        const text = spans.map((span) => `${JSON.stringify(lineOf(span))}\n`).join('');
        if (text) appendFileSync(path, text, { mode: OWNER_ONLY_FILE });
        done({ code: 0 });
      } catch (error) {
        done({ code: 1, error: error as Error });
      }
    },
    shutdown: async () => {},
    forceFlush: async () => {},
  };
}

function lineOf(span: ReadableSpan) {
  const { traceId, spanId } = span.spanContext();
  return {
    traceId,
    spanId,
    parentSpanId: span.parentSpanContext?.spanId,
    name: span.name,
    kind: span.kind,
    startTimeMs: toMs(span.startTime),
    endTimeMs: toMs(span.endTime),
    durationMs: toMs(span.duration),
    attributes: span.attributes,
    events: span.events.map(({ name, time, attributes = {} }) => ({ name, timeMs: toMs(time), attributes })),
    status: span.status,
  };
}

const toMs = ([seconds, nanoseconds]: HrTime): number => seconds * 1e3 + nanoseconds / 1e6;
