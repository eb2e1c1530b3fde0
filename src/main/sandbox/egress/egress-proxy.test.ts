/*
 * Each test starts a real proxy on loopback whose decisions, lookups and outgoing connections are
 * replaced. Whatever address the proxy picks, it ends at one local site, so no test needs the
 * network. The recorded questions, lookups and log lines show not only the answer a client got but
 * also in what order the proxy came to it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request as httpRequest } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { after, test } from 'node:test';
import { authorityOf } from './destination.ts';
import { type DecideEgress, EgressProxy } from './egress-proxy.ts';

/**
 * It echoes the path and the proxy credentials it received, so `undefined` in the body proves that
 * the token was not passed on.
 */
const site = createServer((request, response) =>
  response.end(`${request.url} ${request.headers['proxy-authorization']}`),
);
site.listen(0, '127.0.0.1');
await once(site, 'listening');
const { port: sitePort } = site.address() as AddressInfo;
after(() => site.close().closeAllConnections());

/**
 * `inside.test` mixes a public address with a private one, and the public one comes first, so a
 * check of the first address alone would miss it.
 */
const names: Record<string, string[]> = {
  'good.test': ['93.184.216.34'],
  'inside.test': ['93.184.216.34', '10.0.0.1'],
  'metadata.test': ['169.254.169.254'],
};

async function start(decide: DecideEgress) {
  const asked: string[] = [];
  const lookedUp: string[] = [];
  const lines: string[] = [];
  const proxy = await EgressProxy.start({
    decide: (token, destination, network) => {
      asked.push(`${token} ${authorityOf(destination)} ${network}`);
      return decide(token, destination, network);
    },
    resolve: async (host) => {
      lookedUp.push(host);
      // An unlisted name resolves to nothing, which the proxy reports as not found.
      return names[host] ?? [];
    },
    connect: () => connect(sitePort, '127.0.0.1'),
  });
  proxy.onEntry(({ line }) => lines.push(line));
  return { proxy, asked, lookedUp, lines };
}

const credentials = (token: string) => `Basic ${Buffer.from(`qor:${token}`).toString('base64')}`;

async function get(port: number, url: string, headers: Record<string, string> = {}) {
  const request = httpRequest({ host: '127.0.0.1', port, path: url, headers }).end();
  const [response] = (await once(request, 'response')) as [IncomingMessage];
  let body = '';
  for await (const chunk of response.setEncoding('utf8')) body += chunk;
  return { status: response.statusCode, body };
}

async function tunnel(port: number, authority: string, token: string) {
  const request = httpRequest({
    host: '127.0.0.1',
    port,
    method: 'CONNECT',
    path: authority,
    headers: { 'Proxy-Authorization': credentials(token) },
  }).end();
  // Node emits `connect` for a CONNECT answer of whatever status, so refused tunnels are read here
  // too.
  const [response, socket] = (await once(request, 'connect')) as [IncomingMessage, Socket];
  return { status: response.statusCode, socket };
}

test('a connection that is allowed reaches its place, and the token stays behind', async () => {
  const { proxy, asked } = await start(async () => ({ allow: true, reason: null }));
  await using _ = proxy;
  const answer = await get(proxy.port, 'http://good.test/a?b', { 'Proxy-Authorization': credentials('t1') });
  assert.deepEqual([answer.status, answer.body], [200, '/a?b undefined']);

  const { status, socket } = await tunnel(proxy.port, 'good.test:443', 't2');
  socket.write('GET /through HTTP/1.0\r\n\r\n');
  assert.equal(status, 200);
  assert.match(String((await once(socket, 'data'))[0]), /^HTTP\/1.1 200/);
  // Both were asked about as `unresolved` and not again, since a public address raises no second
  // question.
  assert.deepEqual(asked, ['t1 good.test:80 unresolved', 't2 good.test:443 unresolved']);
  assert.equal(proxy.closeConnections(new Set(['t2']), { host: 'good.test', port: 443 }), 1);
  // The proxy destroyed its end a moment ago; waiting for `close` after it has already happened
  // would hang.
  if (!socket.closed) await once(socket, 'close');
});

test('a name that nobody allowed is not even looked up', async () => {
  const { proxy, lookedUp, lines } = await start(async () => ({ allow: false, reason: 'no such luck' }));
  await using _ = proxy;
  const answer = await get(proxy.port, 'http://secret.evil.test/', { 'Proxy-Authorization': credentials('t') });
  // The empty lookup list is the point: the refusal came before the resolver was called, so the
  // name never left the proxy.
  assert.deepEqual([answer.status, answer.body, lookedUp], [403, 'no such luck\n', []]);
  assert.equal((await tunnel(proxy.port, 'evil.test:443', 't')).status, 403);
  assert.deepEqual(lines, [
    'deny http-request GET http://secret.evil.test/ (no such luck)',
    'deny http-request CONNECT evil.test:443 (no such luck)',
  ]);
});

test('a name that was allowed and leads inside is decided about once more', async () => {
  // It allows the name and refuses whatever is asked afterwards. The reason repeats the class, so
  // the body tells which question was refused.
  const { proxy, asked } = await start(async (_token, _to, network) => ({
    allow: network === 'unresolved',
    reason: network,
  }));
  await using _ = proxy;
  for (const [host, network] of [
    ['inside.test', 'internal'],
    ['metadata.test', 'metadata'],
    ['127.0.0.1', 'this-computer'],
    ['[::ffff:10.0.0.1]', 'internal'],
  ]) {
    asked.length = 0;
    const answer = await get(proxy.port, `http://${host}/`, { 'Proxy-Authorization': credentials('t') });
    assert.equal(answer.body, `${network}\n`);
    // For the two names this is the second question. For the literal addresses it is the only one,
    // since their class is known without a lookup.
    assert.match(asked.at(-1)!, new RegExp(`${network}$`));
  }
});

test('who does not say who they are gets nowhere', async () => {
  const { proxy, asked, lines } = await start(async () => ({ allow: true, reason: null }));
  await using _ = proxy;
  assert.equal((await get(proxy.port, 'http://good.test/')).status, 407);
  assert.equal((await get(proxy.port, '/path', { 'Proxy-Authorization': credentials('t') })).status, 400);
  // Neither a missing token nor a path without a host gets as far as a decision.
  assert.deepEqual(asked, []);
  assert.equal((await get(proxy.port, 'http://gone.test/', { 'Proxy-Authorization': credentials('t') })).status, 502);
  // The 407 and the 400 left no line; only the failed lookup is logged.
  assert.deepEqual(lines, ['fail network-outbound gone.test:80 (dns: gone.test was not found)']);
});
