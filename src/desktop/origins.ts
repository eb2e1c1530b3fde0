// The addresses of the application's own pages, and how foreign schemes and names are spelled in the browser.
import { createHash } from 'node:crypto';

/** The host under which the browser fetches our documents from the loopback server, whatever its port. */
export const DOCUMENT_HOST = 'qor.localhost';
/** Names below this one never reach the network: we answer them ourselves. */
export const INTERNAL_HOST = 'qor.internal';
export const SYNC_ORIGIN = `https://sync.${INTERNAL_HOST}`;
export const CONTENT_PATH = '/__qor-content/';
const CARD_HOST = `.mcp-app.${INTERNAL_HOST}`;

/** The origin of every page of ours. It names the installed app, so changing it would lose all that guests have stored. */
export const APP_ORIGIN = `isolated-app://${appId()}`;

function appId(): string {
  const key = createHash('sha256').update('qor windows').digest('hex');
  const digits = BigInt(`0x${key}000002`).toString(32).padStart(56, '0'); // 000002: an id made without a signing key
  return digits.replace(/./g, (digit) => 'abcdefghijklmnopqrstuvwxyz234567'[parseInt(digit, 32)] ?? '');
}

export function isAppPageUrl(url: string): boolean {
  return url === APP_ORIGIN || url.startsWith(`${APP_ORIGIN}/`);
}

/** The application's own documents and answers, at names that a site can also write down. */
export function isOwnAddress(url: string): boolean {
  const host = URL.parse(url)?.hostname ?? '';
  return host === DOCUMENT_HOST || host.endsWith(`.${INTERNAL_HOST}`) || isAppPageUrl(url) || /^qor-/i.test(url);
}

/** The browser knows neither of our own schemes, so their addresses are spelled in ways that it can load. */
export function toBrowserUrl(url: string): string {
  if (url.startsWith('qor-content://')) return `${APP_ORIGIN}${CONTENT_PATH}${url.slice('qor-content://'.length)}`;
  const card = /^qor-mcp-app:\/\/([^/?#]*)(.*)$/s.exec(url);
  if (!card) return url;
  return `https://${toLabels(card[1] ?? '')}${CARD_HOST}${card[2]?.startsWith('/') ? '' : '/'}${card[2]}`;
}

/** Names a guest until its first page loads. */
export const firstGuestAddress = (guest: number): string => `about:blank#qor-guest-${guest}`;
export const isFirstGuestAddress = (url = ''): boolean => url.startsWith('about:blank#qor-guest-');

export function fromBrowserUrl(url: string): string {
  if (isFirstGuestAddress(url)) return 'about:blank';
  if (url.startsWith(`${APP_ORIGIN}${CONTENT_PATH}`))
    return `qor-content://${url.slice(APP_ORIGIN.length + CONTENT_PATH.length)}`;
  const card = /^https:\/\/([a-z0-9.-]+)\.mcp-app\.qor\.internal(\/.*)?$/s.exec(url);
  if (!card) return url;
  return `qor-mcp-app://${fromLabels(card[1] ?? '')}${card[2] ?? '/'}`;
}

// A name between dots has at most 63 characters and begins with no "-": long ones go in pieces, each behind an "x".
const toLabels = (host: string) => (host.match(/.{1,60}/g) ?? ['']).map((piece) => `x${piece}`).join('.');
const fromLabels = (labels: string) => labels.replace(/(^|\.)x/g, '');
