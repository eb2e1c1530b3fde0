/*
 * Starts a proxy for one invocation and ties its life to the token. Whether the token lives is
 * asked before the start, after it, and for each request that needs a way out; its release closes
 * the proxy.
 */
import {
  type EgressInvocation,
  isEgressInvocationLive,
  onEgressInvocationReleased,
} from '../permissions/network/egress-invocations.ts';
import type { EgressProxy } from '../sandbox/egress/egress-proxy.ts';
import { type InvocationProxy, startInvocationEgressProxy } from './invocation-egress-proxy.ts';

/** The way to the network of one command in a container, for as long as its invocation lives. */
export async function openContainerEgress(
  { token }: Pick<EgressInvocation, 'token'>,
  proxy: Pick<EgressProxy, 'port' | 'recordRefusal'>,
): Promise<InvocationProxy> {
  if (!isEgressInvocationLive(token)) throw new Error('Container egress requires a live invocation');
  const proxyAuthorization = `Basic ${Buffer.from(`qor:${token}`).toString('base64')}`;
  let isOpen = true;
  const inner = await startInvocationEgressProxy({
    upstream: () =>
      isOpen && isEgressInvocationLive(token) ? { host: '127.0.0.1', port: proxy.port, proxyAuthorization } : undefined,
    onRefused: (destination, reason) => proxy.recordRefusal(token, destination, reason),
  });
  const close = () => {
    isOpen = false;
    stopListening();
    return inner.close();
  };
  const stopListening = onEgressInvocationReleased((released) => {
    if (released.token === token) void close();
  });
  // The invocation may have ended while the proxy was starting, before anybody listened for the
  // release. That news won't come again, so the question is put once more after the listener is in
  // place.
  if (!isEgressInvocationLive(token)) {
    await close();
    throw new Error('Container egress invocation ended during preparation');
  }
  return { ...inner, close };
}
