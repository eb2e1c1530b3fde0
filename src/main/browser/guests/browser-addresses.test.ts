import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APP_ORIGIN } from '../../../desktop/origins.ts';
import { mayShow } from './browser-addresses.ts';

test('pages lead tabs through the web alone, not into the application or the disk', () => {
  for (const [url, expected] of [
    ['https://a.example/', true],
    ['http://localhost:3000/', true],
    ['https://qor.localhost.a.example/', true],
    ['about:blank', true],
    ['about:blank#qor-guest-1', false],
    ['file:///etc/passwd', false],
    ['chrome://version', false],
    ['https://user:secret@a.example/', false],
    [`${APP_ORIGIN}/index.html`, false],
    ['http://qor.localhost/index.html', false],
    ['HTTP://QOR.LOCALHOST:81/', false],
    ['https://sync.qor.internal/x', false],
    ['https://xcard.mcp-app.qor.internal/', false],
    ['qor-content://x', false],
  ] as const) {
    assert.equal(mayShow(url), expected, url);
  }
});
