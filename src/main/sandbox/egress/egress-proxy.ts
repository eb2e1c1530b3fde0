/*
 * An HTTP proxy on loopback that takes CONNECT tunnels and plain `http:` requests. Both read the
 * token from the credentials, parse the destination and call `#open`, which asks for a decision,
 * looks the name up, asks again about inner addresses and only then connects, directly or through
 * an upstream proxy. The client's socket is then tracked with its token and destination, so that
 * its connections can be cut later. Refusals and network failures become log entries, and errors
 * are turned into an HTTP answer at the end of each path.
 */
import {
  createServer,
  type IncomingMessage,
  request as httpRequest,
  type Server,
  type ServerResponse,
} from 'node:http';
import { type AddressInfo, connect, isIP, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { Emitter } from '../../../shared/event.ts';
import { addressClass, type AddressClass } from '../../permissions/network/addresses.ts';
import { resolveWithSystem } from '../../permissions/network/safe-fetch.ts';
import type { UpstreamProxyRouter } from '../../permissions/network/upstream-proxy/upstream-router.ts';
import { type ProxyRoute, UNKNOWN_HERE } from '../../permissions/network/upstream-proxy/upstream-routes.ts';
import { isPort } from '../../permissions/rules/host-pattern.ts';
import { canonicalHost } from '../../permissions/rules/canonical-host.ts';
import { authorityOf, type Destination, parseAuthority } from './destination.ts';
import { proxyHeaders, secured, tunnelled, WRONG_PASSWORD } from './upstream-connection.ts';

// The only way from inside the sandbox to the network. Each connection names who makes it, and is decided before even the
// name of its destination is looked up: a name alone can carry data out.

/** `unresolved`: nobody has looked the name up yet. `unverified`: a proxy beyond this host does it, and nobody sees. */
export type DestinationClass = AddressClass | 'unresolved' | 'unverified';

export interface EgressAnswer {
  readonly allow: boolean;
  readonly reason: string | null;
}

/**
 * May be asked several times for one connection: first with what is known before a lookup, then
 * for each inner class that the lookup turned up. One refusal is enough to stop it.
 */
export type DecideEgress = (
  token: string,
  destination: Destination,
  network: DestinationClass,
) => Promise<EgressAnswer>;

/** One line for each connection that was refused or failed, as the monitor reads them. */
export interface ProxyLogEntry {
  readonly line: string;
  readonly timestamp: Date;
  /** The token of who connected. */
  readonly encodedCommand?: string;
}

export interface EgressProxyNeeds {
  readonly decide: DecideEgress;
  /** The way out of the user's network; without one everything is connected to directly. */
  readonly upstream?: () => UpstreamProxyRouter;
  /**
   * An empty list means that the name does not exist.
   */
  readonly resolve?: (host: string) => Promise<string[]>;
  /** Tests lead connections elsewhere. */
  readonly connect?: (address: string, port: number) => Socket;
  /**
   * Counts for each attempt, not for the whole connection.
   */
  readonly connectMs?: number;
}

const CONNECT_MS = 30_000;
/**
 * Lower case, because Node lower-cases the names it is compared with. `proxy-authorization` holds
 * the token and must not reach the destination.
 */
const HOP_HEADERS = new Set(['proxy-authorization', 'proxy-connection', 'connection', 'keep-alive', 'te', 'upgrade']);

/** Carries what the client is told, and what the log says of it. */
class EgressFailure extends Error {
  readonly status: number;
  /**
   * Set for network failures alone, and it decides whether a `fail` line is written. A 403 leaves
   * it out because its `deny` line has been written by then.
   */
  readonly kind: 'dns' | 'connect' | 'timeout' | undefined;

  constructor(status: number, message: string, kind?: EgressFailure['kind']) {
    super(message);
    this.status = status;
    this.kind = kind;
  }
}

export class EgressProxy implements AsyncDisposable {
  readonly #needs: EgressProxyNeeds;
  readonly #server: Server;
  /**
   * The key is the client's side. Destroying it also brings down the outgoing socket, through the
   * close handlers of either path.
   */
  readonly #connections = new Map<Duplex, { token: string; destination: Destination }>();
  readonly #log = new Emitter<ProxyLogEntry>();
  readonly onEntry = this.#log.event;

  private constructor(needs: EgressProxyNeeds) {
    this.#needs = needs;
    this.#server = createServer((request, response) => void this.#forward(request, response));
    this.#server.on('connect', (request, client, head) => void this.#tunnel(request, client, head));
    this.#server.on('clientError', (_error, client) => client.destroy());
  }

  static async start(needs: EgressProxyNeeds): Promise<EgressProxy> {
    const proxy = new EgressProxy(needs);
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // Port 0 lets the system choose a free one, which `port` reads afterwards. A failure to listen
    // rejects `start`.
    proxy.#server.once('error', reject).listen(0, '127.0.0.1', resolve);
    await promise;
    // An idle proxy does not keep the process running.
    proxy.#server.unref();
    return proxy;
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  /** Of one process, or of its connections to one place. Answers how many there were. */
  closeConnections(tokens: ReadonlySet<string>, to?: Destination): number {
    let closed = 0;
    for (const [socket, { token, destination }] of this.#connections) {
      const isMeant = !to || (destination.host === to.host && destination.port === to.port);
      if (!tokens.has(token) || !isMeant) continue;
      socket.destroy();
      closed += 1;
    }
    return closed;
  }

  /** Of a connection that was refused before it came here. */
  recordRefusal(token: string, destination: string, reason: string): void {
    const url = URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(destination) ? destination : `http://${destination}`);
    const place = url ? `${url.hostname}:${url.port || (url.protocol === 'https:' ? 443 : 80)}` : destination;
    this.#write(token, `deny network-outbound ${place} (${reason})`);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // Tunnels have been handed over by the HTTP server, so `closeAllConnections` does not reach
    // them, yet `close` would wait for them. They have to be destroyed here.
    for (const socket of this.#connections.keys()) socket.destroy();
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  async #tunnel(request: IncomingMessage, client: Duplex, head: Buffer): Promise<void> {
    // Once a CONNECT is handed over, Node no longer listens for errors on this socket, and an
    // unheard `error` event would be thrown.
    client.on('error', () => client.destroy());
    const token = tokenOf(request);
    try {
      if (token === undefined) throw new EgressFailure(407, 'the proxy needs to know who connects');
      const destination = parseAuthority(request.url ?? '');
      if (!destination) throw new EgressFailure(400, 'CONNECT needs host:port');
      const { socket: server } = await this.#open(token, destination, request);
      this.#track(client, token, destination);
      // The client may have left while the decision or the connection was pending. The new socket
      // is not joined to anything yet, so it must be closed by hand.
      if (client.destroyed) return void server.destroy();
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      // Bytes that came in together with the CONNECT request have already been read from the
      // socket, so piping alone would lose them. They go first to keep the order.
      if (head.length > 0) server.write(head);
      join(client, server);
    } catch (error) {
      const { status, message } = this.#noted(error, token, request);
      const challenge = status === 407 ? `${CHALLENGE}\r\n` : '';
      // A CONNECT comes without a response object, so the answer is written out by hand, with the
      // message as the status text.
      client.end(`HTTP/1.1 ${status} ${headerText(message)}\r\n${challenge}Connection: close\r\n\r\n`);
    }
  }

  async #forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const token = tokenOf(request);
    try {
      if (token === undefined) throw new EgressFailure(407, 'the proxy needs to know who connects');
      const url = URL.parse(request.url ?? '');
      // Only absolute `http:` URLs are taken. A bare path does not parse and ends as 400, and
      // https has to come as a tunnel.
      const host = url?.protocol === 'http:' ? canonicalHost(url.hostname) : undefined;
      const port = Number(url?.port || 80);
      if (!url || host === undefined || !isPort(port)) throw new EgressFailure(400, 'absolute http URL required');
      const destination = { host, port };
      const { socket, proxy } = await this.#open(token, destination, request);
      this.#track(request.socket, token, destination);
      if (response.destroyed) return void socket.destroy();
      // `headersDistinct` holds a list for each name, so a repeated header is passed on repeated.
      const headers = Object.fromEntries(
        Object.entries(request.headersDistinct).filter(([name]) => !HOP_HEADERS.has(name)),
      );
      const onward = httpRequest({
        method: request.method,
        path: `${proxy ? `http://${url.host}` : ''}${url.pathname}${url.search}`,
        headers: { ...headers, host: url.host, connection: 'close', ...(proxy && proxyHeaders(proxy)) },
        // The request uses the socket that `#open` made, so the name is not looked up a second
        // time and cannot lead to an address other than those decided about.
        createConnection: () => socket,
      });
      onward.on('response', (answer) => {
        // The client would take it for a question of ours.
        if (proxy && answer.statusCode === 407) return void onward.destroy(new Error(WRONG_PASSWORD));
        response.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.rawHeaders);
        answer.pipe(response);
      });
      // Also reached after the answer has begun, in which case `#refuse` can only break it off.
      onward.on('error', (error) => this.#refuse(response, new EgressFailure(502, error.message)));
      // Fires when the answer is complete and when the client leaves early, so the outgoing socket
      // ends in both cases.
      response.on('close', () => socket.destroy());
      request.pipe(onward);
    } catch (error) {
      this.#refuse(response, this.#noted(error, token, request));
    }
  }

  #refuse(response: ServerResponse, { status, message }: EgressFailure): void {
    // The status has already gone out, so cutting the connection is the one way left to show that
    // the body is incomplete.
    if (response.headersSent) return void response.destroy();
    const challenge = status === 407 ? { 'Proxy-Authenticate': CHALLENGE_VALUE } : {};
    response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8', Connection: 'close', ...challenge });
    response.end(`${message}\n`);
  }

  /** Throws for a connection that may not be made. A tunnel ends at its destination, everything else at the proxy. */
  async #open(token: string, destination: Destination, request: IncomingMessage): Promise<Opened> {
    // The order matters: routes, first decision, lookup, decisions on inner addresses, connection.
    // Moving the lookup ahead of `admit` would send out a name that nobody has allowed.
    const { host, port } = destination;
    const isTunnel = request.method === 'CONNECT';
    const upstream = this.#needs.upstream?.();
    // Without an upstream router there is one direct route.
    const { routes, reason: noWay = '' } = (await upstream?.({ host, port, scheme: isTunnel ? 'https' : 'http' })) ?? {
      routes: [{ kind: 'direct' } as const],
    };
    if (routes.length === 0) throw new EgressFailure(502, noWay, 'connect');
    // One proxy among the routes is enough to change the first question, even if a direct route is
    // tried before it.
    const proxy = routes.find((route) => route.kind !== 'direct');
    const admit = async (network: DestinationClass) => {
      const { allow, reason } = await this.#needs.decide(token, destination, network);
      if (allow) return;
      // Logged where it is refused, so the line carries the same reason that the client is told.
      this.#write(token, `${denialOf(request, destination)} (${reason ?? 'denied'})`);
      throw new EgressFailure(403, reason ?? 'denied');
    };
    // A literal address is classed at once; a name stays `unresolved`.
    const known = isIP(host) ? addressClass(host) : 'unresolved';
    await admit(upstream && proxy ? upstream.decisionClass(known, 'upstream') : known);
    // The proxy does the lookup itself, so having no addresses here is not an error, and there are
    // no classes to ask about again.
    const isLeftToProxy = proxy?.resolvesNames === true;
    const addresses = isIP(host) ? [host] : isLeftToProxy ? [] : await (this.#needs.resolve ?? resolveWithSystem)(host);
    if (addresses.length === 0 && !isLeftToProxy) {
      throw new EgressFailure(502, `${host} was not found${proxy ? ` (${UNKNOWN_HERE})` : ''}`, 'dns');
    }
    // The worst of its addresses counts: a name that also leads inside must not be allowed for where else it leads.
    const found = new Set(isIP(host) ? [] : addresses.map(addressClass));
    // A name with a public and a private address is asked about as `unresolved` and then as
    // `internal`. Other classes are not asked about again. Literal addresses were left out of
    // `found` because the first question already named their class.
    for (const network of ['this-computer', 'metadata', 'unroutable', 'internal'] as const) {
      if (found.has(network)) await admit(network);
    }
    let last: unknown;
    // Routes are tried in the order given, and the failure of the last one is what the client
    // hears.
    for (const route of routes) {
      try {
        if (route.kind === 'direct') return { socket: await this.#connect(addresses, port) };
        // Plain requests pass no destination, since the full URL in the request tells the proxy
        // where to go; a tunnel has to be asked for first.
        return { socket: await this.#connectThrough(route, isTunnel ? destination : undefined), proxy: route };
      } catch (error) {
        last = error;
      }
    }
    throw last;
  }

  async #connectThrough(route: ProxyRoute, destination: Destination | undefined): Promise<Socket> {
    const limitMs = this.#needs.connectMs ?? CONNECT_MS;
    // Outside the `try`, so a timeout on the way to the proxy keeps its 504 and its kind. Failures
    // after that become 502 with the kind `connect`.
    const plain = await this.#connect([route.host], route.port);
    try {
      const socket = route.kind === 'https' ? await secured(plain, route.host, limitMs) : plain;
      return destination ? await tunnelled(socket, route, destination, limitMs) : socket;
    } catch (error) {
      // Closes the bare socket when the TLS or tunnel step on top of it fails; the caller never
      // gets to see it.
      plain.destroy();
      throw new EgressFailure(502, `the upstream proxy: ${errorMessageOf(error)}`, 'connect');
    }
  }

  /**
   * Tries the addresses one after another with a full time limit each, so three dead ones can take
   * 90 seconds by default. The last failure is thrown.
   */
  async #connect(addresses: readonly string[], port: number): Promise<Socket> {
    let last: EgressFailure | undefined;
    for (const address of addresses) {
      const socket = this.#needs.connect?.(address, port) ?? connect({ host: address, port });
      try {
        await connected(socket, this.#needs.connectMs ?? CONNECT_MS);
        return socket;
      } catch (error) {
        socket.destroy();
        last = error as EgressFailure;
      }
    }
    throw last!;
  }

  #track(socket: Duplex, token: string, destination: Destination): void {
    // A kept-alive client can send several requests over one socket. The close handler is added
    // once, while the entry is replaced by the latest destination.
    if (!this.#connections.has(socket)) socket.once('close', () => this.#connections.delete(socket));
    this.#connections.set(socket, { token, destination });
  }

  #noted(error: unknown, token: string | undefined, request: IncomingMessage): EgressFailure {
    // Whatever is not a failure of ours, such as a decision that throws, ends as a 502 with a
    // fixed text. The connection is not made, and without a kind no line is written.
    const failure = error instanceof EgressFailure ? error : new EgressFailure(502, 'network approval failed');
    // Read from the request again, because the error may have come before a destination was worked
    // out.
    const destination = destinationOf(request);
    if (failure.kind && destination) {
      this.#write(token, `fail network-outbound ${authorityOf(destination)} (${failure.kind}: ${failure.message})`);
    }
    return failure;
  }

  #write(token: string | undefined, line: string): void {
    // Base64, the form in which the monitor decodes it back to the owner.
    const encodedCommand = token === undefined ? undefined : Buffer.from(token).toString('base64');
    this.#log.fire({ line, timestamp: new Date(), ...(encodedCommand !== undefined && { encodedCommand }) });
  }
}

