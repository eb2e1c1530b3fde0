/*
 * Runs an HTTP proxy on a loopback port and hands its requests to an upstream proxy, adding the
 * authorization that the client lacks. Plain requests go through forward, CONNECT through tunnel,
 * and both keep one order: read the destination, refuse this computer, ask for the upstream,
 * connect. The upstream is asked for anew each time, so the way out can end while the listener
 * still stands. Client sockets and tunnel connections share one set, which close destroys.
 */
import {
  createServer,
  type IncomingMessage,
  request as httpRequest,
  type Server,
  type ServerResponse,
} from 'node:http';
import { type AddressInfo, connect, isIPv4, isIPv6 } from 'node:net';
import type { Duplex } from 'node:stream';
import { mappedIpv4Of } from '../permissions/network/addresses.ts';
import { canonicalHost } from '../permissions/rules/canonical-host.ts';

// A command in a container can't be given the secret by which the host's proxy knows it: others in there could read it. So
// it gets a proxy of its own on this computer, which shows the secret for it.

export interface Upstream {
  readonly host: string;
  readonly port: number;
  /**
   * The whole header value, scheme included.
   */
  readonly proxyAuthorization: string;
}

export interface InvocationProxyOptions {
  /** Nothing when there is no way out any more. */
  readonly upstream: () => Upstream | undefined;
  readonly onRefused: (destination: string, reason: string) => void;
  readonly maxUpstreamHeadBytes?: number;
  /** Ports that the shared proxy may take. */
  readonly sharedPortRange?: readonly [low: number, high: number];
}

export interface InvocationProxy {
  readonly port: number;
  readonly url: string;
  close(): Promise<void>;
}

const DEFAULT_SHARED_PORT_RANGE = [60_080, 60_089] as const;

const MAX_HEAD_BYTES = 64 * 1024;
const BIND_ATTEMPTS = 8;
/**
 * Headers meant for this proxy. A client's own authorization must not travel beside the one added
 * here.
 */
const OWN_HEADERS = new Set(['proxy-authorization', 'proxy-connection']);

export async function startInvocationEgressProxy(options: InvocationProxyOptions): Promise<InvocationProxy> {
  const [low, high] = options.sharedPortRange ?? DEFAULT_SHARED_PORT_RANGE;
  if (![low, high].every(Number.isInteger) || low < 1 || high > 65_535 || low > high) {
    throw new Error('invalid shared proxy port range');
  }
  const sockets = new Set<Duplex>();
  const track = <S extends Duplex>(socket: S): S => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
    return socket;
  };
  const server = createServer((request, response) => forward(request, response, options));
  // After a CONNECT the HTTP server lets go of the socket, so the set is what allows close to end
  // it. Tracking it twice does no harm in a set.
  server.on('connect', (request, client, head) => tunnel(request, track(client), head, options, track));
  server.on('connection', track);
  server.on('clientError', (_error, client) => client.destroy());
  const port = await listenOutside(server, low, high);
  let closing: Promise<void> | undefined;
  return {
    port,
    url: `http://127.0.0.1:${port}`,
    // Later calls get the promise of the first. The server reports itself closed only when its
    // connections are gone, hence the destroying right after.
    close: () =>
      (closing ??= new Promise((resolve) => {
        server.close(() => resolve());
        for (const socket of sockets) socket.destroy();
      })),
  };
}

async function listenOutside(server: Server, low: number, high: number): Promise<number> {
  // The system picks the port. With the default range 60,085 would be given back and another one
  // tried, while 61,000 is kept; both ends of the range count as inside.
  for (let attempt = 0; attempt < BIND_ATTEMPTS; attempt += 1) {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
    await promise;
    server.off('error', reject);
    const { port } = server.address() as AddressInfo;
    if (port < low || port > high) return port;
    await new Promise((done) => server.close(done));
  }
  throw new Error('invocation proxy listener could not bind outside shared proxy port range');
}

function forward(request: IncomingMessage, response: ServerResponse, { upstream, onRefused }: InvocationProxyOptions) {
  const answer = (status: number, text: string) => {
    // Once the head is out the status can't change any more. Breaking the connection keeps the
    // client from taking half an answer for a whole one.
    if (response.headersSent) return void response.destroy();
    response.writeHead(status, { 'Content-Type': 'text/plain', Connection: 'close' }).end(`${text}\n`);
  };
  const { url = '', method } = request;
  const host = /^https?:\/\//i.test(url) ? canonicalHost(URL.parse(url)?.hostname) : undefined;
  if (host === undefined) return answer(400, 'absolute http URL required');
  const refusal = refusedDestination(host);
  if (refusal) {
    tell(onRefused, url, refusal);
    return answer(403, refusal);
  }
  const to = upstream();
  if (!to) return answer(502, 'proxy unavailable');
  const headers = pairsOf(request.rawHeaders).filter(([name]) => !OWN_HEADERS.has(name.toLowerCase()));
  // The next hop is a proxy too, so the path stays the full URL. The client's Host header is among
  // those passed on, and Node must not add its own.
  const onward = httpRequest({
    host: to.host,
    port: to.port,
    method,
    path: url,
    setHost: false,
    headers: [...headers, ['Proxy-Authorization', to.proxyAuthorization]].flat(),
  });
  onward.on('response', (from) => {
    response.writeHead(from.statusCode ?? 502, from.statusMessage, from.rawHeaders);
    from.pipe(response);
  });
  onward.on('error', () => answer(502, 'proxy unavailable'));
  response.on('close', () => onward.destroy());
  request.pipe(onward);
}

