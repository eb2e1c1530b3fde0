/*
 * Follows one small program from a published archive to the place it is run from. A local server
 * hands out the archive, fetchUv packs it into a resources folder, and locateUvExecutable unpacks
 * it from there as a packaged host does. The steps build on each other in one shared folder: first
 * the published digest is tested, then the installed copy, and last the packed one.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { resolveUvTarget, UV_TARGETS, type UvTarget } from '../../shared/uv-targets.ts';
import { configureHostResources } from '../composition/host-resources.ts';
import { sha256Hex } from '../files/digest.ts';
import { locateUvExecutable } from './uv-executable.ts';

interface FetchScript {
  fetchUv(target: UvTarget, release: object, resources: string): Promise<void>;
}
const script = new URL('../../../scripts/fetch-uv.mjs', import.meta.url).href;
/**
 * The script is imported by an address computed at run time, so its type comes from the cast
 * alone.
 */
const fetchUv: FetchScript['fetchUv'] = async (...given) => ((await import(script)) as FetchScript).fetchUv(...given);

const folder = mkdtempSync(join(tmpdir(), 'qor-uv-test-'));
after(() => rmSync(folder, { recursive: true }));

const target = resolveUvTarget('linux', 'x64');
/**
 * The test never runs this; it compares the bytes and the mode.
 */
const program = '#!/bin/sh\necho uv 1\n';

test('what an installer carries is what was published, and what runs is what the installer carried', async (t) => {
  mkdirSync(join(folder, 'uv-x'));
  writeFileSync(join(folder, 'uv-x', 'uv'), program);
  execFileSync('tar', ['-czf', join(folder, 'archive'), '-C', folder, 'uv-x']);
  const archive = readFileSync(join(folder, 'archive'));
  // Port 0 lets the system choose a free port, which is known only after the listening event. That
  // is why release, which reads the port, is called later.
  const server = createServer((_, response) => response.end(archive)).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const release = (digest: string) => ({
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    archives: Object.fromEntries(UV_TARGETS.map(({ archive: name }) => [name, digest])),
  });
  const resourcePath = join(folder, 'resources');
  await assert.rejects(fetchUv(target, release('0'.repeat(64)), resourcePath), /is not the published one/);
  await fetchUv(target, release(sha256Hex(archive)), resourcePath);

  configureHostResources({ resourcePath, isPackaged: true });
  const runtime = join(folder, 'runtime');
  const installed = locateUvExecutable(runtime);
  // The mask drops the file type bits from the mode and leaves the permissions, here read, write
  // and execute for the owner.
  assert.deepEqual([readFileSync(installed, 'utf8'), statSync(installed).mode & 0o777], [program, 0o700]);

  // An altered copy no longer has the digest it is filed under, so the next call must replace it
  // from the archive.
  writeFileSync(installed, 'exchanged');
  assert.equal(readFileSync(locateUvExecutable(runtime), 'utf8'), program);
  const packed = join(resourcePath, 'uv', target.dir, 'uv.gz');
  writeFileSync(packed, execFileSync('gzip', ['-c'], { input: 'exchanged' }));
  // Without this, the good copy from the step before would be returned and the exchanged archive
  // would never be read.
  rmSync(runtime, { recursive: true });
  assert.throws(() => locateUvExecutable(runtime), /packaged uv binary SHA mismatch/);
  // The digest is compared before a folder is made, so a refused archive leaves no trace.
  assert.deepEqual(readdirSync(folder).includes('runtime'), false);
});
