import { Agent, Dispatcher, getGlobalDispatcher, ProxyAgent, setGlobalDispatcher } from 'undici';
import { proxyRouteTo } from './host-proxy.ts';
import { basicAuthorization, proxyOrigin } from './proxy-url.ts';
import type { ProxyRoute } from './upstream-routes.ts';

const MAX_PROXIES = 8;

/** Sends each request the way that the user's network demands, and follows the settings while it runs. */
export class RoutedDispatcher extends Dispatcher {
  readonly #direct = new Agent();
  readonly #proxies = new Map<string, ProxyAgent>();

  /** Every `fetch` of this process goes this way until the answered function is called. */
  carryAllRequests(): () => void {
    const before = getGlobalDispatcher();
    setGlobalDispatcher(this);
    return () => setGlobalDispatcher(before);
  }

  override dispatch(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandler): boolean {
    void this.#send(options, handler);
    return true;
  }

  async #send(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandler): Promise<void> {
    try {
      const route = await proxyRouteTo(new URL(options.origin!));
      (route ? this.#proxyOf(route) : this.#direct).dispatch(options, handler);
    } catch (error) {
      handler.onResponseError?.(undefined as never, error as Error); // there was no connection yet
    }
  }

  #proxyOf(route: ProxyRoute): ProxyAgent {
    const key = JSON.stringify(route);
    const agent = this.#proxies.get(key) ?? agentThrough(route);
    this.#proxies.delete(key);
    this.#proxies.set(key, agent); // the longest unused one is first
    if (this.#proxies.size > MAX_PROXIES) {
      const [oldest, unused] = this.#proxies.entries().next().value!;
      this.#proxies.delete(oldest);
      void unused.close(); // after the requests that it still serves
    }
    return agent;
  }

  override async close(): Promise<void> {
    await Promise.all([this.#direct, ...this.#proxies.values()].map((agent) => agent.close()));
  }

  override async destroy(): Promise<void> {
    await Promise.all([this.#direct, ...this.#proxies.values()].map((agent) => agent.destroy()));
  }
}

const agentThrough = ({ kind, host, port, auth }: ProxyRoute): ProxyAgent =>
  new ProxyAgent({
    uri: proxyOrigin({ scheme: kind, host, port }),
    ...(auth && { token: basicAuthorization(auth) }),
    // Long silences of a model are watched where the stream is read.
    headersTimeout: 0,
    bodyTimeout: 0,
  });
