/*
 * Pins down what counts as a line and how many lines two texts differ by, including the case in
 * which the count is given up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { countLineChanges, countTextLines } from './line-changes.ts';

// `\r\n` is one break and a lone `\r` is another, so `\r\r\n` makes two lines. A break at the end
// opens no further line.
for (const [text, lines] of [
  ['', 0],
  ['a', 1],
  ['a\r\nb\rc\n', 3],
  ['\r\r\n', 2],
  ['a\n\nb', 3],
] as const) {
  test(`${JSON.stringify(text)} has ${lines} lines`, () => assert.equal(countTextLines(text), lines));
}

const long = Array.from({ length: 1_000 }, (_, line) => `line ${line}\n`);
// The line ending belongs to the line: adding the last `\n` to `a\nb` counts as one line removed
// and one added.
for (const [before, after, added, removed] of [
  ['a\nb\n', 'a\nc\n', 1, 1],
  ['a\nb\n', 'a\nb\nc\n', 1, 0],
  ['', 'a\nb\nc', 3, 0],
  ['a\nb', 'a\nb\n', 1, 1],
  ['a\r\nb', 'a\rb', 1, 1],
  ['a\ra\r\n', 'a\ra\r', 1, 1],
  ['x\na\nx\n', 'x\n', 0, 2],
  ['a\nb\nc\nd\n', 'b\nx\nd\na\n', 2, 2],
  [long.join(''), long.with(500, 'other\n').join(''), 1, 1],
] as const) {
  test(`${JSON.stringify(before.slice(0, 20))} to ${JSON.stringify(after.slice(0, 20))}`, () => {
    assert.deepEqual(countLineChanges(before, after), { added, removed, exact: true });
    assert.deepEqual(countLineChanges(after, before), { added: removed, removed: added, exact: true });
  });
}

test('texts with nothing in common are not counted when they are long', () => {
  const other = long.map((line) => `other ${line}`).join('');
  assert.deepEqual(countLineChanges(long.join(''), other), { added: 0, removed: 0, exact: false });
});
