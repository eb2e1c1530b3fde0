/*
 * Leads a connection through an HTTP proxy: one step asks the proxy by CONNECT for a tunnel over
 * an open socket, the other runs TLS over such a socket. Both settle a promise from events and
 * race it against the same kind of time limit.
 */
import { request as httpRequest } from 'node:http';
import { isIP, type Socket } from 'node:net';
import { connect as connectSecurely } from 'node:tls';
import { basicAuthorization } from '../../permissions/network/upstream-proxy/proxy-url.ts';
import type { ProxyRoute } from '../../permissions/network/upstream-proxy/upstream-routes.ts';
import { authorityOf, type Destination } from './destination.ts';

// How a connection gets past the proxy of the user's organisation.

export const WRONG_PASSWORD = 'it wants a user name and password, or others than those in Settings';

export const proxyHeaders = ({ auth }: ProxyRoute): Record<string, string> =>
  auth ? { 'proxy-authorization': basicAuthorization(auth) } : {};

export function secured(socket: Socket, host: string, limitMs: number): Promise<Socket> {
  const { promise, resolve, reject } = Promise.withResolvers<Socket>();
  // TLS allows no IP address as a server name, so one is passed as host, which the certificate is
  // then checked against.
  const tls = connectSecurely({ socket, ...(isIP(host) ? { host } : { servername: host }) });
  tls.once('secureConnect', () => resolve(tls)).on('error', reject);
  return within(limitMs, promise);
}

/** Answers a connection whose other end is the destination. */
export function tunnelled(
  socket: Socket,
  route: ProxyRoute,
  destination: Destination,
  limitMs: number,
): Promise<Socket> {
  const { promise, resolve, reject } = Promise.withResolvers<Socket>();
  const path = authorityOf(destination);
  const headers = { host: path, ...proxyHeaders(route) };
  const request = httpRequest({ method: 'CONNECT', path, headers, createConnection: () => socket });
  request.once('error', reject).once('connect', ({ statusCode }, _socket, head) => {
    if (statusCode !== 200) return reject(new Error(statusCode === 407 ? WRONG_PASSWORD : `it answered ${statusCode}`));
    // Bytes that arrived together with the proxy's answer already belong to the destination. They
    // go back into the socket, or its next reader would miss them.
    if (head.length > 0) socket.unshift(head);
    resolve(socket);
  });
  request.end();
  return within(limitMs, promise);
}

async function within<Value>(limitMs: number, work: Promise<Value>): Promise<Value> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error('it did not answer in time')), limitMs);
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    // A timer left running would keep the process alive for up to limitMs after the work is done.
    clearTimeout(timer);
  }
}
