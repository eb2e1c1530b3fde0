/*
 * Fetches a URL only after its scheme, its form and the addresses behind its name have been
 * checked. `safeFetch` hands one hop function to the redirect loop, so each redirect target passes
 * the same checks as the first URL. Each hop validates, authorizes, resolves and admits in that
 * order, and then connects to the admitted addresses, through a proxy, or with the caller's own
 * fetch. The address check can also be used alone, without a request, and there is a separate
 * selection for callers that bring their own policy.
 */
import { lookup } from 'node:dns/promises';
import { isIP } from 'node:net';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { addressClass, isCarrierGradeNat } from './addresses.ts';
import { proxyRouteTo } from './upstream-proxy/host-proxy.ts';
import { type ProxyRoute, UNKNOWN_HERE } from './upstream-proxy/upstream-routes.ts';

// Requests to addresses that a model, a plugin or a configuration chose. They must not reach the services of a
// cloud machine, nor the user's own networks or this computer unless the caller says so.
export class FetchTargetError extends Error {
  override name = 'FetchTargetError';
}

export type FetchFunction = typeof globalThis.fetch;
export type HostResolver = (host: string) => Promise<string[]>;
/**
 * A function is asked about the URL of the current hop, so a permission can hold for one host or
 * port and not for where it redirects.
 */
type PerUrl = boolean | ((url: URL) => boolean);

/**
 * The three are independent, and a missing one means no. Allowing private networks admits neither
 * loopback nor carrier-grade NAT, and none of them opens metadata or unroutable addresses.
 */
export interface NetworkReach {
  allowPrivateNetworks?: PerUrl;
  allowLoopback?: PerUrl;
  allowCarrierGradeNat?: PerUrl;
}

export interface RedirectLimits {
  maxRedirects?: number;
  timeoutMs?: number;
  signal?: AbortSignal | null;
}

export interface SafeFetchOptions extends NetworkReach, RedirectLimits, Omit<RequestInit, 'signal'> {
  /**
   * Without one, or with the platform's own, the request connects to the very addresses that were checked, or goes through
   * the proxy of the user's network.
   */
  fetchImpl?: FetchFunction;
  /**
   * Runs on every hop, before the name is resolved. Throwing from it ends the request.
   */
  authorizeTarget?: (url: URL) => void | Promise<void>;
  resolveHost?: HostResolver;
}

export function validateFetchUrl(text: string): URL {
  const url = URL.parse(text);
  if (!url) throw new FetchTargetError('URL is malformed');
  if (!['http:', 'https:'].includes(url.protocol)) throw new FetchTargetError('only http and https URLs are allowed');
  if (!url.hostname) throw new FetchTargetError('URL must include a host');
  if (url.username || url.password) throw new FetchTargetError('URLs with embedded credentials are not allowed');
  return url;
}

/**
 * `URL.hostname` keeps the brackets of an IPv6 address, but `isIP` knows only the bare form:
 * `[::1]` becomes `::1`.
 */
const withoutBrackets = (host: string) => host.replace(/^\[(.*)\]$/, '$1');

/**
 * All addresses are asked for, since a single one could hide a refused neighbour. A failed lookup
 * gives an empty list instead of an error, which leaves it to the caller whether a proxy may find
 * the name.
 */
export const resolveWithSystem: HostResolver = async (host) => {
  const literal = withoutBrackets(host);
  if (isIP(literal)) return [literal];
  try {
    return (await lookup(literal, { all: true })).map(({ address }) => address);
  } catch {
    return [];
  }
};

/**
 * No proxy is considered here, so a name that does not resolve always throws. The result is the
 * URL and not its addresses: the check speaks for the moment of the call.
 */
export async function assertPublicDestination(
  text: string,
  reach: NetworkReach & { resolveHost?: HostResolver } = {},
): Promise<URL> {
  const url = validateFetchUrl(text);
  await admittedAddresses(url, reach);
  return url;
}

