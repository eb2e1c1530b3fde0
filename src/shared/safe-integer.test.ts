/*
 * Checks the two integer guards side by side on one table, then the variant that throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isNonNegativeSafeInteger, isPositiveSafeInteger, requirePositiveInteger } from './safe-integer.ts';

// 2 ** 53 is the first whole number past the safe range, so it fails although it has no fraction;
// '5' fails because strings are not converted.
for (const [value, positive, nonNegative] of [
  [1, true, true],
  [0, false, true],
  [-1, false, false],
  [1.5, false, false],
  [2 ** 53, false, false],
  [Number.NaN, false, false],
  ['5', false, false],
] as const) {
  test(`${typeof value} ${value}`, () => {
    assert.deepEqual([isPositiveSafeInteger(value), isNonNegativeSafeInteger(value)], [positive, nonNegative]);
  });
}

test('a required integer is refused with the message of the caller', () => {
  assert.equal(requirePositiveInteger(3, 'no'), 3);
  assert.throws(() => requirePositiveInteger(-1, 'count must be positive'), {
    name: 'RangeError',
    message: 'count must be positive',
  });
});
