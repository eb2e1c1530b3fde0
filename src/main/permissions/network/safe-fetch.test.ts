/*
 * Exercises the request path against real servers on the loopback interface, with name resolution
 * replaced so that no test depends on DNS. Servers opened through `listen` are collected in one
 * shared list and closed after the last test. Most cases go through `safeFetch`; the final one
 * calls the address selection directly with a made-up policy.
 */
import assert from 'node:assert/strict';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { type AddressRefusal, safeFetch, selectConnectableAddresses } from './safe-fetch.ts';

const servers: ReturnType<typeof createServer>[] = [];
// `close` alone waits for active connections to end, so those still open, such as one whose
// request was never answered, are cut as well.
after(() => {
  for (const server of servers) server.close().closeAllConnections();
});

/**
 * Port 0 lets the system pick a free port. The port can be read only once the server is listening,
 * hence the wait.
 */
async function listen(answer: RequestListener): Promise<number> {
  const server = createServer(answer);
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return (server.address() as AddressInfo).port;
}

/**
 * Builds a resolver that gives the same addresses for whatever host it is asked about.
 */
const resolvesTo =
  (...addresses: string[]) =>
  async () =>
    addresses;

// The rows for the URL itself have no addresses, yet expect their own message and not the one
// about resolving: the URL must be checked before its name is looked up. The last row has four bad
// addresses, of which three are named and the fourth becomes the dots.
for (const [name, url, addresses, message] of [
  ['a broken URL', 'http://', [], 'URL is malformed'],
  ['another scheme', 'file:///etc/passwd', [], 'only http and https URLs are allowed'],
  ['a user name', 'https://me@a.example/', [], 'URLs with embedded credentials are not allowed'],
  ['a name without address', 'https://a.example/', [], 'target host did not resolve: a.example'],
  [
    'one bad address among good',
    'https://a.example/',
    ['8.8.8.8', '10.0.0.1'],
    'target resolves to non-public address(es): 10.0.0.1',
  ],
  [
    'many bad addresses',
    'https://a.example/',
    ['10.0.0.1', '10.0.0.2', '10.0.0.3', '10.0.0.4'],
    'target resolves to non-public address(es): 10.0.0.1, 10.0.0.2, 10.0.0.3, ...',
  ],
] as const) {
  test(`refuses ${name}`, async () => {
    // If a request did leave, this would reject with another message, and the comparison below
    // would fail.
    const fetchImpl = () => assert.fail('nothing may leave');
    await assert.rejects(safeFetch(url, { fetchImpl, resolveHost: resolvesTo(...addresses) }), { message });
  });
}

test('connects to the address that was checked, not to what the name says next', async () => {
  const port = await listen((request, response) => response.end(request.headers.host));
  const response = await safeFetch(`http://pinned.example:${port}/`, {
    allowLoopback: true,
    resolveHost: resolvesTo('127.0.0.1'),
  });
  assert.equal(await response.text(), `pinned.example:${port}`);
});

test('a redirect is checked like a first request, and carries no credentials to another origin', async () => {
  const seen: (string | undefined)[] = [];
  const target = await listen((request, response) => {
    seen.push(request.method, request.headers.authorization, request.headers.accept);
    response.end('there');
  });
  // The other port makes the target another origin, so the 302 both turns the POST into a GET and
  // strips `authorization`, while `accept` may travel on.
  const start = await listen((_request, response) =>
    response.writeHead(302, { location: `http://127.0.0.1:${target}/` }).end(),
  );
  const request = { method: 'POST', body: '{}', headers: { authorization: 'Bearer k', accept: 'text/plain' } };

  const response = await safeFetch(`http://127.0.0.1:${start}/`, { ...request, allowLoopback: true });
  assert.equal(await response.text(), 'there');
  assert.deepEqual(seen, ['GET', undefined, 'text/plain']);

  // Admits loopback for the first server only. The first hop passes and the redirect to the second
  // port is refused, which proves that the option is asked again for each URL.
  const onlyStart = (url: URL) => url.port === String(start);
  await assert.rejects(safeFetch(`http://127.0.0.1:${start}/`, { allowLoopback: onlyStart }), /non-public/);
  await assert.rejects(safeFetch(`http://127.0.0.1:${start}/`, { allowLoopback: true, maxRedirects: 0 }), {
    message: 'too many redirects (>0)',
  });
});

test('a server that never answers ends in a time-out', async () => {
  const port = await listen(() => undefined);
  await assert.rejects(safeFetch(`http://127.0.0.1:${port}/`, { allowLoopback: true, timeoutMs: 50 }), {
    name: 'TimeoutError',
  });
});

// The rank is the length of the address, so `worse` (5) outranks `bad` (3). One fatal refusal
// defeats a good address, a plain one does so only in `every` mode, and the repeated `good` comes
// back once.
test('the worst refusal decides which addresses may be connected to', () => {
  const refusal = (message: string, fatal: boolean, rank: number): AddressRefusal =>
    Object.assign(new Error(message), { fatal, rank });
  const policy = (address: string) =>
    address === 'good' ? 'allow' : refusal(address, address.startsWith('fatal'), address.length);
  const url = new URL('https://a.example');
  const select = (...addresses: string[]) => selectConnectableAddresses(addresses, url, policy);

  assert.deepEqual(select('good', 'bad', 'good'), ['good']);
  assert.throws(() => select('good', 'fatal', 'bad'), { message: 'fatal' });
  assert.throws(() => select('bad', 'worse'), { message: 'worse' });
  assert.throws(() => selectConnectableAddresses(['good', 'bad'], url, policy, 'every'), { message: 'bad' });
});
