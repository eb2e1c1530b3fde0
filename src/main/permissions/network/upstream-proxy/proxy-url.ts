import { isPort } from '../../rules/host-pattern.ts';
import { canonicalHost } from '../../rules/canonical-host.ts';

export interface ProxyCredentials {
  readonly username: string;
  readonly password: string;
}

export interface ProxyAddress {
  readonly scheme: 'http' | 'https';
  readonly host: string;
  readonly port: number;
}

export type ParsedProxyUrl =
  | (ProxyAddress & { readonly ok: true; readonly auth?: ProxyCredentials })
  | { readonly ok: false; readonly reason: 'malformed' | 'socks' | 'unsupported-scheme' };

// As command line programs read the same variables: a plain proxy without a port is not on port 80.
const DEFAULT_PORT = { http: 1080, https: 443 } as const;

export function parseProxyUrl(text: string): ParsedProxyUrl {
  const malformed = { ok: false, reason: 'malformed' } as const;
  const trimmed = text.trim();
  const [prefix = '', written] = /^([a-z][a-z\d+.-]*):\/\//i.exec(trimmed) ?? [];
  const scheme = written?.toLowerCase() ?? 'http';
  if (scheme.startsWith('socks')) return { ok: false, reason: 'socks' };
  if (scheme !== 'http' && scheme !== 'https') return { ok: false, reason: 'unsupported-scheme' };
  const rest = trimmed.slice(prefix.length);
  const url = URL.parse(`${scheme}://${rest}`);
  const host = url && canonicalHost(url.hostname);
  if (!host || url.pathname !== '/' || url.search || url.hash) return malformed;
  const port = portOf(rest) ?? DEFAULT_PORT[scheme];
  if (!isPort(port)) return malformed;
  const address = { ok: true, scheme, host, port } as const;
  if (!url.username && !url.password) return address;
  try {
    const [username, password] = [url.username, url.password].map(decodeURIComponent) as [string, string];
    return { ...address, auth: { username, password } };
  } catch {
    return malformed;
  }
}

/** From the text itself: a parsed address no longer tells the usual port of its scheme from none. */
function portOf(rest: string): number | undefined {
  const authority = rest.split(/[/?#\\]/, 1)[0]!;
  const place = authority.slice(authority.lastIndexOf('@') + 1);
  const [, port] = /^(?:\[[^\]]*\]|[^:]*)(?::(.*))?$/.exec(place) ?? [undefined, ''];
  if (port === undefined) return undefined;
  return /^\d+$/.test(port) ? Number(port) : Number.NaN;
}

export const endpointOf = (host: string, port: number): string => `${host.includes(':') ? `[${host}]` : host}:${port}`;

export const proxyOrigin = ({ scheme, host, port }: ProxyAddress): string => `${scheme}://${endpointOf(host, port)}`;

export const basicAuthorization = ({ username, password }: ProxyCredentials): string =>
  `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
