/*
 * Runs a real server on a free port and sends it raw request paths, judging by status alone that
 * bad ones are refused and that it still answers afterwards.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { get, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { serveDocuments } from './document-server.ts';

test('the application goes on serving its documents, and nothing else, whatever a site asks for', async (t) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'qor-documents-'));
  t.after(() => rm(folder, { recursive: true }));
  const root = path.join(folder, 'documents');
  // Lies beside the root, not in it, so a path that climbed out would find a file and answer 200.
  await writeFile(path.join(folder, 'secret.txt'), 'secret');
  const server = await serveDocuments({ root, name: 'Qor', version: '1.0.0' });
  t.after(() => server.close());

  const ask = async (address: string, host = 'qor.localhost') => {
    const request = get({ port: server.port, path: address, headers: { host }, agent: false });
    const [response] = (await once(request, 'response')) as [IncomingMessage];
    response.resume();
    return response.statusCode;
  };
  // The first two do not parse as URLs and get 403; "/%" fails to decode and "..%2f" decodes to a
  // path outside the root, both 404.
  for (const address of ['//', 'http://[', '/%', '/..%2fsecret.txt']) {
    assert.notEqual(await ask(address), 200, address);
  }
  // The blank page is built in memory, so 200 needs no root folder; the host name alone turns it
  // into 403.
  assert.deepEqual([await ask('/blank'), await ask('/blank', '127.0.0.1')], [200, 403]);
});
