// One request whose redirect comes back as an answer. Whoever sends a credential must see each address before it leaves,
// and gets a last word right before the first bytes do.
import { type Dispatcher, fetch, type RequestInit as FetchInit } from 'undici';
import type { SingleHopFetch } from '../composition/host-services.ts';

/**
 * The Response constructor throws when one of these statuses comes with a body, even an empty
 * stream.
 */
const NO_BODY = new Set([101, 103, 204, 205, 304]);

export function desktopSingleHopFetch(dispatcher: Dispatcher): SingleHopFetch {
  const send: SingleHopFetch['sendWithHandoff'] = async (input, options = {}, handoff) => {
    // A Request gives only its address here; method, headers and body are read from the options.
    const url = typeof input === 'string' ? input : input instanceof URL ? input.href : input.url;
    const method = (options.method ?? 'GET').toUpperCase();
    const { signal } = options;
    if (signal?.aborted) throw aborted();
    // Wrapped in an object, so that even a thrown undefined can be told from no refusal.
    let refusal: { error: unknown } | undefined;
    // Composed anew for each call, so that every request has its own handoff and refusal while the
    // connections stay with the shared dispatcher.
    const guarded = dispatcher.compose((dispatch) => (request, handler) => {
      // Called once the request has its connection and before anything is written on it.
      return dispatch(
        request,
        wrapHandler(handler, (controller, context) => {
          try {
            handoff();
          } catch (error) {
            // Kept as it was thrown, because fetch would wrap the error on its way out.
            refusal = { error };
            controller.abort(error instanceof Error ? error : new Error(String(error)));
            return;
          }
          // Reached only when the handoff has returned. It is not awaited, so only a synchronous
          // throw holds the request back.
          handler.onRequestStart?.(controller, context);
        }),
      );
    });
    const init: FetchInit = {
      method,
      headers: options.headers as FetchInit['headers'],
      credentials: options.credentials,
      body: transportBody(options.body) as FetchInit['body'],
      signal,
      redirect: 'manual',
      duplex: 'half',
      dispatcher: guarded,
    };
    // The order of the checks matters: a refusal also aborts the request, so it is looked at
    // first. An abort by the caller then gets one uniform error whatever its reason, and other
    // failures give way to the network error that fetch keeps as the cause.
    const response = await fetch(url, init).catch((error: unknown) => {
      if (refusal) throw refusal.error;
      if (signal?.aborted) throw aborted();
      throw error instanceof TypeError && error.cause instanceof Error ? error.cause : error;
    });
    // Spreading yields each Set-Cookie as a pair of its own, so two cookies stay two headers.
    const headers = new Headers([...response.headers]);
    const location = headers.get('location');
    // A 3xx status without a location, such as 304, is not treated as a redirect.
    const isRedirect = response.status >= 300 && response.status < 400 && location !== null;
    if (isRedirect) headers.set('location', new URL(location, url).href);
    const empty = isRedirect || method === 'HEAD' || NO_BODY.has(response.status);
    // A body that is neither read nor cancelled would keep its connection occupied.
    if (empty) await response.body?.cancel();
    const { status, statusText } = response;
    return new Response(empty ? null : (response.body as ReadableStream | null), { status, statusText, headers });
  };
  return Object.assign((url: string | URL | Request, options?: RequestInit) => send(url, options, () => {}), {
    sendWithHandoff: send,
  });
}

type Handler = Dispatcher.DispatchHandler;

/**
 * Replaces one method of the handler and passes everything else through. The other methods are
 * bound to the original, since with the proxy as their receiver they could not reach private
 * fields.
 */
function wrapHandler(handler: Handler, onRequestStart: NonNullable<Handler['onRequestStart']>): Handler {
  return new Proxy(handler, {
    get(target, name) {
      if (name === 'onRequestStart') return onRequestStart;
      const value: unknown = Reflect.get(target, name);
      return typeof value === 'function' ? (value.bind(target) as unknown) : value;
    },
  });
}

// Texts go out as bytes, so that no content type is added that the caller did not give.
function transportBody(body: unknown): unknown {
  if (body === undefined || body === null) return undefined;
  if (typeof body === 'string') return Buffer.from(body);
  if (body instanceof URLSearchParams || body instanceof ReadableStream) return body;
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return body;
  throw new TypeError('hostFetch transport: unsupported body type (use string/bytes/stream)');
}

const aborted = () => new DOMException('This operation was aborted', 'AbortError');
