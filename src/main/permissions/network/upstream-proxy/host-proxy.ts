import { normalizeUpstreamProxy } from '../../../../shared/settings/upstream-proxy.ts';
import { readEarlySettings } from '../../../desktop-boot/early-settings.ts';
import { createLogger } from '../../../logging/logger.ts';
import type { SettingsService } from '../../../settings/settings-service.ts';
import { proxyArguments } from './browser-arguments.ts';
import { type ProxyCredentials, proxyOrigin } from './proxy-url.ts';
import { upstreamProxyDeps } from './proxy-credentials.ts';
import { createUpstreamProxyRouter, type UpstreamProxy } from './upstream-router.ts';
import {
  environmentProxyConfigured,
  type ProxyRoute,
  type UpstreamProxyDeps,
  upstreamDestinationOf,
} from './upstream-routes.ts';

// The one router of this host. Everything that goes out asks it: requests of our own, the sandbox's proxy, the settings.

const log = createLogger('upstream-proxy');

let current: UpstreamProxy | undefined;

/** The first requests are made before there is a settings service, and have no password yet. */
const early: UpstreamProxyDeps = {
  settings: () => normalizeUpstreamProxy(readEarlySettings().upstreamProxy),
  manualCredentials: async () => undefined,
  env: () => process.env,
};

/** Answered before there is a settings service. */
export function mayUseProxy(): boolean {
  const { mode } = early.settings();
  return mode === 'manual' || (mode === 'system' && environmentProxyConfigured(process.env));
}

export const upstreamProxy = (): UpstreamProxy => (current ??= createUpstreamProxyRouter(early));

/** Answers how to stop. */
export function followProxySettings(
  settingsService: Pick<SettingsService, 'get' | 'getSecret' | 'onChanged'>,
): () => void {
  const deps = upstreamProxyDeps(settingsService, undefined, ({ source, skipped }) =>
    log.warn('the %s proxy configuration holds what cannot be used: %s', source, skipped.join(', ')),
  );
  const own = (current = createUpstreamProxyRouter(deps));
  const stop = settingsService.onChanged('upstreamProxy', () => own.invalidate());
  return () => {
    stop();
    if (current === own) current = undefined;
  };
}

/** Nothing when the way is direct. */
export async function proxyRouteTo(url: URL): Promise<ProxyRoute | undefined> {
  const { routes, reason } = await upstreamProxy().router(upstreamDestinationOf(url));
  const [route] = routes;
  if (!route) throw new Error(`${url.host} cannot be reached: ${reason}`);
  return route.kind === 'direct' ? undefined : route;
}

/** What the browser beside the chat answers a proxy that asks who it is: only one that it was sent to by us. */
export async function proxyCredentials(origin: string, url: string): Promise<ProxyCredentials | undefined> {
  const route = await proxyRouteTo(new URL(url));
  const isMeant = route && URL.parse(origin)?.origin === new URL(proxyOrigin({ ...route, scheme: route.kind })).origin;
  return isMeant ? route.auth : undefined;
}

/** The browser takes its proxy when it starts. What the system itself is configured to, it finds alone. */
export const browserProxyArguments = (environment: NodeJS.ProcessEnv): string[] =>
  proxyArguments(early.settings(), environment);