interface Opened {
  readonly socket: Socket;
  /**
   * Present only when the socket leads to an upstream proxy; the request then needs the full URL
   * and the proxy's own headers.
   */
  readonly proxy?: ProxyRoute;
}

const CHALLENGE_VALUE = 'Basic realm="qor"';
const CHALLENGE = `Proxy-Authenticate: ${CHALLENGE_VALUE}`;

/**
 * The text goes into a status line. Line breaks and other characters outside printable ASCII
 * become a space, so a reason cannot start a header of its own.
 */
const headerText = (text: string) => text.replace(/[^\x20-\x7e]+/g, ' ').slice(0, 200);

/** The name is ours, the password tells who it is. */
function tokenOf({ headers }: IncomingMessage): string | undefined {
  const [, encoded] = /^Basic\s+(\S+)$/i.exec(headers['proxy-authorization'] ?? '') ?? [];
  const credentials = encoded === undefined ? '' : Buffer.from(encoded, 'base64').toString('utf8');
  // `qor:t1` gives `t1`. Another name or an empty password gives undefined, which is answered with
  // 407.
  return /^qor:(.+)$/s.exec(credentials)?.[1];
}

function destinationOf({ method, url = '' }: IncomingMessage): Destination | undefined {
  if (method === 'CONNECT') return parseAuthority(url);
  const parsed = URL.parse(url);
  const host = parsed && canonicalHost(parsed.hostname);
  return host ? { host, port: Number(parsed.port || 80) } : undefined;
}

