import type { UpstreamProxyDiagnostic } from '../../../../contract/types/permissions.ts';
import type { DestinationClass } from '../../../sandbox/egress/egress-proxy.ts';
import { limitConcurrency } from './limit-concurrency.ts';
import {
  describeUpstreamProxy,
  type UpstreamDestination,
  type UpstreamProxyDeps,
  upstreamRoutesFor,
  type UpstreamRoute,
  type UpstreamRoutingAnswer,
} from './upstream-routes.ts';

export interface UpstreamRouterOptions {
  ttlMs?: number;
  maxEntries?: number;
  now?: () => number;
  maxConcurrentResolves?: number;
  maxQueuedResolves?: number;
  /** A configuration script can run for ever. */
  resolveMs?: number;
}

export interface UpstreamProxyRouter {
  (destination: UpstreamDestination): Promise<{ routes: readonly UpstreamRoute[]; reason?: string }>;
  /** It rises with every change of the configuration. */
  generation(): number;
  /** What is known of a place that is reached in this way. */
  decisionClass(found: DestinationClass, way: 'direct' | 'upstream'): DestinationClass;
}

export interface UpstreamProxy {
  readonly router: UpstreamProxyRouter;
  /** To be called after every change of the settings or the password. */
  invalidate(): void;
  describe(url: string): Promise<UpstreamProxyDiagnostic>;
}

const MAX_CHANGES = 8;

export function createUpstreamProxyRouter(deps: UpstreamProxyDeps, options: UpstreamRouterOptions = {}): UpstreamProxy {
  const { ttlMs = 45_000, maxEntries = 512, now = () => performance.now(), resolveMs = 10_000 } = options;
  const { maxConcurrentResolves = 4, maxQueuedResolves = 256 } = options;
  const resolveProxy =
    deps.resolveProxy &&
    limitConcurrency(endingWithin(resolveMs, deps.resolveProxy), maxConcurrentResolves, maxQueuedResolves);
  const limited = { ...deps, ...(resolveProxy && { resolveProxy }) };
  const known = new Map<string, { at: number; answer: Promise<UpstreamRoutingAnswer> }>();
  let generation = 0;

  function lookUp(destination: UpstreamDestination): Promise<UpstreamRoutingAnswer> {
    const { scheme, host, port } = destination;
    const key = [scheme, host, port].join('\n');
    const earlier = known.get(key);
    if (earlier && now() - earlier.at < ttlMs) return earlier.answer;
    const startedIn = generation;
    const entry = { at: now(), answer: upstreamRoutesFor(limited, destination) };
    known.delete(key);
    known.set(key, entry); // the oldest one is first
    if (known.size > maxEntries) known.delete(known.keys().next().value!);
    const forget = () => {
      if (known.get(key) === entry) known.delete(key);
    };
    entry.answer.then(({ skipped, source, transient }) => {
      if (generation !== startedIn || transient) forget();
      if (generation === startedIn && skipped.length > 0) deps.onSkipped?.({ host, port, source, skipped });
    }, forget);
    return entry.answer;
  }

  async function route(destination: UpstreamDestination) {
    for (let changes = 0; changes < MAX_CHANGES; changes += 1) {
      const startedIn = generation;
      const { routes, reason } = await lookUp(destination);
      if (generation === startedIn) return { routes, ...(reason !== undefined && { reason }) };
    }
    return { routes: [], reason: 'the upstream proxy configuration changed too often' };
  }

  return {
    router: Object.assign(route, {
      generation: () => generation,
      decisionClass: (found: DestinationClass, way: 'direct' | 'upstream') =>
        way === 'upstream' && (found === 'public' || found === 'unresolved') ? 'unverified' : found,
    }),
    invalidate() {
      generation += 1;
      known.clear();
    },
    describe: (url) => describeUpstreamProxy(limited, url),
  };
}

const endingWithin =
  <Value>(limitMs: number, resolve: (url: string) => Promise<Value>) =>
  async (url: string): Promise<Value> => {
    const late = Promise.withResolvers<never>();
    const timer = setTimeout(() => late.reject(new Error('the system did not answer in time')), limitMs);
    try {
      return await Promise.race([resolve(url), late.promise]);
    } finally {
      clearTimeout(timer);
    }
  };
