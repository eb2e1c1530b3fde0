import { isIPv6 } from 'node:net';

/** One text for all spellings of a host. Nothing for what is none. */
export function canonicalHost(host: unknown): string | undefined {
  if (typeof host !== 'string' || host === '') return undefined;
  const name = host.replace(/^\[(.*)\]$/, '$1').replace(/\.$/, '');
  if (!isIPv6(name) && /[\s/\\?#@:[\]%]/.test(name)) return undefined;
  const url = URL.parse(`http://${isIPv6(name) ? `[${name}]` : name}/`);
  return url?.hostname.replace(/^\[(.*)\]$/, '$1') || undefined;
}
