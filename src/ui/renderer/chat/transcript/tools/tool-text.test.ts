/*
 * Checks the pure functions that turn tool names, inputs and output into text, through tables
 * where one row becomes one test, and a last test of mixed values. Names go through the real `t`,
 * so a changed translation fails here as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../../i18n/runtime.ts';
import { cutMiddle, toolDisplayName } from './tool-names.ts';
import { formatByteSize, formatToolValue, liveOutputTail } from './tool-text.ts';

// `50%\r100%` leaves `100%`, as a carriage return drops what stood before it; blank lines at the
// end are cut before six are counted.
for (const [name, output, tail] of [
  ['a line that was written over', '50%\r100%\nnext\n\n\n', ['100%', 'next']],
  ['colours and titles', '\u001b[1;31mred\u001b[0m \u001b]0;title\u0007plain\r\n', ['red plain']],
  ['only the last six lines', '1\n2\n3\n4\n5\n6\n7', ['2', '3', '4', '5', '6', '7']],
  ['nothing yet', '\n \n', []],
] as const) {
  test(`live output: ${name}`, () => assert.deepEqual(liveOutputTail(output), tail));
}

for (const [name, input, text] of [
  ['read_file', {}, 'Read file'],
  ['skill_load', { skillName: ' pdf ' }, 'Load skill "pdf"'],
  ['skill_read', { skillName: 'pdf', resourcePath: 'a.md' }, 'Read a.md of skill "pdf"'],
  ['routine_schedule', { action: 'remove' }, 'Remove routine for this chat'],
  ['routine_schedule', { connectToThisChat: true }, 'Schedule routine for this chat'],
  ['routine_schedule', undefined, 'Schedule routine'],
  ['mail_search', { query: 'x' }, 'mail_search'],
] as const) {
  test(`the name of ${name} with ${JSON.stringify(input)}`, () => assert.equal(toolDisplayName(name, input, t), text));
}

test('values of every kind become text', () => {
  const circular: Record<string, unknown> = {};
  // JSON cannot hold an object that contains itself, so `JSON.stringify` throws and `String` takes
  // over.
  circular['self'] = circular;
  assert.equal(formatToolValue({ a: 1 }), '{\n  "a": 1\n}');
  assert.equal(formatToolValue(circular), '[object Object]');
  assert.equal(formatToolValue(undefined), 'undefined');
  // 1023 is still below the first step; 5,000,000 / 1024² is about 4.77 and rounds to 4.8.
  assert.deepEqual([0, 1023, 20_480, 5_000_000].map(formatByteSize), ['0 B', '1023 B', '20.0 KB', '4.8 MB']);
  // 6 characters from the start, the ellipsis and 13 from the end make 20.
  assert.equal(cutMiddle('src/'.repeat(30) + 'lock.ts', 20).length, 20);
  assert.ok(cutMiddle('src/'.repeat(30) + 'lock.ts', 20).endsWith('/lock.ts'));
});
