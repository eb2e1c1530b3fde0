/*
 * Turns a destination into an ordered list of ways to reach it, by the mode in the settings:
 * straight there, through the manual proxy, or by the environment variables and, failing those,
 * the system. upstreamRoutesFor checks the destination and hands it to one function per source,
 * each of which ends in answer or refusal, so that a result without routes carries a reason.
 * describeUpstreamProxy takes the same path but shows only the views, which leave out passwords.
 * Nothing is kept between calls: settings, environment and stored credentials are read anew
 * through the deps.
 */
import type { UpstreamProxyDiagnostic, UpstreamProxyRoute } from '../../../../contract/types/permissions.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import type { UpstreamProxySettings } from '../../../../shared/settings/upstream-proxy.ts';
import { createLogger } from '../../../logging/logger.ts';
import { isPort } from '../../rules/host-pattern.ts';
import { canonicalHost } from '../../rules/canonical-host.ts';
import { addressClass } from '../addresses.ts';
import { bypassesProxy } from './bypass.ts';
import { parsePacAnswer } from './pac-answer.ts';
import type { StoredProxyCredentials } from './proxy-credentials.ts';
import { endpointOf, parseProxyUrl, type ProxyAddress, type ProxyCredentials, proxyOrigin } from './proxy-url.ts';

// Which way leads from this network to one place: straight there, or through a proxy of the user's organisation.

const log = createLogger('upstream-proxy');

/**
 * The kind is the scheme of the proxy's own address, not that of the destination, so an https
 * destination can go through a route of kind 'http'.
 */
export interface ProxyRoute {
  readonly kind: 'http' | 'https';
  readonly host: string;
  readonly port: number;
  readonly auth?: ProxyCredentials;
  /** Names are looked up by the proxy alone. */
  readonly resolvesNames?: true;
}

export type UpstreamRoute = { readonly kind: 'direct' } | ProxyRoute;

type UpstreamSource = UpstreamProxyDiagnostic['source'];

export interface UpstreamRoutingAnswer {
  /** To be tried in this order. Without any, `reason` tells why. */
  readonly routes: readonly UpstreamRoute[];
  /**
   * Made from the routes by viewOf, one for one and in the same order.
   */
  readonly views: readonly UpstreamProxyRoute[];
  /**
   * Entries that were passed over, each with its cause in brackets. It can be filled even when
   * there are usable routes.
   */
  readonly skipped: readonly string[];
  readonly source: UpstreamSource;
  /**
   * The name of the variable that decided, not its value.
   */
  readonly envVar?: string;
  readonly reason?: string;
  /** The next question may be answered differently. */
  readonly transient?: true;
}

export interface UpstreamDestination {
  readonly host: string;
  readonly port: number;
  readonly scheme: 'http' | 'https';
}

export interface UpstreamProxyDeps {
  settings: () => UpstreamProxySettings;
  /**
   * Asked for in manual mode alone, and only after the bypass list and the URL have been looked
   * at.
   */
  manualCredentials: () => Promise<StoredProxyCredentials | undefined>;
  env: () => NodeJS.ProcessEnv;
  /** What the system's own configuration says about an address, as an automatic configuration would. */
  resolveProxy?: (url: string) => Promise<unknown>;
  onSkipped?: (entry: { host: string; port: number; source: UpstreamSource; skipped: readonly string[] }) => void;
}

const SOCKS = 'a SOCKS proxy, which the sandbox cannot use as an upstream';
const SKIPPED_BECAUSE = {
  socks: SOCKS,
  malformed: 'not a usable entry',
  unsupported: 'a kind the sandbox cannot use',
} as const;

/** Follows the name of a host that was not found although there is a proxy. */
export const UNKNOWN_HERE =
  'only the proxy may know this name: in Settings, Permissions, it can be given the task to look names up';

const DIRECT: UpstreamRoute = { kind: 'direct' };

