/*
 * Runs the web fetch tool against a small table of addresses and answers, so that no test touches
 * the network. The helper `browse` gives the tool a fetch and a host lookup of its own, parses the
 * JSON it returns and notes which addresses were asked, in order. `page` and `moved` make the
 * answers. The tests cover conversion and refusal of bodies, consent for single hops, private
 * addresses, a stopped call, and the origin under which an approval is remembered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_BODY_BYTES } from './read-limited-body.ts';
import { webFetchMemoryScope, webFetchTool } from './web-fetch.ts';

type Site = Record<string, () => Response>;

/**
 * Each call builds a fresh tool with its own `asked` list, so the tests share no state. `read`
 * puts `isError` next to the parsed output fields; without a given signal it uses one that never
 * aborts.
 */
function browse(site: Site, { authorize, signal }: { authorize?: (url: URL) => void; signal?: AbortSignal } = {}) {
  const asked: string[] = [];
  const fetchImpl = async (url: unknown) => {
    asked.push(String(url));
    // An address that is not in the table throws here, and the tool reports that as a failed read.
    return site[String(url)]!();
  };
  const tool = webFetchTool({
    fetchImpl,
    // Just `home.test` resolves to a private address; other hosts get a public one, so the private
    // network check lets them pass.
    resolveHost: async (host) => [host === 'home.test' ? '192.168.0.1' : '93.184.215.14'],
  });
  const read = async (url: string, input = {}) => {
    const { output, isError } = await tool.execute(
      { url, ...input },
      {
        cwd: '/',
        abortSignal: signal ?? new AbortController().signal,
        metadata: {},
        ...(authorize && { authorizeNetworkTarget: async (target: URL) => authorize(target) }),
      },
    );
    return { isError, ...JSON.parse(output) };
  };
  return { read, asked };
}

/**
 * Gives a function, not a Response, because a body can be read only once. A string goes in as
 * bytes, since Response would otherwise add a text/plain type by itself and the cases without a
 * type would test nothing.
 */
const page =
  (body: BodyInit | null, type?: string, init: ResponseInit = {}) =>
  () =>
    new Response(typeof body === 'string' ? Buffer.from(body) : body, {
      ...init,
      headers: { ...(type && { 'content-type': type }), ...(init.headers as object) },
    });
const moved = (location: string) => page(null, undefined, { status: 302, headers: { location } });
const url = 'https://a.test/x';

test('a page comes as Markdown, in its own characters, from where it was found', async () => {
  // These four bytes are 안녕 in EUC-KR; read as UTF-8 they would be broken characters.
  const korean = Buffer.from([0xbe, 0xc8, 0xb3, 0xe7]); // in the old encoding of such pages
  const html = Buffer.concat([Buffer.from('<meta charset=euc-kr><title>T</title><a href=y>'), korean]);
  // The link `y` must resolve against the address after the redirect: /z/ gives /z/y, where /x
  // would give /y.
  const { read } = browse({ [url]: moved('/z/'), 'https://a.test/z/': page(html, 'text/html') });
  assert.deepEqual(await read(url), {
    isError: false,
    url,
    finalUrl: 'https://a.test/z/',
    status: 200,
    contentType: 'text/html',
    format: 'markdown',
    content: 'Title: T\n\n[안녕](https://a.test/z/y)',
  });
});

for (const [name, answer, expected] of [
  ['text of an unknown type', page('plain'), { format: 'text', contentType: 'unknown', content: 'plain' }],
  ['HTML that says nothing of itself', page(' <!DOCTYPE  html><b>x', 'application/octet-stream'), { content: '**x**' }],
  ['an unknown character set', page('é', 'text/plain; charset=none-such'), { content: 'é' }],
  ['hidden characters', page('a\u202eb\u{e0041}\u0007c', 'text/plain'), { content: 'abc' }],
  ['a body at the limit', page(new Uint8Array(MAX_BODY_BYTES), 'text/plain'), { details: undefined }],
  ['a PDF file', page('%PDF-1.7'), { details: /pdf content \(no type given\)/ }],
  ['a picture', page('x', 'image/png'), { details: /binary content \(image\/png\)/ }],
  ['a missing page', page('<h1>Gone</h1>', 'text/html', { status: 404 }), { details: 'HTTP 404', excerpt: '# Gone' }],
  [
    'a long body',
    page(new Uint8Array(MAX_BODY_BYTES + 1), 'text/plain'),
    { details: /exceeds the \d+-byte body limit/ },
  ],
  [
    'a body that says it is long',
    page('x', 'text/plain', { headers: { 'content-length': '1e9' } }),
    { details: /body limit/ },
  ],
] as const) {
  test(`web_fetch reads ${name}`, async () => {
    const result = await browse({ [url]: answer }).read(url);
    for (const [field, value] of Object.entries(expected)) {
      if (value instanceof RegExp) assert.match(result[field], value);
      else assert.equal(result[field], value);
    }
    // A row expects failure exactly when it names a defined `details`. The body at the limit names
    // it as undefined, and so must succeed.
    assert.equal(result.isError, 'details' in expected && expected.details !== undefined);
  });
}

test('each hop is asked about, and the own network only when that was meant', async () => {
  const site = { [url]: moved('https://b.test/'), 'http://home.test/': page('home', 'text/plain') };
  const authorize = (target: URL) => {
    if (target.host === 'b.test') throw new Error('not there');
  };
  const { read, asked } = browse(site, { authorize });
  assert.equal((await read(url)).details, 'not there');
  // The refused hop must never reach the fetch, so the list holds the first address alone.
  assert.deepEqual(asked, [url]);
  assert.match((await read('http://home.test/')).details, /non-public address/);
  assert.equal((await read('http://home.test/', { allowPrivateNetwork: true })).content, 'home');
});

test('a stopped call stops reading', async () => {
  const stop = new AbortController();
  let isCancelled = false;
  // The stream never closes by itself. It aborts the call while the first chunk is being
  // delivered, so a reader that ignored the signal would not come to an end.
  const endless = new ReadableStream({
    pull(controller) {
      controller.enqueue(new Uint8Array(8));
      stop.abort(new Error('stopped'));
    },
    cancel: () => void (isCancelled = true),
  });
  const { read } = browse({ [url]: page(endless, 'text/plain') }, { signal: stop.signal });
  assert.equal((await read(url)).details, 'stopped');
  assert.equal(isCancelled, true);
});

test('an answer is remembered for one site', () => {
  for (const [input, origin] of [
    [{ url: 'https://A.test/x?y' }, 'https://a.test:443'],
    [{ url: 'https://a.test:443/' }, 'https://a.test:443'],
    [{ url: 'http://a.test/' }, 'http://a.test:80'],
    [{ url: 'http://a.test/', allowPrivateNetwork: true }, undefined],
    [{ url: 'ftp://a.test/' }, undefined],
    [{ url: 1 }, undefined],
  ] as const) {
    // Where no origin is expected, `origin &&` yields undefined, which is also what the function
    // answers for private, non-HTTP and non-string input.
    assert.deepEqual(webFetchMemoryScope(input), origin && { kind: 'origin', origin });
  }
});
