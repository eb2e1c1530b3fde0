/*
 * Checks that web addresses come back normalised, with lower-case host and closing slash, and that
 * each kind of refusal carries its own error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateExternalUrl } from './external-url.ts';

// A password without a user name is enough to be refused, as the last row shows.
for (const [value, result] of [
  ['HTTPS://Example.com', { ok: true, url: 'https://example.com/' }],
  ['', { ok: false, error: 'invalid-url' }],
  [{}, { ok: false, error: 'invalid-url' }],
  ['/relative', { ok: false, error: 'malformed-url' }],
  ['file:///etc/passwd', { ok: false, error: 'disallowed-protocol', protocol: 'file:' }],
  ['https://me@example.com', { ok: false, error: 'embedded-credentials' }],
  ['https://:secret@example.com', { ok: false, error: 'embedded-credentials' }],
] as const) {
  test(`external address ${JSON.stringify(value)}`, () => assert.deepEqual(validateExternalUrl(value), result));
}
