/*
 * Checks that a limit of 64,001 without a route yields four English labels in rising order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reasoningLevelOptions } from './reasoning-level-options.ts';

test('reasoning levels carry their names', () => {
  const labels = reasoningLevelOptions(64_001).map(({ label }) => label);
  assert.deepEqual(labels, ['Low', 'Medium', 'High', 'Very high']);
});