function tunnel(
  { url = '' }: IncomingMessage,
  client: Duplex,
  early: Buffer,
  { upstream, onRefused, maxUpstreamHeadBytes = MAX_HEAD_BYTES }: InvocationProxyOptions,
  track: <S extends Duplex>(socket: S) => S,
): void {
  client.on('error', () => client.destroy());
  const answer = (status: number, text: string) => {
    if (!client.destroyed) client.end(`HTTP/1.1 ${status} ${text}\r\nConnection: close\r\n\r\n`);
  };
  // Cut at the last colon, so that the colons within `[::1]:443` stay with the host. A target
  // without digits for a port, such as `a.test:`, is malformed.
  const host = /:\d+$/.test(url) ? canonicalHost(url.slice(0, url.lastIndexOf(':'))) : undefined;
  if (host === undefined) return answer(400, 'CONNECT needs host:port');
  const refusal = refusedDestination(host);
  if (refusal) {
    tell(onRefused, url, refusal);
    return answer(403, refusal);
  }
  const to = upstream();
  if (!to) return answer(502, 'proxy unavailable');
  const server = track(connect(to.port, to.host));
  client.once('close', () => server.destroy());
  server.once('error', () => answer(502, 'proxy unavailable'));
  server.once('connect', () =>
    server.write(`CONNECT ${url} HTTP/1.1\r\nHost: ${url}\r\nProxy-Authorization: ${to.proxyAuthorization}\r\n\r\n`),
  );
  let head = Buffer.alloc(0);
  // The upstream's answer may come in pieces, so they are gathered until the blank line that ends
  // its head. The limit holds only while that line is missing: with 1,000 allowed, 5,000 bytes
  // without it end in a 502.
  const collect = (bytes: Buffer) => {
    head = Buffer.concat([head, bytes]);
    const end = head.indexOf('\r\n\r\n');
    if (end === -1) {
      if (head.length <= maxUpstreamHeadBytes) return;
      server.destroy();
      return answer(502, 'proxy response too large');
    }
    // Has to go before the pipes are set up, or later bytes would still be collected here as well.
    server.off('data', collect);
    client.write(head.subarray(0, end + 4));
    // For any other status the client gets the upstream's head, but nothing that follows it, and
    // both sides are closed.
    if (!/^HTTP\/1\.[01] 200\b/.test(head.toString('latin1', 0, end))) {
      client.end();
      return void server.destroy();
    }
    // What came behind the head already belongs to the tunnel. Likewise `early` is what the client
    // sent right after its CONNECT, held back until the tunnel stands.
    client.write(head.subarray(end + 4));
    server.once('close', () => client.destroy());
    server.write(early);
    client.pipe(server);
    server.pipe(client);
  };
  server.on('data', collect);
}

/**
 * Raw headers alternate between name and value: a, 1, b, 2 becomes [a, 1], [b, 2]. Repeated names
 * stay separate.
 */
const pairsOf = (raw: readonly string[]): [string, string][] =>
  raw.flatMap((name, at) => (at % 2 === 0 ? [[name, raw[at + 1]!] as [string, string]] : []));

/** From a container this computer would be reached as if it were inside. The rest is decided by the host's proxy. */
function refusedDestination(host: string): string | undefined {
  if (host === '::1') return 'loopback destination';
  if (host === '::') return 'unspecified destination';
  // An IPv4 address can also hide in the older form without `ffff`: `::7f00:1` is rewritten to
  // `::ffff:7f00:1`, which is 127.0.0.1. `::1` and `::` are answered before, since the rewriting
  // would change them into other addresses. Names are no IPv4 address and fall through to the
  // host's proxy.
  const mapped = isIPv6(host) ? mappedIpv4Of(host.startsWith('::ffff:') ? host : host.replace(/^::/, '::ffff:')) : host;
  if (mapped === undefined || !isIPv4(mapped)) return undefined;
  if (mapped.startsWith('127.')) return 'loopback destination';
  return mapped.startsWith('0.') ? 'unspecified destination' : undefined;
}

function tell(onRefused: InvocationProxyOptions['onRefused'], destination: string, reason: string): void {
  try {
    onRefused(destination, reason);
  } catch {
    // The refusal stands, whoever hears of it.
  }
}