async function admittedAddresses(
  url: URL,
  { resolveHost = resolveWithSystem, ...reach }: NetworkReach & { resolveHost?: HostResolver },
  proxy?: ProxyRoute,
): Promise<string[]> {
  const addresses = await resolveHost(url.hostname);
  if (addresses.length === 0 && proxy && mayFindNames(proxy, url, reach)) return [];
  if (addresses.length === 0) {
    const hint = proxy ? ` (${UNKNOWN_HERE})` : '';
    throw new FetchTargetError(`target host did not resolve: ${url.hostname}${hint}`);
  }
  const refused = addresses.filter((address) => !isAdmitted(address, url, reach));
  if (refused.length > 0) {
    const named = refused.slice(0, 3).join(', ') + (refused.length > 3 ? ', ...' : '');
    throw new FetchTargetError(`target resolves to non-public address(es): ${named}`);
  }
  return addresses;
}

const isSet = (option: PerUrl | undefined, url: URL) => (typeof option === 'function' ? option(url) : option === true);

/**
 * Many company networks know the names of the internet at their proxy alone. Where that leads is not checked, so the user
 * must have said that it may, or the place must be one that may lie anywhere.
 */
const mayFindNames = ({ resolvesNames }: ProxyRoute, url: URL, reach: NetworkReach): boolean =>
  resolvesNames === true || (isSet(reach.allowPrivateNetworks, url) && isSet(reach.allowLoopback, url));

function isAdmitted(address: string, url: URL, reach: NetworkReach): boolean {
  const says = (option: PerUrl | undefined) => isSet(option, url);
  // There is no default case, so a new address class shows up as a type error instead of being
  // silently admitted or refused.
  switch (addressClass(address)) {
    case 'public':
      return true;
    case 'internal':
      return says(isCarrierGradeNat(address) ? reach.allowCarrierGradeNat : reach.allowPrivateNetworks);
    case 'this-computer':
      return says(reach.allowLoopback);
    case 'metadata':
    case 'unroutable':
      return false;
  }
}

export interface AddressRefusal extends Error {
  fatal: boolean;
  /** The higher, the worse. */
  rank: number;
}

/**
 * In `connectable` mode plain refusals are dropped as long as one address is admitted, but a fatal
 * one throws regardless. In `every` mode any refusal throws. The result has no duplicates, keeps
 * the order of the input and is never empty.
 */
export function selectConnectableAddresses(
  addresses: readonly string[],
  url: URL,
  policy: (address: string, url: URL) => 'allow' | AddressRefusal,
  mode: 'connectable' | 'every' = 'connectable',
): string[] {
  if (addresses.length === 0) throw new FetchTargetError(`target host did not resolve: ${url.hostname}`);
  const admitted = new Set<string>();
  const refusals: AddressRefusal[] = [];
  for (const address of addresses) {
    const verdict = policy(address, url);
    if (verdict === 'allow') admitted.add(address);
    else refusals.push(verdict);
  }
  // Among equal ranks the earlier refusal wins, so the error follows the order of the addresses.
  const worst = (fatal: boolean) =>
    refusals
      .filter((refusal) => refusal.fatal === fatal)
      .reduce<AddressRefusal | undefined>((most, next) => (most && most.rank >= next.rank ? most : next), undefined);
  const [fatal, plain] = [worst(true), worst(false)];
  if (mode === 'every' && plain) throw plain;
  if (fatal) throw fatal;
  if (admitted.size === 0 && plain) throw plain;
  return [...admitted];
}

/** The time-out and the signal bound each hop until its response arrives; reading the body is the caller's affair. */
export async function fetchWithRedirects(
  text: string,
  init: RequestInit,
  { maxRedirects = 5, timeoutMs = TOOL_TIMEOUT_POLICY.networkFetchDefaultMs, signal }: RedirectLimits,
  hop: (url: string, init: RequestInit) => Promise<Response>,
): Promise<Response> {
  let url = text;
  let request = init;
  // `maxRedirects` counts the redirects followed, not the requests: with 5, up to six requests are
  // sent, and a redirect in the sixth response throws.
  for (let redirects = 0; ; redirects += 1) {
    // `manual` keeps fetch from following a redirect itself, which would bypass the checks in
    // `hop`.
    const response = await boundedHop(timeoutMs, signal, (hopSignal) =>
      hop(url, { ...request, redirect: 'manual', signal: hopSignal }),
    );
    // A 3xx status without a location, such as 304, is an ordinary response and goes to the
    // caller.
    const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null;
    if (location === null) return response;
    await response.body?.cancel().catch(() => undefined); // gives the connection back
    if (redirects >= maxRedirects) throw new FetchTargetError(`too many redirects (>${maxRedirects})`);
    const next = new URL(location, url);
    request = redirectedRequest(request, response.status, new URL(url).origin === next.origin);
    url = next.href;
  }
}

