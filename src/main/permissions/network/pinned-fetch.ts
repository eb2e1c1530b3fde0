import { isIPv6 } from 'node:net';
import { Agent, fetch, type RequestInit as AgentRequestInit } from 'undici';

// A name that was checked could answer another address a moment later. So the connection is made to the addresses
// that were checked, and a kept connection serves again only a request whose check gave the same ones.
const MAX_AGENTS = 32;
const agents = new Map<string, Agent>();

export async function fetchFromAddresses(url: URL, addresses: string[], init: RequestInit): Promise<Response> {
  const dispatcher = agentFor(`${url.host} ${addresses.toSorted().join(' ')}`, addresses);
  return (await fetch(url, { ...init, dispatcher } as AgentRequestInit)) as unknown as Response;
}

function agentFor(key: string, addresses: string[]): Agent {
  const agent = agents.get(key) ?? connectingTo(addresses);
  agents.delete(key);
  agents.set(key, agent); // the longest unused one is first
  if (agents.size > MAX_AGENTS) {
    const [oldest, unused] = agents.entries().next().value!;
    agents.delete(oldest);
    void unused.close(); // after the requests that it still serves
  }
  return agent;
}

function connectingTo(addresses: string[]): Agent {
  const entries = addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 }));
  return new Agent({
    // Long silences of a model are watched where the stream is read.
    headersTimeout: 0,
    bodyTimeout: 0,
    connect: {
      autoSelectFamily: true,
      lookup: (_host, options, answer) => {
        if (options.all) answer(null, entries);
        else answer(null, entries[0]!.address, entries[0]!.family);
      },
    },
  });
}
