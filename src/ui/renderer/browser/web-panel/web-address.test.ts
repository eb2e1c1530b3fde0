/*
 * Runs `webAddressOf` over a table of typed texts, one test for each, from plain host names to
 * texts that must not open at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { webAddressOf } from './web-address.ts';

// Expected addresses are in the normal form of the URL parser: lower case, a slash for the empty
// path, punycode for other scripts, and no default port, so '[::1]:80' loses its 80.
for (const [typed, address] of [
  [' Example.com ', 'https://example.com/'],
  ['http://example.com/a?b#c', 'http://example.com/a?b#c'],
  ['example.com:8443/a', 'https://example.com:8443/a'],
  ['localhost:3000', 'http://localhost:3000/'],
  ['app.localhost', 'http://app.localhost/'],
  ['192.168.0.1/setup', 'http://192.168.0.1/setup'],
  ['[::1]:80', 'http://[::1]/'],
  ['한국.kr', 'https://xn--3e0b707e.kr/'],
  ['', undefined],
  ['weather', undefined],
  ['weather in Seoul.', undefined],
  ['javascript:alert(1)', undefined],
  ['file:///etc/passwd', undefined],
  ['about:blank', undefined],
  ['me:secret@example.com', undefined],
  ['someone@example.com', undefined],
] as const) {
  test(`${JSON.stringify(typed)} is ${address ?? 'no address'}`, () => assert.equal(webAddressOf(typed), address));
}