export async function upstreamRoutesFor(
  deps: UpstreamProxyDeps,
  destination: UpstreamDestination,
): Promise<UpstreamRoutingAnswer> {
  const { host, port } = destination;
  // A host in another spelling is refused here, not converted, because isLocal compares names as
  // text. The source is then 'off' whatever the mode, since no source was consulted.
  if (canonicalHost(host) !== host || !isPort(port)) {
    return refusal('off', 'the destination is not a canonical host and port');
  }
  const settings = deps.settings();
  switch (settings.mode) {
    case 'off':
      return answer('off', [DIRECT]);
    case 'manual':
      return manualRoutes(deps, settings, host);
    case 'system':
      // Only undefined leads on to the system. A refusal from the environment is an answer too and
      // ends the search.
      return environmentRoutes(deps.env(), settings, destination) ?? systemRoutes(deps, destination);
  }
}

async function manualRoutes(
  deps: UpstreamProxyDeps,
  settings: UpstreamProxySettings,
  host: string,
): Promise<UpstreamRoutingAnswer> {
  // Comes before the URL is parsed, so local and bypassed hosts stay reachable while the proxy URL
  // is unusable.
  if (isLocal(host) || bypassesProxy(settings.bypass, host)) return answer('manual-bypass', [DIRECT]);
  const proxy = parseProxyUrl(settings.manualUrl);
  if (!proxy.ok) {
    const isSocks = proxy.reason === 'socks';
    const why = isSocks
      ? `the upstream proxy in Settings is ${SOCKS}`
      : 'the upstream proxy URL in Settings is not usable';
    // No direct route is offered in its place, so traffic does not slip past a proxy that the user
    // has set.
    return refusal('manual', why);
  }
  const stored = await deps.manualCredentials();
  const isMeant = stored?.origin === proxyOrigin(proxy); // a password goes to the proxy for which it was entered
  // Credentials come from the store alone; unlike in environmentRoutes, any in the URL itself are
  // not used.
  const auth = isMeant ? { username: stored.username, password: stored.password } : undefined;
  return answer('manual', [routeThrough(proxy, auth, settings.resolvesNames)]);
}

function environmentRoutes(
  env: NodeJS.ProcessEnv,
  { resolvesNames }: UpstreamProxySettings,
  { host, scheme }: UpstreamDestination,
): UpstreamRoutingAnswer | undefined {
  // Nothing set for either scheme: the caller goes on to the system.
  if (!environmentProxyConfigured(env)) return undefined;
  const variable = environmentProxyFor(env, scheme);
  // A variable exists, but only for the other scheme. With https_proxy alone, an http destination
  // goes direct and the system is not asked.
  if (!variable) return answer('environment', [DIRECT]);
  const { name: envVar, value } = variable;
  // With || a lower-case variable that is set but empty gives way to the upper-case one; ?? would
  // stop at it.
  if (isLocal(host) || bypassesProxy(env.no_proxy || env.NO_PROXY || '', host)) {
    return { ...answer('environment-bypass', [DIRECT]), envVar };
  }
  const proxy = parseProxyUrl(value);
  if (proxy.ok) return { ...answer('environment', [routeThrough(proxy, proxy.auth, resolvesNames)]), envVar };
  const why = proxy.reason === 'socks' ? SOCKS : 'not a usable proxy URL';
  // Texts name the variable and leave out its value, which may contain a password.
  return { ...refusal('environment', `the proxy in ${envVar} is ${why}`, [`${envVar} (${why})`]), envVar };
}

async function systemRoutes(deps: UpstreamProxyDeps, destination: UpstreamDestination): Promise<UpstreamRoutingAnswer> {
  if (!deps.resolveProxy) return answer('system-unavailable', [DIRECT]);
  let text: unknown;
  try {
    text = await deps.resolveProxy(addressOf(destination));
  } catch (error) {
    log.warn('the proxy configuration of the system could not be read: %s', errorMessageOf(error));
    // A lookup that threw may work next time, so this refusal alone is marked transient.
    return { ...refusal('system', 'the system proxy configuration could not be read'), transient: true };
  }
  const routes: UpstreamRoute[] = [];
  const skipped: string[] = [];
  // The order of the entries is kept, as it is the order of trying. A SOCKS entry followed by a
  // proxy and a direct one gives two routes and one skipped text. Proxies found here carry neither
  // credentials nor resolvesNames.
  for (const entry of parsePacAnswer(typeof text === 'string' ? text : '')) {
    if (entry.kind === 'direct') routes.push(DIRECT);
    else if (entry.kind === 'proxy') routes.push(routeThrough(entry));
    else skipped.push(`${entry.entry} (${SKIPPED_BECAUSE[entry.reason]})`);
  }
  // One usable entry is enough; the skipped ones travel along for information.
  if (routes.length > 0) return answer('system', routes, skipped);
  const why = 'the system proxy settings offer no route the sandbox can use (SOCKS proxies are not supported)';
  return refusal('system', why, skipped);
}

