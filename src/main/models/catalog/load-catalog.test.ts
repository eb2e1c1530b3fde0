/*
 * Checks how the catalogue is chosen at start and how its files on disk are read, refused and
 * pruned. The cases work on real files in fresh temporary folders, so none sees what another
 * wrote. Most use small catalogues built here that differ in fetch time; the last one reads the
 * snapshot in the resources folder instead.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readdir, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { installModelCatalog } from '../../../shared/models/catalog.ts';
import { llmVendorModelOptions } from '../../../shared/models/model-options.ts';
import { buildModelCatalog } from './build-catalog.ts';
import {
  pruneModelCatalogCache,
  readModelCatalogPointer,
  writeCachedCatalog,
  writeModelCatalogPointer,
} from './catalog-cache.ts';
import { canonicalCatalogJson, validateModelCatalog } from './catalog-document.ts';
import { loadBundledCatalog, loadModelCatalog } from './load-catalog.ts';
import { readModelCatalogFile } from './read-catalog-file.ts';

const folder = () => mkdtemp(join(tmpdir(), 'qor-catalog-'));
const checkedAt = '2026-01-01T00:00:00.000Z';

/**
 * The fetch time is part of the hashed content, so catalogues built for two different times also
 * differ in sha256 and in their file name in the cache.
 */
const catalogOf = (fetchedAt: string) =>
  buildModelCatalog(
    { openai: { models: { m: { id: 'm' } } } },
    { spdx: 'MIT' },
    {
      url: 'https://models.example.org',
      fetchedAt,
      rawSha256: '0'.repeat(64),
    },
  ).document;

const bundled = catalogOf('2026-02-01T00:00:00Z');

/**
 * A download needs both its file and the pointer to count as the one in force. The word "cached"
 * as a pin is replaced by the hash, which is known only once the document is built.
 */
async function load(cachedAt: string | undefined, pin?: string) {
  const dir = await folder();
  const cached = cachedAt ? catalogOf(cachedAt) : undefined;
  if (cached) {
    await writeCachedCatalog(dir, cached);
    await writeModelCatalogPointer(dir, { sha256: cached.sha256, checkedAt });
  }
  const env = { QOR_MODEL_CATALOG: pin === 'cached' ? cached?.sha256 : pin };
  return (await loadModelCatalog({ env, dir, loadBundled: async () => bundled })).origin;
}

// The built-in catalogue dates from 1 February, so these times fall before, on and after it. A tie
// goes to the download. The blank pin is trimmed to nothing and counts as none, and each of the
// last two pins picks the catalogue that would lose by date.
for (const [name, cachedAt, pin, origin] of [
  ['nothing is cached', undefined, undefined, 'bundled'],
  ['the download is older', '2026-01-31T00:00:00Z', ' ', 'bundled'],
  ['the download is of the same time', '2026-02-01T00:00:00Z', undefined, 'cache'],
  ['the built-in one is pinned', '2026-03-01T00:00:00Z', 'bundled', 'pinned'],
  ['a download is pinned by its hash', '2026-01-01T00:00:00Z', 'cached', 'pinned'],
] as const) {
  test(`the catalogue is "${origin}" when ${name}`, async () => {
    assert.equal(await load(cachedAt, pin), origin);
  });
}

test('a pin that cannot be honoured ends the start', async () => {
  await assert.rejects(load(undefined, 'models.json'), {
    message:
      'QOR_MODEL_CATALOG=models.json cannot be used: ' +
      'it must be bundled, the sha256 of a cached catalog, or an absolute path',
  });
  // Sixty-four hex digits pass as a hash, so this pin is looked up in the cache folder, which is
  // empty, rather than refused for its form.
  await assert.rejects(load(undefined, 'a'.repeat(64)), /cannot be used: ENOENT/);
});

test('a changed document is refused, and a damaged cache falls back to the built-in one', async () => {
  const changed = structuredClone(bundled);
  changed.providers.openai!.models.m!.toolCall = true;
  assert.throws(() => validateModelCatalog(changed), /content hashes to [0-9a-f]{64}, not its stated/);
  // The license is checked before the hash, so this fails on the license although the hash no
  // longer fits either.
  assert.throws(() => validateModelCatalog({ ...bundled, license: { spdx: 'X' } }), /missing its provenance, license/);

  const dir = await folder();
  // File name and pointer both carry the expected hash and only the content differs, so nothing
  // but hashing the content again can reveal the damage.
  await writeFile(join(dir, `${bundled.sha256}.json`), canonicalCatalogJson(changed));
  await writeModelCatalogPointer(dir, { sha256: bundled.sha256, checkedAt });
  const { origin } = await loadModelCatalog({ env: {}, dir, loadBundled: async () => bundled });
  assert.equal(origin, 'bundled');
});

test('a pointer is read strictly, without what it should not hold', async () => {
  const dir = await folder();
  assert.deepEqual(await readModelCatalogPointer(dir), { ok: false, reason: 'absent' });
  const pointer = { version: 1, sha256: bundled.sha256, checkedAt };
  for (const [text, expected] of [
    ['{', { ok: false, reason: 'pointer is not JSON' }],
    [JSON.stringify({ ...pointer, checkedAt: 'soon' }), { ok: false, reason: 'pointer is malformed' }],
    [JSON.stringify({ ...pointer, own: 1 }), { ok: true, value: pointer }],
  ] as const) {
    await writeFile(join(dir, 'current.json'), text);
    assert.deepEqual(await readModelCatalogPointer(dir), expected);
  }
});

test('a catalogue file is a plain file within its cap', async () => {
  const dir = await folder();
  const [file, link] = [join(dir, 'file'), join(dir, 'link')];
  await writeFile(file, 'four');
  await symlink(file, link);
  // The text is four bytes long: a cap of 4 still admits it and 3 does not. The link is read with
  // a cap of 9, so its refusal cannot come from the size.
  assert.equal(await readModelCatalogFile(file, 4), 'four');
  await assert.rejects(readModelCatalogFile(file, 3), { message: 'model catalog file exceeds the 3-byte cap' });
  await assert.rejects(readModelCatalogFile(link, 9), { message: 'model catalog file is not a regular file' });
});

test('five downloads stay: the current, the previous and the newest others', async () => {
  const dir = await folder();
  const names = Array.from({ length: 7 }, (_, index) => String(index).repeat(64));
  for (const [age, name] of names.entries()) {
    await writeFile(join(dir, `${name}.json`), '');
    // A higher digit means an older file: 0 has the time 1000 and 6 has 994. The current 5 and the
    // previous 6 are thus the oldest and stay only because they are named; 0, 1 and 2 fill the
    // other three places, and 3 and 4 go.
    await utimes(join(dir, `${name}.json`), 1000 - age, 1000 - age);
  }
  // The pointer is the newest file in the folder; if it were counted as a download, it would take
  // the place of 2.
  await writeFile(join(dir, 'current.json'), '');
  await pruneModelCatalogCache(dir, names[5]!, names[6]);
  const left = (await readdir(dir)).filter((name) => name !== 'current.json').map((name) => name.slice(0, 1));
  assert.equal(left.toSorted((a, b) => a.localeCompare(b)).join(''), '01256');
});

test('the catalogue that comes with the application offers models of every vendor of a new installation', async () => {
  // The options are read from the installed catalogue, so installing has to come first.
  installModelCatalog(await loadBundledCatalog(join(import.meta.dirname, '../../../../resources')));
  for (const vendor of ['claude', 'openai', 'gemini', 'openrouter'] as const) {
    assert.ok(llmVendorModelOptions(vendor).length > 5, vendor);
  }
});
