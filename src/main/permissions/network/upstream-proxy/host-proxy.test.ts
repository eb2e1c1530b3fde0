import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { Emitter } from '../../../../shared/event.ts';
import {
  DEFAULT_UPSTREAM_PROXY_SETTINGS,
  type UpstreamProxySettings,
} from '../../../../shared/settings/upstream-proxy.ts';
import { safeFetch, type SafeFetchOptions } from '../safe-fetch.ts';
import { followProxySettings } from './host-proxy.ts';
import { startProxyServer } from './proxy-server.fixture.ts';
import { RoutedDispatcher } from './routed-dispatcher.ts';

function withProxySettings(t: TestContext, first: Partial<UpstreamProxySettings>, secret?: object) {
  let settings = { ...DEFAULT_UPSTREAM_PROXY_SETTINGS, ...first };
  const changed = new Emitter<void>();
  const service = {
    get: () => settings,
    getSecret: async () => JSON.stringify(secret),
    onChanged: (_section: string, listener: () => void) => changed.event(listener),
  };
  const dispatcher = new RoutedDispatcher();
  const stopCarrying = dispatcher.carryAllRequests();
  const stop = followProxySettings(service as never);
  t.after(async () => {
    stop();
    stopCarrying();
    await dispatcher.destroy();
  });
  return (next: Partial<UpstreamProxySettings>) => {
    settings = { ...settings, ...next };
    changed.fire();
  };
}

test('every request goes through the proxy, with its password, and past it as soon as the settings say so', async (t) => {
  const proxy = await startProxyServer(t, { password: 'p@ss' });
  const credentials = { username: 'me', password: 'p@ss', origin: proxy.url };
  const change = withProxySettings(t, { mode: 'manual', manualUrl: proxy.url }, credentials);

  assert.equal(await (await fetch('http://shop.invalid/a')).text(), 'shop.invalid /a');
  await assert.rejects(fetch('https://shop.invalid/b')); // what is behind the proxy speaks no TLS
  assert.deepEqual(proxy.seen, ['GET http://shop.invalid/a', 'CONNECT shop.invalid:443']);

  change({ bypass: 'shop.invalid' });
  await assert.rejects(fetch('http://shop.invalid/c'), { message: 'fetch failed' });
  assert.equal(proxy.seen.length, 2);

  change({ bypass: '', manualUrl: 'socks5://127.0.0.1:1' });
  await assert.rejects(fetch('http://shop.invalid/d'), ({ cause }: Error) =>
    /shop\.invalid cannot be reached: .* SOCKS/.test((cause as Error).message),
  );
});

test('a checked request goes through the proxy, which may know names that nobody here does', async (t) => {
  const proxy = await startProxyServer(t);
  const change = withProxySettings(t, { mode: 'manual', manualUrl: proxy.url });
  const at = (...addresses: string[]) => ({ resolveHost: async () => addresses });
  const read = async (options: SafeFetchOptions) => (await safeFetch('http://shop.invalid/a', options)).text();

  assert.equal(await read(at('8.8.8.8')), 'shop.invalid /a');
  await assert.rejects(read(at('10.0.0.1')), /non-public/);
  await assert.rejects(read(at()), /did not resolve: shop.invalid \(only the proxy/);
  assert.equal(await read({ ...at(), allowPrivateNetworks: true, allowLoopback: true }), 'shop.invalid /a');
  change({ resolvesNames: true });
  assert.equal(await read(at()), 'shop.invalid /a');
  await assert.rejects(read(at('169.254.169.254')), /non-public/);
  assert.equal(proxy.seen.length, 3);
});
