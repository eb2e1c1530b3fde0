/*
 * Sends requests over real loopback sockets through the invocation's proxy and the host's
 * EgressProxy behind it. The host's lookup and connection are replaced, so that any name ends at
 * one local site. The first test follows an invocation from its requests over refusals to its
 * release; the second puts a raw TCP server in the place of the host's proxy.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request as httpRequest } from 'node:http';
import { type AddressInfo, connect, createServer as createTcpServer, type Socket } from 'node:net';
import { after, test } from 'node:test';
import { openEgressInvocation } from '../permissions/network/egress-invocations.ts';
import { EgressProxy } from '../sandbox/egress/egress-proxy.ts';
import { openContainerEgress } from './container-egress.ts';
import { startInvocationEgressProxy } from './invocation-egress-proxy.ts';

const site = createServer((request, response) => response.end(request.url)).listen(0, '127.0.0.1');
await once(site, 'listening');
// Connections that are kept alive would otherwise hold the server open after the tests.
after(() => site.close().closeAllConnections());
const { port: sitePort } = site.address() as AddressInfo;

async function ask(port: number, method: 'GET' | 'CONNECT', path: string) {
  const request = httpRequest({ host: '127.0.0.1', port, method, path }).end();
  // Node reports the answer to a CONNECT as `connect`, with the socket, and others as `response`,
  // so only a CONNECT yields a socket here. Both waits reject on an error, which the check after
  // the release relies on.
  const [response, socket] = (await Promise.race([once(request, 'response'), once(request, 'connect')])) as [
    IncomingMessage,
    Socket?,
  ];
  return { status: response.statusCode, message: response.statusMessage, socket };
}

test('a command in a container reaches the network as its invocation, and only as long as that lives', async () => {
  const asked: string[] = [];
  const lines: string[] = [];
  await using host = await EgressProxy.start({
    decide: async (token, { host: name }) => {
      asked.push(`${token} ${name}`);
      return { allow: true, reason: null };
    },
    resolve: async () => ['93.184.216.34'],
    connect: () => connect(sitePort, '127.0.0.1'),
  });
  host.onEntry(({ line }) => lines.push(line));
  const invocation = openEgressInvocation({ kind: 'terminal', tabId: 't', sessionId: 's' });
  const egress = await openContainerEgress(invocation, host);
  assert.equal((await ask(egress.port, 'GET', 'http://a.test/x')).status, 200);
  const { status, socket } = await ask(egress.port, 'CONNECT', 'b.test:443');
  assert.equal(status, 200);
  socket!.write('GET /y HTTP/1.0\r\n\r\n');
  assert.match(String((await once(socket!, 'data'))[0]), /^HTTP\/1\.1 200/);
  // The requests carried no token of their own; the proxy in between added it.
  assert.deepEqual(asked, [`${invocation.token} a.test`, `${invocation.token} b.test`]);

  // The first three name this computer in other spellings: `::ffff:7f00:1` and `127.1` are both
  // 127.0.0.1. The last two are malformed and get 400 before any destination is judged.
  for (const [method, place, answer] of [
    ['CONNECT', '[::ffff:7f00:1]:443', 403],
    ['GET', 'http://127.1/', 403],
    ['CONNECT', '[::]:80', 403],
    ['CONNECT', 'a.test:', 400],
    ['GET', '/x', 400],
  ] as const) {
    assert.equal((await ask(egress.port, method, place)).status, answer, place);
  }
  assert.equal(lines[0], 'deny network-outbound [::ffff:7f00:1]:443 (loopback destination)');
  invocation.release();
  await assert.rejects(ask(egress.port, 'GET', 'http://a.test/'));
  await assert.rejects(openContainerEgress(invocation, host), /requires a live invocation/);
});

test('an upstream that never ends its answer is cut off', async () => {
  const endless = createTcpServer((socket) => {
    // The proxy drops this connection while data may still be on its way; an error without a
    // listener would end the test run.
    socket.on('error', () => undefined);
    // 5,000 bytes without a blank line, against a limit of 1,000.
    socket.write('x'.repeat(5_000));
  }).listen(0, '127.0.0.1');
  await once(endless, 'listening');
  const { port } = endless.address() as AddressInfo;
  const proxy = await startInvocationEgressProxy({
    upstream: () => ({ host: '127.0.0.1', port, proxyAuthorization: 'x' }),
    onRefused: () => undefined,
    maxUpstreamHeadBytes: 1_000,
  });
  assert.equal((await ask(proxy.port, 'CONNECT', 'a.test:443')).message, 'proxy response too large');
  await proxy.close();
  endless.close();
});
