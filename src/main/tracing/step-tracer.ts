import { type Attributes, trace, type Tracer } from '@opentelemetry/api';
import type { StepTracer } from '../conversation/service-ports.ts';

// Traces leave the machine: of what a step tells, only what is known to hold no text of the user's goes along.
const NUMBERS = new Set(['removedCount', 'estimatedAfter', 'compactNum']);
const WORDS: Readonly<Record<string, readonly string[]>> = {
  status: ['noop', 'applied', 'error'],
  triggerSource: ['force-recover', 'rate-limit', 'estimate', 'context-tokens'],
};
const TEXTS = new Set(['message']);
/** No path, address, quotation or assignment. */
const PLAIN_TEXT = /^[\w .,:;()-]{1,200}$/;

/** Marks the steps of a session's turns: on the turn's span, or by themselves when none is open. */
export function createStepTracer(sessionId: string, tracer: Tracer = trace.getTracer('qor')): StepTracer {
  return {
    step(name, details = {}) {
      const attributes: Attributes = { 'qor.step': name };
      for (const [key, value] of Object.entries(details)) {
        if (isTellable(key, value)) attributes[`qor.step.${key}`] = value;
      }
      const active = trace.getActiveSpan();
      const span = active ?? tracer.startSpan('qor.step', { attributes: { 'qor.session_id': sessionId } });
      span.addEvent('qor.step', attributes);
      if (!active) span.end();
    },
  };
}

function isTellable(key: string, value: unknown): value is string | number | boolean {
  if (typeof value === 'string') return WORDS[key]?.includes(value) ?? (TEXTS.has(key) && PLAIN_TEXT.test(value));
  return NUMBERS.has(key) && (typeof value === 'boolean' || Number.isFinite(value));
}
