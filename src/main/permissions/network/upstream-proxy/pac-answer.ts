import { isPort } from '../../rules/host-pattern.ts';
import type { ProxyAddress } from './proxy-url.ts';

export type PacEntry =
  | { readonly kind: 'direct' }
  | ({ readonly kind: 'proxy' } & ProxyAddress)
  | { readonly kind: 'skipped'; readonly entry: string; readonly reason: 'malformed' | 'socks' | 'unsupported' };

/** What an automatic proxy configuration says about one address, for example "PROXY a:8080; DIRECT". */
export function parsePacAnswer(answer: string): PacEntry[] {
  const parts = answer
    .split(';')
    .map((part) => part.trim())
    .filter((part) => part !== '');
  return parts.length === 0 ? [{ kind: 'direct' }] : parts.map(parseEntry);
}

function parseEntry(entry: string): PacEntry {
  const skip = (reason: 'malformed' | 'socks' | 'unsupported') => ({ kind: 'skipped', entry, reason }) as const;
  const [word = '', place, ...more] = entry.split(/\s+/);
  const keyword = word.toUpperCase();
  if (keyword === 'DIRECT') return place === undefined ? { kind: 'direct' } : skip('malformed');
  if (/^SOCKS[45]?$/.test(keyword)) return skip('socks');
  if (keyword !== 'PROXY' && keyword !== 'HTTPS') return skip('unsupported');
  const [, bracketed, plain, port] = /^(?:\[([\da-f:.]+)\]|([\w.-]+)):(\d{1,5})$/i.exec(place ?? '') ?? [];
  const host = bracketed ?? plain;
  if (host === undefined || more.length > 0 || !isPort(Number(port))) return skip('malformed');
  return { kind: 'proxy', scheme: keyword === 'HTTPS' ? 'https' : 'http', host, port: Number(port) };
}

const PREFIXES: Readonly<Record<string, string>> = { PROXY: 'http://', HTTPS: 'https://', SOCKS5: 'socks5://' };

export function proxyUrlFromPacEntry(entry: string): string | undefined {
  const [keyword = '', place] = entry.trim().split(/\s+/);
  const prefix = PREFIXES[keyword.toUpperCase()];
  return prefix !== undefined && place ? prefix + place : undefined;
}
