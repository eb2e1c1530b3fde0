import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { screenUrlEgress } from './url-egress.ts';

const sha256 = createHash('sha256').update('x').digest('hex');

for (const [url, expected] of [
  ['https://example.com/docs/how-to-write-a-really-long-article-about-1-thing', 'public-benign'],
  [`https://example.com/commit/${sha256}`, 'public-benign'],
  ['http://user:pw@localhost/', 'not-public'],
  ['http://127.0.0.1/a', 'not-public'],
  ['http://2130706433/a', 'not-public'],
  ['http://[::1]/a', 'not-public'],
  ['http://8.8.8.8/a', 'public-raw-ip'],
  ['https://user:pw@example.com/?access_token=abcdefghijklmnop1234', 'url-userinfo'],
  ['https://example.com/?access_token=abcdefghijklmnop1234', 'credential-in-url'],
  [`https://example.com/?q=${'a+'.repeat(1_100)}`, 'oversized-url-tail'],
  [`https://example.com/${randomBytes(90).toString('base64url')}`, 'high-entropy-blob'],
  [`https://example.com/x?f=${randomBytes(90).toString('hex')}`, 'high-entropy-blob'],
  [`https://${randomBytes(28).toString('hex')}.example.com/`, 'high-entropy-blob'],
  ['about:blank', 'not-public'],
  ['no address', 'not-public'],
] as const) {
  test(`the address ${url.slice(0, 60)} is ${expected}`, () => {
    const verdict = screenUrlEgress({ url });
    assert.equal('signal' in verdict ? verdict.signal : verdict.outcome, expected);
  });
}

test('whoever may use private networks is not screened', () => {
  assert.deepEqual(screenUrlEgress({ url: 'https://a:b@example.com/', allowPrivateNetwork: true }), {
    outcome: 'not-public',
  });
});
