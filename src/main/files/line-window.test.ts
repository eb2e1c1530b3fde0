/*
 * Checks `readLineWindow` and `fileDigest` against the same idea of a line: LF, CR and CR LF each
 * end one, and an end at the very end of the file opens no further line. All cases rewrite one
 * shared file, so they depend on running one after another.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { fileDigest } from './file-digest.ts';
import { readLineWindow } from './line-window.ts';

const folder = mkdtempSync(join(tmpdir(), 'qor-lines-'));
after(() => rmSync(folder, { recursive: true }));
const path = join(folder, 'text');

// The offset counts from zero. The content keeps the line ends between its lines but not the one
// after the last, as in the first row, where the window stops before `c` and is therefore
// truncated.
for (const [text, offset, limit, lines, content, truncated] of [
  ['a\r\nb\rc', 0, 2, ['a', 'b'], 'a\r\nb', true],
  ['a\r\nb\rc', 1, 2, ['b', 'c'], 'b\rc', false],
  ['a\nb\n', 0, 2, ['a', 'b'], 'a\nb', false],
  ['a\n\n', 0, 5, ['a', ''], 'a\n', false],
  ['a\r', 0, 5, ['a'], 'a', false],
  ['a\nb', 5, 5, [], '', false],
  ['a', 0, 0, [], '', true],
  ['', 0, 5, [], '', false],
] as const) {
  test(`lines ${offset} to ${offset + limit} of ${JSON.stringify(text)}`, async () => {
    writeFileSync(path, text);
    assert.deepEqual(await readLineWindow(path, offset, limit), { lines, content, truncated });
  });
}

test('line ends and characters that lie across two reads count once', async () => {
  const chunk = 64 * 1024;
  // With reads of 64 KB, the CR is the last byte of the first and the LF opens the second. The
  // three-byte characters then run across a later edge.
  writeFileSync(path, `${'a'.repeat(chunk - 1)}\r\n${'한'.repeat(chunk)}\n`);
  const { lines } = await readLineWindow(path, 0, 9);
  assert.deepEqual(lines, ['a'.repeat(chunk - 1), '한'.repeat(chunk)]);
  assert.equal((await fileDigest(path)).lineCount, 2);
});

test('of an endless line only its beginning is held', async () => {
  writeFileSync(path, `${'a'.repeat(3_000_000)}\nb`);
  const { lines } = await readLineWindow(path, 0, 2);
  assert.deepEqual(
    lines.map(({ length }) => length),
    [1_000_000, 1],
  );
});

for (const [text, lineCount] of [
  ['a\r\nb', 2],
  ['a\n', 1],
  ['\r\r', 2],
  ['', 0],
] as const) {
  test(`the digest of ${JSON.stringify(text)}`, async () => {
    writeFileSync(path, text);
    const { sha256, ...rest } = await fileDigest(path);
    // The samples are plain ASCII, so their length in characters is also the size in bytes.
    assert.deepEqual(rest, { lineCount, size: text.length });
    assert.match(sha256, /^[0-9a-f]{64}$/);
  });
}
