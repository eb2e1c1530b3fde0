/*
 * Runs readFilePreview against real files in a temporary folder, one test per table row, and
 * compares the whole answer. That folder is the only root; a second one outside it holds the
 * target of a link. A row without content writes nothing: its file is missing or was made
 * beforehand.
 */
import assert from 'node:assert/strict';
import { mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { readFilePreview } from './read-file-preview.ts';

/**
 * On macOS the temporary folder is reached through a link, so both paths are resolved before they
 * are compared with anything.
 */
const home = await realpath(await mkdtemp(join(tmpdir(), 'qor-preview-')));
const other = await realpath(await mkdtemp(join(tmpdir(), 'qor-elsewhere-')));
after(() => Promise.all([home, other].map((folder) => rm(folder, { recursive: true }))));

/**
 * The zero bytes at the end would make this a binary file if the image check did not come first.
 */
const png = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 0, 0]);
await writeFile(join(other, 'diary.txt'), 'mine');
await symlink(join(other, 'diary.txt'), join(home, 'link.txt'));

// With 5,001 lines the text is cut at the 5,000th line break, which is dropped too; with exactly
// 5,000 that break ends the text, so nothing is cut.
for (const [name, content, expected] of [
  ['a.ts', 'const a = 1;\n', { ok: true, text: 'const a = 1;\n' }],
  ['image-called.txt', png, { ok: true, dataUrl: `data:image/png;base64,${png.toString('base64')}` }],
  ['drawing.svg', '<svg/>', { ok: true, dataUrl: `data:image/svg+xml;base64,${btoa('<svg/>')}` }],
  ['tool.txt', Buffer.from([65, 0, 66]), { ok: false, error: 'binary-file' }],
  ['long.log', 'x\n'.repeat(5_001), { ok: true, text: 'x\n'.repeat(5_000).slice(0, -1), truncated: true }],
  ['just.log', 'x\n'.repeat(5_000), { ok: true, text: 'x\n'.repeat(5_000) }],
  ['huge.txt', 'x'.repeat(2_000_001), { ok: false, error: 'too-large' }],
  ['.env', 'KEY=1', { ok: false, error: 'sensitive-path' }],
  ['gone.txt', undefined, { ok: false, error: 'not-found' }],
  ['link.txt', undefined, { ok: false, error: 'path-not-allowed' }],
] as const) {
  test(`a window is shown ${name}, or told why not`, async () => {
    if (content !== undefined) await writeFile(join(home, name), content);
    assert.deepEqual(await readFilePreview(join(home, name), [home]), expected);
  });
}
