/*
 * Builds the fetch functions through which model providers are called and decides for each call
 * whether it may go out. buildProviderFetch picks the address and how far into private networks it
 * may reach, then hands over to guardedFetch; where no address is known, vendorFetch applies its
 * simpler rule. A guarded call passes the origin check, one name lookup and the check for keys in
 * the clear, in this order, before fetchPublicHttpResponse gets it.
 */
import type { ProviderPresetAddress } from '../../shared/models/provider-preset.ts';
import {
  isOpenAICompatiblePresetVendor,
  isSelfHostedTrustedNetworkVendor,
  type LLMVendor,
} from '../../shared/models/vendors.ts';
import { VENDOR_PRESETS } from '../../shared/models/vendor-presets.ts';
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import { addressClass, isCarrierGradeNat } from '../permissions/network/addresses.ts';
import {
  type FetchFunction,
  FetchTargetError,
  fetchPublicHttpResponse,
  type HostResolver,
  type NetworkReach,
  resolveWithSystem,
} from '../permissions/network/safe-fetch.ts';

// The one way in which a model call leaves the host. A key belongs to one endpoint: it goes to that origin only, never
// along with a redirect, and never in the clear to another machine, except inside the user's own network to a server
// that people run themselves.
export interface FetchGuard {
  origin: string;
  allowInsecureCredentialedHttp: boolean;
}

export interface GuardedFetchOptions extends NetworkReach {
  resolveHost?: HostResolver;
}

/**
 * Keyed by the function itself, so whoever holds a fetch can ask for its rules, and an entry does
 * not keep its function alive. A function from vendorFetch is not recorded and yields undefined.
 */
const guards = new WeakMap<FetchFunction, FetchGuard>();
export const fetchGuardOf = (fetch: FetchFunction): FetchGuard | undefined => guards.get(fetch);

const CREDENTIAL_HEADERS = ['authorization', 'x-api-key', 'api-key', 'x-goog-api-key'];

/**
 * A missing or unusable baseUrl raises no error at this point; the returned function then rejects
 * each call.
 */
export function guardedFetch(
  baseUrl: string | undefined,
  network: GuardedFetchOptions = {},
  allowInsecureCredentialedHttp = false,
  fetchImpl?: FetchFunction,
): FetchFunction {
  const origin = originOf(baseUrl);
  const guarded: FetchFunction = async (input, init) => {
    const request = input instanceof Request ? input : undefined;
    const url = URL.parse(addressOf(input));
    // An address that cannot be parsed has no origin either, so without the first test undefined
    // would match undefined. An origin covers scheme, host and port, which makes the same host on
    // port 8443 a different one.
    if (!origin || url?.origin !== origin) {
      throw new Error('Configured model provider requests must target the configured origin.');
    }
    // As with fetch itself, headers in init replace those of the request and are not merged with
    // them.
    const headers = new Headers(init?.headers ?? request?.headers);
    const resolveHost = network.resolveHost ?? resolveWithSystem;
    const addresses = await resolveHost(url.hostname);
    if (url.protocol === 'http:' && carriesKey(headers)) {
      // A proxy could still find it, anywhere.
      if (addresses.length === 0) throw new FetchTargetError(`target host did not resolve: ${url.hostname}`);
      // With the permission a key may go over http to an internal address, but still not to a
      // public one. An address of this computer is in neither list and passes this check.
      const readable = allowInsecureCredentialedHttp ? ['public'] : ['public', 'internal'];
      // One such address among several is enough to refuse, because the connection might use it.
      if (addresses.some((address) => readable.includes(addressClass(address)))) {
        throw new Error('Credentialed model provider endpoints must use https.');
      }
    }
    // A body taken from a Request is a stream, and fetch in Node accepts a stream only with duplex
    // set to half.
    return fetchPublicHttpResponse(url.href, {
      method: init?.method ?? request?.method,
      headers,
      body: init?.body ?? request?.body,
      signal: init?.signal ?? request?.signal,
      ...(request?.body && { duplex: 'half' }),
      ...network,
      // Must stand after the spread to replace network.resolveHost. The request then works with
      // the addresses that were just judged, while a second lookup could return others.
      resolveHost: async () => addresses,
      fetchImpl,
      maxRedirects: 0,
      timeoutMs: TOOL_TIMEOUT_POLICY.modelStreamIdleCeilingMs,
    });
  };
  if (origin) guards.set(guarded, { origin, allowInsecureCredentialedHttp });
  return guarded;
}

