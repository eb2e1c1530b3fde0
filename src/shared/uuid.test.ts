/*
 * Runs the anchored pattern over one table, a test per row. Capitals pass; a version digit of 0 or
 * 9, a variant digit of c, braces and a trailing newline do not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { UUID_PATTERN } from './uuid.ts';

for (const [text, valid] of [
  ['F47AC10B-58CC-4372-A567-0E02B2C3D479', true],
  ['01890a5d-ac96-774b-bcce-b302099a8057', true],
  ['f47ac10b-58cc-0372-a567-0e02b2c3d479', false],
  ['f47ac10b-58cc-9372-a567-0e02b2c3d479', false],
  ['f47ac10b-58cc-4372-c567-0e02b2c3d479', false],
  ['{f47ac10b-58cc-4372-a567-0e02b2c3d479}', false],
  ['f47ac10b-58cc-4372-a567-0e02b2c3d479\n', false],
] as const) {
  test(`${JSON.stringify(text)} is ${valid ? 'an' : 'no'} identifier`, () =>
    assert.equal(UUID_PATTERN.test(text), valid));
}
