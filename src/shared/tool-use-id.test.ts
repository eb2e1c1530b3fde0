/*
 * Checks which values pass as tool-use ids, with one test per table row, and how the asserting
 * form reports a refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertValidToolUseId, isValidToolUseId } from './tool-use-id.ts';

// The limit counts UTF-8 bytes, not characters: 129 × "é" is only 129 units long but takes 258
// bytes.
for (const [name, value, valid] of [
  ['256 bytes', 'a'.repeat(256), true],
  ['257 bytes', 'a'.repeat(257), false],
  ['128 characters of two bytes', 'é'.repeat(128), true],
  ['129 characters of two bytes', 'é'.repeat(129), false],
  ['a zero-width space', 'a\u200B', true],
  ['a tab', 'a\t', false],
  ['a line separator', 'a\u2028', false],
  ['no text', '', false],
  ['a number', 7, false],
] as const) {
  test(`a tool-use id of ${name} is ${valid ? 'valid' : 'invalid'}`, () =>
    assert.equal(isValidToolUseId(value), valid));
}

test('an invalid id is named by its label', () => {
  assert.throws(() => assertValidToolUseId('', 'result id'), { name: 'TypeError', message: 'result id is invalid' });
});
