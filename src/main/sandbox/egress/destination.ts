/*
 * Converts between the text `host:port` and a destination with a canonical host.
 */
import { isPort } from '../../permissions/rules/host-pattern.ts';
import { canonicalHost } from '../../permissions/rules/canonical-host.ts';

export interface Destination {
  readonly host: string;
  readonly port: number;
}

/** "host:port", as a tunnel is asked for. */
export function parseAuthority(text: string): Destination | undefined {
  // Splitting at the last colon leaves the colons of an IPv6 host alone.
  const at = text.lastIndexOf(':');
  const port = /^\d{1,5}$/.test(text.slice(at + 1)) ? Number(text.slice(at + 1)) : 0;
  const host = at > 0 ? canonicalHost(text.slice(0, at)) : undefined;
  return host !== undefined && isPort(port) ? { host, port } : undefined;
}

/**
 * An IPv6 host gets brackets, so `::1` and 443 become `[::1]:443`.
 */
export const authorityOf = ({ host, port }: Destination): string =>
  `${host.includes(':') ? `[${host}]` : host}:${port}`;
