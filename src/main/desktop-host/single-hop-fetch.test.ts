/*
 * Sends requests through the single-hop fetch to a local server that records method, body and
 * content type once a body has arrived in full. The tests compare both the answer and this record,
 * which is emptied before each test, so a request that never left shows as an empty list. One
 * agent serves all tests and is destroyed before the server closes.
 */
import assert from 'node:assert/strict';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { text } from 'node:stream/consumers';
import { Agent } from 'undici';
import { desktopSingleHopFetch } from './single-hop-fetch.ts';

let requests: [string, string, string | undefined][] = [];
const agent = new Agent();
const send = desktopSingleHopFetch(agent);
const server = createServer((request: IncomingMessage, response) => {
  void text(request).then((body) => {
    requests.push([request.method ?? '', body, request.headers['content-type']]);
    // The location is relative, so the test can see that it comes back as a full address.
    if (request.url === '/moved') response.writeHead(302, { location: '/next', 'set-cookie': ['a=1', 'b=2'] });
    // The path /slow is recorded but never answered, which keeps a request pending until it is
    // aborted.
    if (request.url !== '/slow') response.end('body');
  });
});
let origin = '';

before(async () => {
  // Port 0 lets the system choose a free port, which is read back for the origin.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(async () => {
  await agent.destroy();
  server.close();
});
beforeEach(() => {
  requests = [];
});

test('a redirect is an answer without a body, and nothing is asked twice', async () => {
  const response = await send(`${origin}/moved`);
  assert.deepEqual([response.status, response.headers.get('location')], [302, `${origin}/next`]);
  assert.deepEqual(response.headers.getSetCookie(), ['a=1', 'b=2']);
  assert.deepEqual([response.body, requests.length], [null, 1]);
});

const stream = () => new Blob(['in ', 'pieces']).stream();
/**
 * Form fields are the one body here for which fetch may add a content type; the others must arrive
 * without one.
 */
const form = 'application/x-www-form-urlencoded;charset=UTF-8';
for (const [name, init, expected] of [
  ['a text', { body: '한글' }, ['POST', '한글', undefined]],
  ['bytes', { body: new Uint8Array([65, 66]) }, ['POST', 'AB', undefined]],
  ['form fields', { body: new URLSearchParams({ a: '1' }) }, ['POST', 'a=1', form]],
  ['a stream', { body: stream() }, ['POST', 'in pieces', undefined]],
] as const)
  test(`${name} is sent as it is`, async () => {
    // The method is given in lower case and must arrive as POST.
    const response = await send(`${origin}/`, { method: 'post', ...init });
    assert.equal(await response.text(), 'body');
    assert.deepEqual(requests, [expected]);
  });

test('no byte leaves when the last word is no', async () => {
  const no = new Error('the lease is over');
  const refused = send.sendWithHandoff(`${origin}/`, { method: 'POST', body: 'secret' }, () => {
    throw no;
  });
  // The very object that was thrown must come back, not an error of fetch that wraps it.
  await assert.rejects(refused, (error) => error === no);
  // This body is refused while the request is put together, before fetch is called.
  await assert.rejects(send(`${origin}/`, { method: 'POST', body: {} as BodyInit }), /unsupported body type/);
  assert.deepEqual(requests, []);
  let handoffs = 0;
  await send.sendWithHandoff(`${origin}/`, { method: 'POST', body: stream() }, () => {
    handoffs++;
  });
  assert.equal(handoffs, 1);
});

test('an abort ends the call before and during it', async () => {
  const expected = { name: 'AbortError', message: 'This operation was aborted' };
  await assert.rejects(send(origin, { signal: AbortSignal.abort() }), expected);
  const controller = new AbortController();
  // The handoff marks the moment when the connection is there. Waiting for setImmediate lets the
  // start of the request return first, so the abort meets a call that is under way.
  const waiting = send.sendWithHandoff(`${origin}/slow`, { signal: controller.signal }, () =>
    setImmediate(() => controller.abort()),
  );
  await assert.rejects(waiting, expected);
});
