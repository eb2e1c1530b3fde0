/*
 * Pins down which characters each check reports and what a label keeps of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  displaySafeLabel,
  hasControlChars,
  hasInvisibleOrReorderingChars,
  hasNonWhitespaceControlChars,
} from './display-safe-text.ts';

// The three flags follow the order of the calls below. Tab, line feed and carriage return are the
// only controls excused; a vertical tab is not, though \s matches it.
for (const [name, text, control, nonWhitespaceControl, invisible] of [
  ['plain text', 'Größe 👍 한글', false, false, false],
  ['tab and line breaks', 'a\t\r\nb', true, false, false],
  ['vertical tab', '\u000B', true, true, true],
  ['C1 control', '\u0085', true, true, true],
  ['line separator', '\u2028', true, true, false],
  ['zero-width space', '\u200B', false, false, true],
  ['right-to-left override', '\u202E', false, false, true],
  ['byte-order mark', '\uFEFF', false, false, true],
  ['variation selector beyond the first plane', '\u{E0100}', false, false, true],
] as const) {
  test(`classes of ${name}`, () => {
    const classes = [hasControlChars(text), hasNonWhitespaceControlChars(text), hasInvisibleOrReorderingChars(text)];
    assert.deepEqual(classes, [control, nonWhitespaceControl, invisible]);
  });
}

test('a label shows what it says, on one line', () => {
  // Invisible characters go first and leave no gap; then the run of line break and tab becomes one
  // space, and the ends are trimmed.
  assert.equal(displaySafeLabel(' in\u202Evoi\u200Bce\r\n\t2 '), 'invoice 2');
  assert.equal(displaySafeLabel('invoice', 3), 'inv');
  assert.equal(displaySafeLabel('\u200B\u00AD'), '');
  assert.equal(displaySafeLabel(5), '');
});
