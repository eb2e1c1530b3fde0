/*
 * Sends a plain request and a CONNECT through an EgressProxy that is itself set up to use an
 * upstream proxy, once for each entry of a table. For each it compares how the two answers begin,
 * which network class the decision was asked about and how many requests the upstream proxy saw.
 * Every test starts its own pair of servers, so the counts don't mix.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type IncomingMessage, request as httpRequest } from 'node:http';
import type { Socket } from 'node:net';
import { test } from 'node:test';
import { startProxyServer } from '../../permissions/network/upstream-proxy/proxy-server.fixture.ts';
import { createUpstreamProxyRouter } from '../../permissions/network/upstream-proxy/upstream-router.ts';
import {
  DEFAULT_UPSTREAM_PROXY_SETTINGS,
  type UpstreamProxySettings,
} from '../../../shared/settings/upstream-proxy.ts';
import { EgressProxy } from './egress-proxy.ts';

const headers = { 'Proxy-Authorization': `Basic ${Buffer.from('qor:token').toString('base64')}` };

async function get(port: number, url: string) {
  const [response] = (await once(httpRequest({ port, path: url, headers }).end(), 'response')) as [IncomingMessage];
  let body = '';
  for await (const chunk of response.setEncoding('utf8')) body += chunk;
  return `${response.statusCode} ${body.trim()}`;
}

/**
 * Once the tunnel stands, the socket speaks to the other end directly, so the inner request is
 * written by hand. A refusal is answered with its status message, where the reason is expected.
 */
async function tunnelTo(port: number, path: string) {
  const request = httpRequest({ port, method: 'CONNECT', path, headers }).end();
  const [response, socket] = (await once(request, 'connect')) as [IncomingMessage, Socket];
  if (response.statusCode !== 200) return `${response.statusCode} ${response.statusMessage}`;
  socket.write('GET /through HTTP/1.1\r\nhost: secure\r\n\r\n');
  const [answer] = (await once(socket, 'data')) as [Buffer];
  socket.destroy();
  // Takes the body out of the raw answer and strips the framing of a chunked one: "f", "secure
  // /through" and "0" on three lines leave "secure /through".
  return `200 ${String(answer)
    .split('\r\n\r\n')[1]!
    .replace(/^\w+\r\n|\r\n[^]*$/g, '')}`;
}

/**
 * The texts in plain and tunnel are only the beginnings of the answers. An empty asked means that
 * no decision was asked for, and a seen of 2 means that both requests got as far as the upstream
 * proxy.
 */
interface Road {
  settings?: Partial<UpstreamProxySettings>;
  password?: string;
  host?: string;
  plain: string;
  tunnel: string;
  asked: string;
  seen: number;
}

const WRONG = 'the upstream proxy: it wants a user name and password, or others than those in Settings';
const roads: Record<string, Road> = {
  'a command gets out through the proxy, with its password': {
    password: 'pw',
    plain: '200 good.test /a',
    tunnel: '200 secure /through',
    asked: 'unverified',
    seen: 2,
  },
  'a wrong password is said to be one': {
    password: 'other',
    plain: `502 ${WRONG.replace('the upstream proxy: ', '')}`,
    tunnel: `502 ${WRONG}`,
    asked: 'unverified',
    seen: 2,
  },
  'a name that only the proxy knows is refused': {
    host: 'far.test',
    plain: '502 far.test was not found (only the proxy may know this name',
    tunnel: '502 far.test was not found (only the proxy may know this name',
    asked: 'unverified',
    seen: 0,
  },
  'the same is reached when the proxy is to look names up': {
    settings: { resolvesNames: true },
    host: 'far.test',
    plain: '200 far.test /a',
    tunnel: '200 secure /through',
    asked: 'unverified',
    seen: 2,
  },
  'an exception goes past the proxy': {
    settings: { bypass: 'good.test' },
    plain: '502 connect ECONNREFUSED',
    tunnel: '502 connect ECONNREFUSED',
    asked: 'unresolved',
    seen: 0,
  },
  'an unusable proxy is no reason to go without': {
    settings: { manualUrl: 'socks5://127.0.0.1:1' },
    plain: '502 the upstream proxy in Settings is a SOCKS proxy',
    tunnel: '502 the upstream proxy in Settings is a SOCKS proxy',
    asked: '',
    seen: 0,
  },
};

for (const [name, { settings, password, host = 'good.test', plain, tunnel, asked, seen }] of Object.entries(roads)) {
  test(name, async (t) => {
    // The server demands "pw" as soon as the entry has any password, while the router sends the
    // entry's own. That makes "other" a wrong one.
    const company = await startProxyServer(t, password === undefined ? {} : { password: 'pw' });
    const { router } = createUpstreamProxyRouter({
      // The entry's settings come last, so its manualUrl wins over the address of the server just
      // started.
      settings: () => ({ ...DEFAULT_UPSTREAM_PROXY_SETTINGS, mode: 'manual', manualUrl: company.url, ...settings }),
      manualCredentials: async () => (password ? { username: 'me', password, origin: company.url } : undefined),
      env: () => ({}),
    });
    const classes = new Set<string>();
    await using proxy = await EgressProxy.start({
      // It allows everything, so a 502 in the table comes from the way out and not from the
      // decision.
      decide: async (_token, _destination, network) => {
        classes.add(network);
        return { allow: true, reason: null };
      },
      upstream: () => router,
      // Only good.test has an address here, and the exception expects its connection to be refused
      // there. An answer of 200 therefore shows that the proxy was used.
      resolve: async (wanted) => (wanted === 'good.test' ? ['127.0.0.2'] : []),
    });
    const answers = [await get(proxy.port, `http://${host}/a`), await tunnelTo(proxy.port, `${host}:9`)];
    assert.ok(answers[0]!.startsWith(plain), answers[0]);
    assert.ok(answers[1]!.startsWith(tunnel), answers[1]);
    // A set keeps the order of insertion, so this is the class of the first decision.
    assert.deepEqual([[...classes][0] ?? '', company.seen.length], [asked, seen]);
  });
}
