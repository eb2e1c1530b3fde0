/*
 * Runs a turn inside an active span and hands the work a ToolSpans, which keeps the open span of
 * each tool call by its id. Starting a call adds an entry and ending it removes the entry.
 * Whatever is left once the work has settled is marked unfinished before the turn's own span ends.
 */
import { type Span, trace, type Tracer } from '@opentelemetry/api';

// A turn and each of its tool calls are spans of the host's trace. Without tracing they cost nothing and record nothing.
export class ToolSpans {
  readonly #tracer: Tracer;
  readonly #open = new Map<string, Span>();

  constructor(tracer: Tracer) {
    this.#tracer = tracer;
  }

  start(toolUseId: string, toolName: string): void {
    this.#open.set(toolUseId, this.#tracer.startSpan('qor.tool', { attributes: { 'qor.tool.name': toolName } }));
  }

  /**
   * An id without an open span passes through without effect, so a second end for the same call
   * does no harm.
   */
  end(toolUseId: string, isError: boolean): void {
    const span = this.#open.get(toolUseId);
    span?.setAttribute('qor.tool.error', isError);
    span?.end();
    this.#open.delete(toolUseId);
  }

  endUnfinished(): void {
    for (const span of this.#open.values()) {
      span.setAttribute('qor.tool.unfinished', true);
      span.end();
    }
    this.#open.clear();
  }
}

export function traceTurn<T>(
  given: Tracer | undefined,
  { sessionId, turnId, inputOrigin = '' }: { sessionId: string; turnId: string; inputOrigin?: string },
  run: (spans: ToolSpans) => Promise<T>,
): Promise<T> {
  const tracer = given ?? trace.getTracer('qor');
  const attributes = { 'qor.session_id': sessionId, 'qor.turn_id': turnId, 'qor.input_origin': inputOrigin };
  return tracer.startActiveSpan('qor.turn', { attributes }, async (span) => {
    const spans = new ToolSpans(tracer);
    try {
      return await run(spans);
    } finally {
      // Tool spans close first, so none outlasts the turn around it, and a rejection from the work
      // still reaches the caller.
      spans.endUnfinished();
      span.end();
    }
  });
}
