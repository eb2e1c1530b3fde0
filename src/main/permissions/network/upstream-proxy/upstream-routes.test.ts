import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DEFAULT_UPSTREAM_PROXY_SETTINGS,
  type UpstreamProxySettings,
} from '../../../../shared/settings/upstream-proxy.ts';
import { bypassesProxy } from './bypass.ts';
import { proxyUrlFromPacEntry } from './pac-answer.ts';
import { parseStoredProxyCredentials } from './proxy-credentials.ts';
import { parseProxyUrl, proxyOrigin } from './proxy-url.ts';
import { describeUpstreamProxy, type UpstreamProxyDeps, upstreamRoutesFor } from './upstream-routes.ts';
import { createUpstreamProxyRouter } from './upstream-router.ts';

for (const [text, expected] of [
  ['proxy.corp:3128', 'http://proxy.corp:3128'],
  ['http://proxy.corp', 'http://proxy.corp:1080'],
  ['http://proxy.corp:80/', 'http://proxy.corp:80'],
  ['HTTPS://Proxy.Corp', 'https://proxy.corp:443'],
  ['http://[::1]:8080', 'http://[::1]:8080'],
  ['http://me:p%40ss@proxy.corp:3128', 'http://proxy.corp:3128 me p@ss'],
  ['http://me:p%zz@proxy.corp:3128', 'malformed'],
  ['socks5://proxy.corp:1080', 'socks'],
  ['ftp://proxy.corp', 'unsupported-scheme'],
  ['http://proxy.corp/path', 'malformed'],
  ['http://proxy.corp?a', 'malformed'],
  ['http://proxy.corp#a', 'malformed'],
  ['http://proxy.corp:0', 'malformed'],
  ['http://proxy.corp:65536', 'malformed'],
  ['  ', 'malformed'],
] as const) {
  test(`the proxy "${text}" is ${expected}`, () => {
    const proxy = parseProxyUrl(text);
    const { username, password } = (proxy.ok && proxy.auth) || {};
    const read = proxy.ok ? [proxyOrigin(proxy), username, password].filter(Boolean).join(' ') : proxy.reason;
    assert.equal(read, expected);
  });
}

const DOMAINS = 'corp.test, .other.test';
for (const [list, host, expected] of [
  [DOMAINS, 'corp.test', true],
  [DOMAINS, 'git.Corp.test.', true],
  [DOMAINS, 'a.other.test', true],
  [DOMAINS, 'mycorp.test', false],
  ['a.test b.test', 'a.test', true],
  ['a.test b.test', 'b.test', false],
  ['a.test,, b.test', 'b.test', true],
  ['*.a.test', 'x.a.test', false],
  ['*', 'anything.test', true],
  ['*', '', false],
  ['10.0.0.0/8', '10.9.8.7', true],
  ['10.0.0.0/8', '11.9.8.7', false],
  ['10.1.1.1/0', '10.1.1.1', true],
  ['10.1.1.1/0', '10.1.1.2', false],
  ['0.0.0.0/0', '8.8.8.8', true],
  ['10.0.0.0/33', '10.0.0.0', false],
  ['fd00::/8', 'fd12::1', true],
  ['8.8', '8.8.8.8', false],
] as const) {
  test(`with exceptions "${list}", ${host || 'nothing'} ${expected ? 'goes past' : 'uses'} the proxy`, () =>
    assert.equal(bypassesProxy(list, host), expected));
}

interface Case {
  settings?: Partial<UpstreamProxySettings>;
  env?: NodeJS.ProcessEnv;
  pac?: () => Promise<unknown>;
  host?: string;
}
const deps = ({ settings, env = {}, pac }: Case): UpstreamProxyDeps => ({
  settings: () => ({ ...DEFAULT_UPSTREAM_PROXY_SETTINGS, ...settings }),
  manualCredentials: async () =>
    parseStoredProxyCredentials('{"username":"me","password":"pw","origin":"http://p.corp:81"}'),
  env: () => env,
  ...(pac && { resolveProxy: pac }),
});
const manual = { mode: 'manual', manualUrl: 'http://p.corp:81', bypass: 'in.test' } as const;
const env = { https_proxy: ' ', HTTPS_PROXY: 'http://u:p@e.corp:82', no_proxy: '', NO_PROXY: 'in.test' };
const says = (text: unknown) => async () => text;

