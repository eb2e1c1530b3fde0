import { isIPv6 } from 'node:net';

export interface Destination {
  readonly host: string;
  readonly port: number;
}

/** One spelling for each host: lower case, addresses as numbers, without brackets. Nothing for what is none. */
export function canonicalHost(text: string): string | undefined {
  const name = text.replace(/^\[(.*)\]$/, '$1').replace(/\.$/, '');
  if (name === '' || (!isIPv6(name) && /[\s/\\?#@:[\]%]/.test(name))) return undefined;
  const url = URL.parse(`http://${isIPv6(name) ? `[${name}]` : name}/`);
  return url?.hostname.replace(/^\[(.*)\]$/, '$1') || undefined;
}

/** "host:port", as a tunnel is asked for. */
export function parseAuthority(text: string): Destination | undefined {
  const at = text.lastIndexOf(':');
  const port = /^\d{1,5}$/.test(text.slice(at + 1)) ? Number(text.slice(at + 1)) : 0;
  const host = at > 0 ? canonicalHost(text.slice(0, at)) : undefined;
  return host !== undefined && isPort(port) ? { host, port } : undefined;
}

export const isPort = (port: number): boolean => Number.isInteger(port) && port >= 1 && port <= 65_535;

export const authorityOf = ({ host, port }: Destination): string =>
  `${host.includes(':') ? `[${host}]` : host}:${port}`;
