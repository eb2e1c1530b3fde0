import assert from 'node:assert/strict';
import { mkdtemp, readdir } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import type { ModelCatalog } from '../../../shared/models/catalog.ts';
import { buildModelCatalog } from './build-catalog.ts';
import { readCatalogInForce } from './catalog-cache.ts';
import { readCappedCatalogBody } from './download-body.ts';
import { CATALOG_REFRESH_WINDOW_MS, checkModelCatalogRefresh, type CatalogRefreshOptions } from './refresh-check.ts';

const url = 'https://models.example.org/all.json';
const published = { openai: { models: { a: { id: 'a' }, b: { id: 'b' } } } };
const reference: ModelCatalog = buildModelCatalog(
  published,
  { spdx: 'MIT' },
  {
    url,
    fetchedAt: '2026-01-01T00:00:00Z',
    rawSha256: '0'.repeat(64),
  },
).document;

/** A check whose requests reach the given server instead of the public address. */
async function checker(t: TestContext, answer: RequestListener) {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const dir = await mkdtemp(join(tmpdir(), 'qor-catalog-'));
  const local = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const check = (more: Partial<CatalogRefreshOptions> = {}) =>
    checkModelCatalogRefresh({
      dir,
      url,
      reference,
      resolveHost: async () => ['93.184.216.34'],
      fetchImpl: (_url, init) => fetch(local, init),
      ...more,
    });
  return { dir, check };
}

test('a download is kept, and asked for again only after a day and by its tag', async (t) => {
  const tags: unknown[] = [];
  const { dir, check } = await checker(t, (request, response) => {
    tags.push(request.headers['if-none-match']);
    if (request.headers['if-none-match']) response.writeHead(304).end();
    else response.setHeader('etag', '"1"').end(JSON.stringify(published));
  });
  const updated = await check();
  assert.equal(updated.status, 'updated');
  const inForce = await readCatalogInForce(dir);
  assert.ok(inForce.ok && inForce.value.document.providers.openai?.models.a);

  const later = () => Date.now() + CATALOG_REFRESH_WINDOW_MS + 1000;
  assert.equal((await check()).status, 'fresh');
  assert.equal((await check({ now: later })).status, 'not-modified');
  // the check of tomorrow is no reason to wait today
  assert.equal((await check({ force: true })).status, 'not-modified');
  assert.deepEqual(tags, [undefined, '"1"', '"1"']);
});

for (const [name, answer, reason] of [
  ['an error', (_request, response) => void response.writeHead(500).end(), `${url} answered 500`],
  ['"not modified" without a tag', (_request, response) => void response.writeHead(304).end(), `${url} answered 304`],
  ['text', (_request, response) => void response.end('<html>'), 'response is not JSON'],
  [
    'most models gone',
    (_request, response) => void response.end('{"openai":{"models":{}}}'),
    'refreshed catalog lists 0 models where the one in force lists 2',
  ],
] as [string, RequestListener, string][]) {
  test(`a service that answers with ${name} changes nothing and is left alone for a day`, async (t) => {
    const { dir, check } = await checker(t, answer);
    assert.deepEqual(await check(), { status: 'failed', reason });
    assert.equal((await check()).status, 'throttled');
    assert.equal((await readdir(dir)).length, 1);
  });
}

test('a body that never ends is given up', async (t) => {
  const { check } = await checker(t, (_request, response) => void response.write('{'));
  assert.deepEqual(await check({ timeoutMs: 200 }), {
    status: 'failed',
    reason: 'headers and body did not arrive within 200 ms',
  });
});

test('an abort ends the check', async (t) => {
  const abort = new AbortController();
  const { check } = await checker(t, () => abort.abort());
  assert.deepEqual(await check({ signal: abort.signal }), { status: 'failed', reason: 'aborted' });
});

test('too large a body is refused by what it says and by what it sends', async () => {
  const { signal } = new AbortController();
  const declared = new Response('{}', { headers: { 'content-length': '16777217' } });
  await assert.rejects(readCappedCatalogBody(declared, signal), /declares 16777217 bytes, over the 16777216-byte cap/);
  await assert.rejects(readCappedCatalogBody(new Response(new Uint8Array(16_777_217)), signal), /exceeds the 16777216/);
});
