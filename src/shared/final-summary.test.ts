/*
 * Checks that reading and stripping a routine's summary agree on which block counts as the final
 * one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { routineSummaryOf, stripRoutineSummary } from './final-summary.ts';

// `undefined` in the last column means that the text must come back unchanged.
for (const [name, text, summary, stripped] of [
  ['a final block', 'All well.\n<summary>Done</summary>\n', 'Done', 'All well.'],
  ['one inside an open code fence', '```\n<summary>Done</summary>', null, undefined],
  ['the headline of a folded section', '<details open>\n<summary>Done</summary>', null, undefined],
  ['one with text behind it', '<summary>Done</summary> and more', null, undefined],
  ['one that is not closed', 'Well. <summary>Do', null, undefined],
] as const) {
  test(`the summary of a routine: ${name}`, () => {
    assert.equal(routineSummaryOf(text), summary);
    assert.equal(stripRoutineSummary(text), stripped ?? text);
  });
}

// The same unclosed text is left alone in the table above, where `partial` is not set.
test('a summary that is still being written is hidden already', () => {
  assert.equal(stripRoutineSummary('Well. <summary>Do', { partial: true }), 'Well.');
});