/**
 * A proxy would take such a host for its own machine. Manual and environment routing ask this; the
 * system's answer is taken as it stands.
 */
const isLocal = (host: string): boolean => host === 'localhost' || addressClass(host) === 'this-computer';

/**
 * The conditional spreads leave a key out instead of setting it to undefined or false, so
 * resolvesNames is either true or absent.
 */
const routeThrough = (
  { scheme, host, port }: ProxyAddress,
  auth?: ProxyCredentials,
  resolvesNames = false,
): ProxyRoute => ({ kind: scheme, host, port, ...(auth && { auth }), ...(resolvesNames && { resolvesNames }) });

const answer = (
  source: UpstreamSource,
  routes: readonly UpstreamRoute[],
  skipped: readonly string[] = [],
): UpstreamRoutingAnswer => ({ source, routes, views: routes.map(viewOf), skipped });

const refusal = (source: UpstreamSource, reason: string, skipped?: readonly string[]): UpstreamRoutingAnswer => ({
  ...answer(source, [], skipped),
  reason,
});

/**
 * Credentials shrink to a flag here, which keeps the password out of whatever is shown to people.
 */
const viewOf = (route: UpstreamRoute): UpstreamProxyRoute =>
  route.kind === 'direct'
    ? route
    : { kind: route.kind, endpoint: endpointOf(route.host, route.port), ...(route.auth && { credentials: true }) };

/**
 * Tried from left to right: the scheme's own variable before the general one, and lower case
 * before upper case.
 */
const PROXY_VARIABLES = {
  https: ['https_proxy', 'HTTPS_PROXY', 'all_proxy', 'ALL_PROXY'],
  http: ['http_proxy', 'HTTP_PROXY', 'all_proxy', 'ALL_PROXY'],
} as const;

export function environmentProxyFor(
  env: NodeJS.ProcessEnv,
  scheme: 'http' | 'https',
): { name: string; value: string } | undefined {
  const name = PROXY_VARIABLES[scheme].find((variable) => env[variable]?.trim());
  return name && { name, value: env[name]! };
}

export const environmentProxyConfigured = (env: NodeJS.ProcessEnv): boolean =>
  environmentProxyFor(env, 'https') !== undefined || environmentProxyFor(env, 'http') !== undefined;

const USUAL_PORT = { http: 80, https: 443 } as const;

function addressOf({ scheme, host, port }: UpstreamDestination): string {
  const endpoint = endpointOf(host, port);
  return `${scheme}://${port === USUAL_PORT[scheme] ? endpoint.slice(0, endpoint.lastIndexOf(':')) : endpoint}/`;
}

export function upstreamDestinationOf(url: URL): UpstreamDestination {
  const scheme = url.protocol === 'http:' ? 'http' : 'https';
  // URL keeps an IPv6 hostname in brackets, which the fallback takes off. The result need not be
  // canonical; upstreamRoutesFor tests it again.
  const host = canonicalHost(url.hostname) ?? url.hostname.replace(/^\[(.*)\]$/, '$1');
  return { scheme, host, port: url.port === '' ? USUAL_PORT[scheme] : Number(url.port) };
}

/** The way to one address, for people. */
export async function describeUpstreamProxy(deps: UpstreamProxyDeps, url: string): Promise<UpstreamProxyDiagnostic> {
  // The URL constructor throws on text that is no URL, and the returned promise then rejects.
  const destination = upstreamDestinationOf(new URL(url));
  const { source, envVar, views, skipped, reason } = await upstreamRoutesFor(deps, destination);
  return {
    url: addressOf(destination),
    source,
    ...(envVar !== undefined && { envVar }),
    routes: views,
    skipped,
    ...(reason !== undefined && { refusal: reason }),
  };
}
