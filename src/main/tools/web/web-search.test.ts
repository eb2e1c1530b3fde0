/*
 * Tests the web search tool against a local HTTP server that plays all the search services. A test
 * sets `answer`, calls `search`, and then looks at the parsed result and at `asked`, the requests
 * the server received. Both variables are shared by the whole file, so the tests rely on running
 * one after another.
 */
import assert from 'node:assert/strict';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { createWebSearchTool } from './web-search.ts';

// A server of our own stands for all of them. The form of the keyless page is as it was when this was written; only a
// search over the network can tell whether it still is.
let answer: { status?: number; body: string; headers?: Record<string, string> } = { body: '' };
/**
 * Emptied at the start of each `search`, so index 0 is the first request of the latest search.
 */
let asked: { path: string; body: string; headers: IncomingMessage['headers'] }[] = [];
/**
 * The request is recorded once its body is complete and before the answer goes out, so it is in
 * the list by the time the tool has a result.
 */
const server = createServer(async (request, response) => {
  asked.push({ path: request.url!, headers: request.headers, body: await text(request) });
  response.writeHead(answer.status ?? 200, answer.headers).end(answer.body);
});
// Port 0 lets the system pick a free one; the number is known only once the server listens, hence
// the wait.
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
// fetch keeps connections open for reuse, and those would hold the server, and with it the test
// run, open.
after(() => server.close().closeAllConnections());

/**
 * The settings stub returns the same key whatever name is asked for. The fetch swaps the service's
 * host for the local one but keeps path and options, so the redirect rule of the tool stays in
 * force.
 */
async function search(provider: string, key: string | null, input: object = {}) {
  asked = [];
  const settings = { get: () => ({ provider }), getSecret: async () => key } as never;
  const networkFetch: typeof fetch = (url, init) => fetch(origin + new URL(url as string).pathname, init);
  const tool = createWebSearchTool(settings, networkFetch);
  const context = { cwd: '/', abortSignal: new AbortController().signal, metadata: {} };
  const { output, isError } = await tool.execute({ query: 'a b', ...input }, context);
  return { isError, ...JSON.parse(output) };
}

const block = (href: string, title: string) =>
  `<div class="result results_links"><a rel="nofollow" class="result__a" href="${href}">${title}</a>` +
  `<a class="result__snippet" href="x">Some <b>bold</b> &amp; more</a></div>`;

test('without a key the page for people is read', async () => {
  answer = {
    body: block('/l/?uddg=https%3A%2F%2Fa.test%2Fb&amp;rut=x', 'A <b>b</b>') + '<div class="result x">ad</div>',
  };
  answer.body += block('https://c.test/?a=1&amp;b', 'C').repeat(9);
  // 3.7 is floored to 3, which takes the blocks A, the ad and the first C. The ad has no result
  // link and drops out, so two results remain. The provider is the keyless one although tavily is
  // set, as there is no key.
  const { isError, provider, results } = await search('tavily', null, { count: 3.7 });
  assert.deepEqual([isError, provider, results.length], [false, 'DuckDuckGo', 2]);
  assert.deepEqual(results[0], { title: 'A b', snippet: 'Some bold & more', url: 'https://a.test/b' });
  assert.equal(results[1].url, 'https://c.test/?a=1&b');
  assert.deepEqual([asked[0]!.path, asked[0]!.body], ['/html/', 'q=a+b']);
});

test('with a key its service is asked', async () => {
  answer = { body: JSON.stringify({ results: [{ title: 'T', content: 'S', url: 'U' }] }) };
  // 25 is above the maximum, so the request below asks for 10.
  assert.deepEqual((await search('tavily', 'k', { count: 25 })).results, [{ title: 'T', snippet: 'S', url: 'U' }]);
  const body = { api_key: 'k', query: 'a b', search_depth: 'basic', max_results: 10 };
  assert.deepEqual(JSON.parse(asked[0]!.body), body);
  answer = { body: JSON.stringify({ organic: [{ title: 'T', snippet: 'S', link: 'U', position: 1 }, {}] }) };
  // The empty entry stays in the list with empty strings. The count is a string, not a number, so
  // the default of 5 is sent.
  assert.equal((await search('serper', 'k', { count: '7' })).results[1].url, '');
  assert.deepEqual([asked[0]!.headers['x-api-key'], JSON.parse(asked[0]!.body).num], ['k', 5]);
});

for (const [name, given, details] of [
  ['a refused search', { status: 403, body: block('x', 'y') }, 'HTTP 403'],
  ['no JSON', { body: '<html>' }, /JSON/],
  ['no object', { body: '[]' }, 'Tavily response was not a JSON object'],
  ['no list', { body: '{}' }, 'Tavily response missing `results`'],
  ['another list', { body: '{"results":{}}' }, 'Tavily `results` was not an array'],
  [
    'a redirect, which would take the key along',
    { status: 307, body: '', headers: { location: '/x' } },
    /fetch failed/,
  ],
] as const) {
  test(`the search fails for ${name}`, async () => {
    answer = given;
    const result = await search('tavily', 'k');
    assert.equal(result.isError, true);
    if (typeof details === 'string') assert.equal(result.details, details);
    else assert.match(result.details, details);
    // One request and no more: the redirect was not followed, and no failure led to a second try
    // or to another service.
    assert.equal(asked.length, 1);
  });
}
