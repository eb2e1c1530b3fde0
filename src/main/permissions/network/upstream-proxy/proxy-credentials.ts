import { UPSTREAM_PROXY_CREDENTIALS_SECRET } from '../../../../shared/settings/upstream-proxy.ts';
import type { SettingsService } from '../../../settings/settings-service.ts';
import type { ProxyCredentials } from './proxy-url.ts';
import type { UpstreamProxyDeps } from './upstream-routes.ts';

export interface StoredProxyCredentials extends ProxyCredentials {
  /** Of the proxy that they belong to. */
  readonly origin: string;
}

export function parseStoredProxyCredentials(secret: string | null | undefined): StoredProxyCredentials | undefined {
  if (!secret) return undefined;
  try {
    const { username, password, origin } = JSON.parse(secret) as Record<string, unknown>;
    if (typeof username !== 'string' || typeof password !== 'string') return undefined;
    return typeof origin === 'string' && origin !== '' ? { username, password, origin } : undefined;
  } catch {
    return undefined;
  }
}

export const upstreamProxyDeps = (
  settingsService: Pick<SettingsService, 'get' | 'getSecret'>,
  resolveProxy?: UpstreamProxyDeps['resolveProxy'],
  onSkipped?: UpstreamProxyDeps['onSkipped'],
): UpstreamProxyDeps => ({
  settings: () => settingsService.get('upstreamProxy'),
  manualCredentials: async () =>
    parseStoredProxyCredentials(await settingsService.getSecret(UPSTREAM_PROXY_CREDENTIALS_SECRET)),
  env: () => process.env,
  ...(resolveProxy && { resolveProxy }),
  ...(onSkipped && { onSkipped }),
});
