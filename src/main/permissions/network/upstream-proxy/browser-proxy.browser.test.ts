import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inPage, testShell } from '../../../../../test/desktop/test-shell.ts';
import { DEFAULT_UPSTREAM_PROXY_SETTINGS } from '../../../../shared/settings/upstream-proxy.ts';
import { proxyArguments } from './browser-arguments.ts';
import { startProxyServer } from './proxy-server.fixture.ts';

test('pages of the web come through the proxy, which is told the password once', async (t) => {
  const company = await startProxyServer(t, { password: 'pw' });
  const settings = { ...DEFAULT_UPSTREAM_PROXY_SETTINGS, mode: 'manual', manualUrl: company.url } as const;
  const asked: string[] = [];
  let password = 'wrong';
  const { shell, page } = await testShell(
    t,
    {},
    {
      browserArguments: proxyArguments(settings, {}),
      proxyCredentials: async (origin, url) => {
        asked.push(`${origin} for ${url}`);
        return { username: 'me', password };
      },
    },
  );
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const show = (url: string) =>
    inPage(
      window,
      `guest = Object.assign(document.createElement('qor-guest'), { src: '${url}', partition: 'persist:web' });
       ready = new Promise((ok) => { guest.addEventListener('dom-ready', ok); guest.addEventListener('did-fail-load', ok); });
       document.body.append(guest);
       ready.then(() => 0)`,
    );
  await show('http://shop.invalid/one');
  assert.equal(company.seen.filter((line) => !line.startsWith('refused')).length, 0);
  const refused = asked.length;
  password = 'pw';
  await show('http://shop.invalid/two');
  assert.ok(company.seen.includes('GET http://shop.invalid/two'), company.seen.join('\n'));
  assert.deepEqual([refused, new Set(asked).has(`${company.url} for http://shop.invalid/two`)], [1, true]);
});
