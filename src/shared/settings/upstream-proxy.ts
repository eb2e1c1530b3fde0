import { isFlag, keepValid, oneOf, textUpTo } from './keep-valid.ts';

export const UPSTREAM_PROXY_MODES = ['off', 'system', 'manual'] as const;
export type UpstreamProxyMode = (typeof UPSTREAM_PROXY_MODES)[number];

/** The secret that holds the sign-in of a manual proxy; the settings file never does. */
export const UPSTREAM_PROXY_CREDENTIALS_SECRET = 'upstreamProxy.manualCredentials';

export interface UpstreamProxySettings {
  mode: UpstreamProxyMode;
  manualUrl: string;
  /** Rules separated by commas. */
  bypass: string;
  resolvesNames: boolean;
}

export const DEFAULT_UPSTREAM_PROXY_SETTINGS: Readonly<UpstreamProxySettings> = Object.freeze({
  mode: 'system',
  manualUrl: '',
  bypass: '',
  resolvesNames: false,
});

export function normalizeUpstreamProxy(stored: unknown): UpstreamProxySettings {
  const proxy = keepValid<UpstreamProxySettings>(DEFAULT_UPSTREAM_PROXY_SETTINGS, stored, {
    mode: oneOf(UPSTREAM_PROXY_MODES),
    manualUrl: textUpTo(2048),
    bypass: textUpTo(8192),
    resolvesNames: isFlag,
  });
  return { ...proxy, manualUrl: withoutUserInformation(proxy.manualUrl.trim()) };
}

// A password may itself hold "@", "/", "?" or "#", so the cut is at the last "@" of all. What is left must be an address:
// anything else could be the rest of a password.
function withoutUserInformation(address: string): string {
  if (!address.includes('@')) return address;
  const scheme = /^[a-z][a-z0-9+.-]*:\/\//i.exec(address)?.[0] ?? '';
  const rest = address.slice(address.lastIndexOf('@') + 1);
  const url = URL.parse((scheme || 'http://') + rest);
  return url?.hostname && !url.username && !url.password ? scheme + rest : '';
}
