/*
 * Checks that cutting a long text into windows, or into a head and a tail, keeps surrogate pairs
 * whole and loses no count of what was left out. The first test reads windows in a chain, and the
 * table below it makes one preview test per row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildHeadTailPreview, isUnicodeBoundary, readBoundedTextWindow } from './text-window.ts';

test('windows cover a text without cutting a character', () => {
  const text = 'ab👍cd👍';
  const pieces: string[] = [];
  for (let next: number | null = 0; next !== null;) {
    const window = readBoundedTextWindow(text, next, 3);
    pieces.push(window.text);
    next = window.nextOffset;
  }
  // Three units from 0 would end inside the first emoji (units 2 and 3), so the window stops at 2
  // and the next one starts there.
  assert.deepEqual(pieces, ['ab', '👍c', 'd👍']);
  assert.deepEqual(readBoundedTextWindow('👍', 0, 1), {
    startOffset: 0,
    endOffset: 0,
    nextOffset: 0,
    hasMore: true,
    text: '',
  });
  assert.deepEqual(
    [-1, 0, 1, 2, 9].map((offset) => isUnicodeBoundary('👍', offset)),
    [true, true, false, true, true],
  );
});

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `line ${String(from + index).padStart(5)}`).join('\n');

// With emoji at both cuts, the head shrinks from 3 units to 2 and the tail may then take 4 of the
// 6.
for (const [name, text, maxChars, maxLines, head, tail] of [
  ['nothing wanted', 'abc', 0, 80, '', ''],
  ['a short text', 'a\nb\nc', 10, 3, 'a\nb\nc', ''],
  ['too many lines', lines(1, 100), 10_000, 80, lines(1, 40), lines(61, 100)],
  ['too many lines for an odd limit', 'a\nb\nc\nd', 100, 3, 'a\nb', 'd'],
  ['one line wanted', 'a\nb\nc', 100, 1, 'a', ''],
  ['too many characters', 'abcdefgh', 5, 80, 'abc', 'gh'],
  ['characters at both cuts', 'ab👍--👍yz', 6, 80, 'ab', '👍yz'],
  ['a long last line', `a\nb\nc\n${'x'.repeat(20)}`, 10, 4, 'a\nb', 'x'.repeat(7)],
] as const) {
  test(`head and tail of ${name}`, () => {
    const preview = buildHeadTailPreview(text, maxChars, maxLines);
    assert.deepEqual(preview, { head, tail, omittedChars: text.length - head.length - tail.length });
  });
}