function addressOf(input: string | URL | Request): string {
  if (typeof input === 'string') return input;
  return input instanceof URL ? input.href : input.url;
}

/**
 * Anything but an http or https address yields undefined, which guardedFetch turns into a refusal.
 */
function originOf(baseUrl: string | undefined): string | undefined {
  const url = baseUrl ? URL.parse(baseUrl.trim()) : null;
  return url && ['http:', 'https:'].includes(url.protocol) ? url.origin : undefined;
}

/**
 * The bare word Bearer is what remains of a header whose key is missing, so it does not count as a
 * key.
 */
const carriesKey = (headers: Headers) =>
  CREDENTIAL_HEADERS.some((name) => !['', 'Bearer'].includes(headers.get(name)?.trim() ?? ''));

const isLoopbackHost = (host: string) => host === 'localhost' || addressClass(host) === 'this-computer';

export interface ProviderFetchRoute {
  vendor: LLMVendor;
  baseUrl?: string;
  providerMetadata?: ProviderPresetAddress;
  llmFetch?: FetchFunction;
  networkFetch?: FetchFunction;
}

export function buildProviderFetch(route: ProviderFetchRoute): FetchFunction {
  const { vendor, providerMetadata, llmFetch, networkFetch } = route;
  const fetchImpl = llmFetch ?? networkFetch;
  const preset = isOpenAICompatiblePresetVendor(vendor) ? VENDOR_PRESETS[vendor].baseUrl : undefined;
  // The address of a package wins over a typed one, and a typed one over the preset. A blank typed
  // address falls through to the preset.
  const baseUrl = providerMetadata?.baseUrl ?? (route.baseUrl?.trim() || preset);
  if (!baseUrl) return vendorFetch(fetchImpl);

  // An address that the user typed is the user's word. One from a package is not, except for what it names openly.
  const reach = providerMetadata ? reachNamedIn(baseUrl) : { private: true, loopback: true };
  const network = {
    allowPrivateNetworks: reach.private,
    allowCarrierGradeNat: reach.private,
    allowLoopback: reach.loopback,
  };
  // An address from a package does not get this permission, even for a vendor that would have it
  // with a typed one.
  const trustsNetwork = !providerMetadata && isSelfHostedTrustedNetworkVendor(vendor);
  return guardedFetch(baseUrl, network, trustsNetwork, fetchImpl);
}

function reachNamedIn(baseUrl: string): { private: boolean; loopback: boolean } {
  const host = URL.parse(baseUrl)?.hostname ?? '';
  return {
    private: addressClass(host) === 'internal' || isCarrierGradeNat(host),
    loopback: isLoopbackHost(host),
  };
}

/** For the vendors' own endpoints, whose addresses the SDK knows: https alone, and no redirect. */
function vendorFetch(fetchImpl: FetchFunction = globalThis.fetch): FetchFunction {
  return async (input, init) => {
    const url = URL.parse(addressOf(input));
    // An address that cannot be parsed is refused here too, because it has no protocol.
    if (url?.protocol !== 'https:') throw new Error('Credentialed model provider endpoints must use https.');
    // Placed last, so it overrides any redirect mode in init. With it fetch rejects when a
    // redirect arrives.
    return fetchImpl(input, { ...init, redirect: 'error' });
  };
}