/**
 * A tunnel is logged with its canonical destination, a plain request with the URL as the client
 * sent it.
 */
const denialOf = ({ method, url = '' }: IncomingMessage, destination: Destination): string =>
  `deny http-request ${method} ${method === 'CONNECT' ? authorityOf(destination) : url}`;

async function connected(socket: Socket, timeoutMs: number): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // If the limit passes first, the promise rejects with 504; the caller then destroys the socket,
  // which is still trying.
  const timer = setTimeout(() => reject(new EgressFailure(504, 'the connection timed out', 'timeout')), timeoutMs);
  const onError = (error: Error) => reject(new EgressFailure(502, error.message, 'connect'));
  socket.once('connect', resolve).once('error', onError);
  try {
    await promise;
  } finally {
    clearTimeout(timer);
    // The socket outlives this wait and may fail before anyone else listens. The lasting handler
    // turns such an error into a close instead of an uncaught exception.
    socket.off('error', onError).on('error', () => socket.destroy());
  }
}

function join(client: Duplex, server: Duplex): void {
  client.pipe(server);
  server.pipe(client);
  // `pipe` passes on a normal end but not a destroyed socket. Without these two handlers, cutting
  // the client would leave the other side open.
  client.once('close', () => server.destroy());
  server.once('close', () => client.destroy());
}
