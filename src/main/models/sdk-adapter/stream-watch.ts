/*
 * Wraps a fetch function so that a provider gone quiet ends in a ProviderSilenceError. One timer
 * runs for each request; the arrival of the headers and of each chunk starts it afresh. The
 * caller's signal and the timer's are joined, so either one stops the request and the body along
 * the same path. The timer has to be cleared at each ending, be it failure, missing body, end,
 * abort or cancel.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';

// A provider may accept a request and then say nothing, for ever. Silence is measured on the wire, where the signs of
// life that a model sends while it thinks still count.
export class ProviderSilenceError extends CodedError {
  constructor(silenceMs: number) {
    super('timeout', `The provider sent nothing for ${Math.round(silenceMs / 1000)} seconds (timeout).`);
    this.name = 'ProviderSilenceError';
  }
}

const connectionLost = (cause: unknown) =>
  new CodedError('connection-lost', 'The connection to the provider was lost (fetch terminated).', { cause });

export function watchSilence(
  next: FetchFunction,
  silenceMs = TOOL_TIMEOUT_POLICY.modelStreamIdleCeilingMs,
): FetchFunction {
  return async (url, init) => {
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(new ProviderSilenceError(silenceMs)), silenceMs);
    const signal = init?.signal ? AbortSignal.any([init.signal, silence.signal]) : silence.signal;
    try {
      const response = await next(url, { ...init, signal });
      timer.refresh();
      if (response.body) return watched(response, response.body, timer, signal);
      clearTimeout(timer);
      return response;
    } catch (error) {
      clearTimeout(timer);
      // The fetch function may reject with an abort error of its own, which would hide the
      // 'timeout' code.
      throw silence.signal.aborted ? silence.signal.reason : error;
    }
  };
}

function watched(
  response: Response,
  source: ReadableStream<Uint8Array>,
  timer: NodeJS.Timeout,
  signal: AbortSignal,
): Response {
  const reader = source.getReader();
  let onAbort: () => void;
  const finish = () => {
    clearTimeout(timer);
    signal.removeEventListener('abort', onAbort);
  };
  const body = new ReadableStream<Uint8Array>(
    {
      // Runs while the stream is being constructed, so onAbort is set before finish can need it.
      start(controller) {
        // Not every fetch function still listens to the signal once the headers have arrived.
        onAbort = () => {
          finish();
          controller.error(signal.reason);
          reader.cancel(signal.reason).catch(() => undefined);
        };
        // A signal that has already aborted fires no further event, so a listener alone would miss
        // it.
        if (signal.aborted) onAbort();
        else signal.addEventListener('abort', onAbort);
      },
      // With a high-water mark of zero this runs only when the consumer asks for data.
      async pull(controller) {
        try {
          const { done, value } = await reader.read();
          // onAbort has already put the stream in error, and enqueue or close would throw on it.
          if (signal.aborted) return;
          timer.refresh();
          if (!done) return controller.enqueue(value);
          finish();
          controller.close();
        } catch (error) {
          if (signal.aborted) return; // said already
          finish();
          controller.error(error instanceof CodedError ? error : connectionLost(error));
        }
      },
      cancel(reason) {
        finish();
        return reader.cancel(reason);
      },
    },
    { highWaterMark: 0 },
  );
  return new Response(body, { status: response.status, statusText: response.statusText, headers: response.headers });
}
