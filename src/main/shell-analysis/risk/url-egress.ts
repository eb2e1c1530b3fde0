// An address alone can carry data out: a password in front of the host, a token in the query, a file in a long path.
import { isIP } from 'node:net';
import { scrubSecretsForLLM } from '../../../shared/dlp/model-bound-secrets.ts';
import { addressClass } from '../../permissions/network/addresses.ts';

export type UrlEgressSignal = 'url-userinfo' | 'credential-in-url' | 'oversized-url-tail' | 'high-entropy-blob';

export type UrlEgressVerdict =
  | { outcome: 'not-public' | 'public-raw-ip' | 'public-benign' }
  | { outcome: 'screened'; signal: UrlEgressSignal };

const NETWORK_SCHEMES = new Set(['http:', 'https:', 'ws:', 'wss:', 'ftp:']);
const LOCAL_NAMES = new Set(['localhost', 'localhost.localdomain', 'ip6-localhost', 'ip6-loopback']);
const MAX_TAIL = 2_048;

const isLocalName = (host: string) => LOCAL_NAMES.has(host) || /\.(?:localhost|local|internal|home\.arpa)$/.test(host);

/** Bits that each character carries. Words stay below 4, encoded data comes close to what its alphabet can hold. */
function entropy(text: string): number {
  const counts = new Map<string, number>();
  for (const character of text) counts.set(character, (counts.get(character) ?? 0) + 1);
  let bits = 0;
  for (const count of counts.values()) bits -= (count / text.length) * Math.log2(count / text.length);
  return bits;
}

const isMixed = (text: string) => /\d/.test(text) && /[a-z]/i.test(text);

/** Identifiers and checksums of up to 64 digits are everywhere; a blob is longer, or uses a larger alphabet. */
function isBlob(text: string): boolean {
  if (text.length < 40 || !isMixed(text)) return false;
  const isBase64 = /[a-z]/.test(text) && /[A-Z]/.test(text) && entropy(text) >= 4.3;
  return isBase64 || (text.length > 64 && entropy(text) >= 3.6);
}

/** Names of hosts know no capital letters and are asked of servers of whoever owns the domain. */
const isBlobLabel = (label: string) => label.length >= 32 && isMixed(label) && entropy(label) >= 3.3;

export function screenUrlEgress(input: {
  readonly url: string;
  readonly allowPrivateNetwork?: boolean;
}): UrlEgressVerdict {
  const url = input.allowPrivateNetwork === true ? null : URL.parse(input.url);
  if (!url || !NETWORK_SCHEMES.has(url.protocol)) return { outcome: 'not-public' };
  const host = url.hostname.replace(/^\[(.*)\]$/, '$1').replace(/\.$/, '');
  const isAddress = isIP(host) !== 0;
  if (!host || isLocalName(host) || (isAddress && addressClass(host) !== 'public')) return { outcome: 'not-public' };

  const screened = (signal: UrlEgressSignal) => ({ outcome: 'screened', signal }) as const;
  if (url.username || url.password) return screened('url-userinfo');
  const tail = url.pathname + url.search + url.hash;
  if (scrubSecretsForLLM(tail) !== tail) return screened('credential-in-url');
  if (tail.length > MAX_TAIL) return screened('oversized-url-tail');
  const pieces = tail.split(/[/?&=#.;,:]|%2f/i);
  if (pieces.some(isBlob) || host.split('.').some(isBlobLabel)) return screened('high-entropy-blob');
  return { outcome: isAddress ? 'public-raw-ip' : 'public-benign' };
}
