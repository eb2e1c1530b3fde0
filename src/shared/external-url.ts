// Only plain web addresses leave the application: another scheme could start a program, and credentials in an address
// would end up in somebody else's log.
export type ExternalUrlResult =
  | { ok: true; url: string }
  | { ok: false; error: 'invalid-url' | 'malformed-url' | 'embedded-credentials' }
  | { ok: false; error: 'disallowed-protocol'; protocol: string };

export function validateExternalUrl(value: unknown): ExternalUrlResult {
  if (typeof value !== 'string' || value === '') return { ok: false, error: 'invalid-url' };
  const url = URL.parse(value);
  if (!url) return { ok: false, error: 'malformed-url' };
  const { protocol } = url;
  if (protocol !== 'http:' && protocol !== 'https:') return { ok: false, error: 'disallowed-protocol', protocol };
  if (url.username || url.password) return { ok: false, error: 'embedded-credentials' };
  return { ok: true, url: url.href };
}