const routed: [name: string, how: Case, expected: string][] = [
  ['off', { settings: { mode: 'off' }, env }, 'off direct'],
  ['a name in capitals', { host: 'A.test' }, 'off refused: the destination is not a canonical host and port'],
  ['manual', { settings: manual, env }, 'manual http p.corp:81 with password'],
  ['manual, to this machine', { settings: manual, host: 'localhost' }, 'manual-bypass direct'],
  ['manual, an exception', { settings: manual, host: 'x.in.test' }, 'manual-bypass direct'],
  [
    "manual, with another proxy's password stored",
    { settings: { ...manual, manualUrl: 'http://a:b@p.corp:83' } },
    'manual http p.corp:83',
  ],
  [
    'manual, SOCKS',
    { settings: { ...manual, manualUrl: 'socks5://p.corp:1' } },
    'manual refused: the upstream proxy in Settings is a SOCKS proxy, which the sandbox cannot use as an upstream',
  ],
  ['the environment', { env }, 'environment http e.corp:82 with password'],
  ['the environment, an exception', { env, host: 'in.test' }, 'environment-bypass direct'],
  ['an environment for plain requests alone', { env: { http_proxy: 'e.corp' } }, 'environment direct'],
  [
    'a damaged environment',
    { env: { ALL_PROXY: 'http://e.corp/x' } },
    'environment refused: the proxy in ALL_PROXY is not a usable proxy URL, skipped ALL_PROXY (not a usable proxy URL)',
  ],
  ['nothing known', {}, 'system-unavailable direct'],
  [
    'several ways',
    { pac: says('PROXY a:1; SOCKS5 b:2; HTTPS [::1]:3; DIRECT') },
    'system http a:1, https [::1]:3, direct, skipped SOCKS5 b:2 (a SOCKS proxy, which the sandbox cannot use as an upstream)',
  ],
  ['an empty answer', { pac: says('') }, 'system direct'],
  [
    'nothing usable',
    { pac: says('PROXY a; QUIC b:1') },
    'system refused: the system proxy settings offer no route the sandbox can use (SOCKS proxies are not supported), ' +
      'skipped PROXY a (not a usable entry), skipped QUIC b:1 (a kind the sandbox cannot use)',
  ],
  [
    'a configuration that fails',
    { pac: () => Promise.reject(new Error('no such file')) },
    'system refused: the system proxy configuration could not be read',
  ],
];
for (const [name, how, expected] of routed) {
  test(`routes: ${name}`, async () => {
    const answer = await upstreamRoutesFor(deps(how), { host: how.host ?? 'a.test', port: 443, scheme: 'https' });
    const { source, routes, views, reason, skipped } = answer;
    const ways = views.map(({ kind, endpoint, credentials }) =>
      [kind, endpoint, credentials && 'with password'].filter(Boolean).join(' '),
    );
    const told = [...(reason ? [`refused: ${reason}`] : ways), ...skipped.map((entry) => `skipped ${entry}`)];
    assert.equal(`${source} ${told.join(', ')}`, expected);
    assert.equal(JSON.stringify(views).includes('pw'), false);
    assert.equal(routes.length, views.length);
  });
}

test('an address is described as it is asked for, and an entry of a script as an address', async () => {
  const { url, refusal } = await describeUpstreamProxy(deps({ settings: manual }), 'https://[::1]:443/path?q');
  assert.deepEqual([url, refusal], ['https://[::1]/', undefined]);
  assert.deepEqual(['PROXY a:1', 'socks5 b:2', 'DIRECT', 'SOCKS c:3'].map(proxyUrlFromPacEntry), [
    'http://a:1',
    'socks5://b:2',
    undefined,
    undefined,
  ]);
});

test('a script that never ends holds up nobody for long, and is asked again', async () => {
  let asked = 0;
  const pac = () => {
    asked += 1;
    return asked === 1 ? new Promise<never>(() => {}) : Promise.resolve('PROXY a:1');
  };
  const { router } = createUpstreamProxyRouter(deps({ pac }), { resolveMs: 20 });
  const to = { host: 'a.test', port: 443, scheme: 'https' } as const;
  const answers = await Promise.all([router(to), router(to)]);
  assert.deepEqual(answers[0], { routes: [], reason: 'the system proxy configuration could not be read' });
  assert.equal(asked, 1);
  assert.equal((await router(to)).routes.length, 1);
  await router(to);
  assert.equal(asked, 2);
});

test('who asks while the configuration changes gets the new one, unless it never rests', async () => {
  const texts = ['PROXY old:1', 'PROXY new:1'];
  const changing = createUpstreamProxyRouter(
    deps({
      pac: async () => {
        if (texts.length === 2) changing.invalidate();
        return texts.shift();
      },
    }),
  );
  const to = { host: 'a.test', port: 443, scheme: 'https' } as const;
  assert.deepEqual((await changing.router(to)).routes, [{ kind: 'http', host: 'new', port: 1 }]);

  const restless = createUpstreamProxyRouter(
    deps({
      pac: async () => {
        restless.invalidate();
        return '';
      },
    }),
  );
  assert.match((await restless.router(to)).reason ?? '', /changed too often/);
  assert.equal(restless.router.generation(), 8);
});

test('too many questions at once are refused, the others answered in turn', async () => {
  const open: (() => void)[] = [];
  const { router } = createUpstreamProxyRouter(
    deps({ pac: () => new Promise((resolve) => open.push(() => resolve('DIRECT'))) }),
    { maxConcurrentResolves: 1, maxQueuedResolves: 1 },
  );
  const ask = (host: string) => router({ host, port: 443, scheme: 'https' });
  const answers = ['a.test', 'b.test', 'c.test'].map(ask);
  assert.match((await answers[2]!).reason ?? '', /could not be read/);
  assert.equal(open.length, 1);
  open[0]!();
  assert.equal((await answers[0]!).routes.length, 1);
  open[1]!();
  assert.equal((await answers[1]!).routes.length, 1);
});