async function boundedHop(
  timeoutMs: number,
  signal: AbortSignal | null | undefined,
  run: (signal: AbortSignal) => Promise<Response>,
): Promise<Response> {
  const controller = new AbortController();
  const onAbort = () => controller.abort(signal?.reason);
  // A signal that is already aborted fires no further event, so its state has to be checked by
  // hand.
  if (signal?.aborted) onAbort();
  signal?.addEventListener('abort', onAbort);
  const timer = setTimeout(
    () => controller.abort(new DOMException('The request timed out.', 'TimeoutError')),
    timeoutMs,
  );
  try {
    return await run(controller.signal);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  }
}

/**
 * A list of what may pass, not of what is secret: `authorization`, `cookie` and any header unknown
 * here are dropped. The names are in lower case because `Headers` reports them so.
 */
const HEADERS_FOR_STRANGERS = new Set(['accept', 'content-type', 'user-agent']);

/** As browsers do it: what was sent in confidence to one origin does not travel on to another. */
function redirectedRequest(init: RequestInit, status: number, sameOrigin: boolean): RequestInit {
  const method = (init.method ?? 'GET').toUpperCase();
  // A POST answered with 302 becomes a GET, but a PUT stays a PUT with its body. 303 turns
  // everything except HEAD into a GET, while 307 and 308 change nothing.
  const becomesGet = status === 303 ? method !== 'HEAD' : (status === 301 || status === 302) && method === 'POST';
  const headers = new Headers(init.headers);
  if (becomesGet) headers.delete('content-type');
  if (!sameOrigin) {
    // The names are copied first, since deleting while iterating over the live headers could skip
    // some.
    for (const name of [...headers.keys()]) if (!HEADERS_FOR_STRANGERS.has(name)) headers.delete(name);
  }
  if (!becomesGet) return { ...init, headers };
  // The body has to go, as fetch rejects a GET that has one.
  const { body: _body, ...rest } = init;
  return { ...rest, method: 'GET', headers };
}

export async function safeFetch(text: string, options: SafeFetchOptions): Promise<Response> {
  const {
    fetchImpl,
    authorizeTarget,
    resolveHost,
    allowPrivateNetworks,
    allowLoopback,
    allowCarrierGradeNat,
    maxRedirects,
    timeoutMs,
    signal,
    ...init
  } = options;
  const reach = { allowPrivateNetworks, allowLoopback, allowCarrierGradeNat, resolveHost };
  return fetchWithRedirects(text, init, { maxRedirects, timeoutMs, signal }, async (hopUrl, hopInit) => {
    const url = validateFetchUrl(hopUrl);
    await authorizeTarget?.(url);
    // A fetch of the caller's own receives only the URL, so the addresses are checked but not
    // handed on. No proxy is looked up for it either, and an unresolved name therefore throws.
    if (fetchImpl && fetchImpl !== globalThis.fetch) {
      await admittedAddresses(url, reach);
      return fetchImpl(url.href, hopInit);
    }
    // Looked up for each hop, since a redirect may lead to a host with another route. It must come
    // before the address check, which tolerates an unresolved name only for a suitable proxy.
    const proxy = await proxyRouteTo(url);
    const addresses = await admittedAddresses(url, reach, proxy);
    // A proxy looks the name up itself, and an address leaves nothing to look up.
    if (proxy || isIP(withoutBrackets(url.hostname))) return globalThis.fetch(url.href, hopInit);
    // Loaded only when a name is connected to directly; the other ways do without undici's agents.
    const { fetchFromAddresses } = await import('./pinned-fetch.ts');
    return fetchFromAddresses(url, addresses, hopInit);
  });
}

export const ensurePublicUrl = assertPublicDestination;
export const fetchPublicHttpResponse = safeFetch;
