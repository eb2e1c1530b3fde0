/*
 * Checks where a provider fetch may send a request and when it refuses. The table goes through
 * guardedFetch with scripted lookups and answers, varying the configured address, the called URL,
 * the resolved address and the trust flag. The later tests cover redirects and the choices that
 * buildProviderFetch makes for typed, packaged and built-in addresses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildProviderFetch, fetchGuardOf, guardedFetch, type ProviderFetchRoute } from './fetch.ts';

const KEY = { authorization: 'Bearer secret-key' };
/**
 * Takes the place of the network. With status 200, reading "ok" shows that the call passed the
 * checks and got as far as this answer.
 */
const answers =
  (status = 200, headers = {}) =>
  async () =>
    new Response(status === 200 ? 'ok' : null, { status, headers });
/**
 * Fixes the result of the name lookup, so that the kind of address behind a host is part of the
 * test case.
 */
const at = (address: string) => ({ resolveHost: async () => [address] });

// The refusals for the origin come before any lookup, so their address plays no part. In the other
// cases the origin matches, and the scheme, the resolved address and the trusted flag decide. This
// computer accepts a key over http even without the flag.
for (const [name, configured, url, network, trusted, message] of [
  ['another path of the origin', 'https://a.example/v1', 'https://a.example/v1/chat', at('8.8.8.8'), false, undefined],
  ['another port', 'https://a.example', 'https://a.example:8443/', at('8.8.8.8'), false, /configured origin/],
  ['another scheme', 'https://a.example', 'http://a.example/', at('8.8.8.8'), false, /configured origin/],
  ['another host', 'https://a.example', 'https://b.example/', at('8.8.8.8'), false, /configured origin/],
  ['no configured address', undefined, 'https://a.example/', at('8.8.8.8'), false, /configured origin/],
  ['a key in the clear', 'http://a.example', 'http://a.example/', at('8.8.8.8'), false, /must use https/],
  [
    'a key in the clear on the internet, self-hosted or not',
    'http://a.example',
    'http://a.example/',
    at('8.8.8.8'),
    true,
    /must use https/,
  ],
  ['a private address', 'https://a.example', 'https://a.example/', at('10.0.0.1'), false, /non-public/],
  [
    'a key in the clear at home',
    'http://nas.local',
    'http://nas.local/',
    { ...at('192.168.1.2'), allowPrivateNetworks: true },
    false,
    /must use https/,
  ],
  [
    'the same to a server of the user',
    'http://nas.local',
    'http://nas.local/',
    { ...at('192.168.1.2'), allowPrivateNetworks: true },
    true,
    undefined,
  ],
  [
    'this computer',
    'http://localhost:1',
    'http://localhost:1/',
    { ...at('127.0.0.1'), allowLoopback: true },
    false,
    undefined,
  ],
] as const) {
  test(`a call with a key ${message ? 'is refused' : 'goes out'} for ${name}`, async () => {
    const call = guardedFetch(configured, network, trusted, answers())(url, { headers: KEY });
    // The message is compared too, because a refusal for the wrong reason would otherwise pass for
    // the right one.
    if (message) await assert.rejects(call, message);
    else assert.equal(await (await call).text(), 'ok');
  });
}

test('a redirect takes no key along, not even within the origin', async () => {
  const fetch = guardedFetch(
    'https://a.example',
    at('8.8.8.8'),
    false,
    answers(307, { location: 'https://evil.example' }),
  );
  // The scripted 307 must lead to a rejection and must not be returned as an ordinary answer.
  await assert.rejects(fetch('https://a.example/v1', { headers: KEY, method: 'POST', body: '{}' }), /redirects/);
});

/**
 * Leaves the choice of checks to buildProviderFetch. The rest is spread last, so a test can
 * replace the scripted answer as well.
 */
const route = (vendor: ProviderFetchRoute['vendor'], baseUrl?: string, rest: Partial<ProviderFetchRoute> = {}) =>
  buildProviderFetch({ vendor, baseUrl, llmFetch: answers(), ...rest });

test('a typed address may lie in the own network, one from a package only when it says so', async () => {
  // No address is given to route here, so the vendor's preset sets the origin. It may lie on this
  // computer just like a typed one.
  assert.equal((await route('ollama')('http://127.0.0.1:11434/v1/models', { headers: KEY })).status, 200);
  assert.equal((await route('claude', 'http://127.0.0.1:9/v1')('http://127.0.0.1:9/v1', { headers: KEY })).status, 200);
  // Calls exactly the address that the package names, so the origin matches and only the reach is
  // tested.
  const packaged = (baseUrl: string) =>
    route('openai-compatible', undefined, { providerMetadata: { providerId: 'p', baseUrl } })(baseUrl, {});
  assert.equal((await packaged('http://127.0.0.1:9')).status, 200);
  // The host merely begins with localhost, so it opens no loopback reach. Either message will do,
  // because it depends on the system's resolver whether the name gets an address.
  await assert.rejects(packaged('https://localhost.invalid'), /did not resolve|non-public/);
  assert.deepEqual(fetchGuardOf(route('openrouter')), {
    origin: 'https://openrouter.ai',
    allowInsecureCredentialedHttp: false,
  });
});

test("the vendors' own endpoints are called over https alone", async () => {
  // Collects the options that reach the network, to show that the redirect mode is set although
  // the caller gave none.
  const seen: (RequestInit | undefined)[] = [];
  const llmFetch: typeof fetch = async (_url, init) => {
    seen.push(init);
    return new Response('ok');
  };
  const official = route('claude', undefined, { llmFetch });
  await official('https://api.anthropic.com/v1/messages', { headers: KEY });
  assert.equal(seen[0]?.redirect, 'error');
  await assert.rejects(official('http://api.anthropic.com/v1/messages', { headers: KEY }), /https/);
});
