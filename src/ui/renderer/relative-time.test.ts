/*
 * Checks the steps from one unit to the next with a clock that stands still.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatRelativeTimeWith, type RelativeTimeLabels } from './relative-time.ts';

const labels: RelativeTimeLabels = {
  justNow: () => 'now',
  minutesAgo: (count) => `${count} min`,
  hoursAgo: (count) => `${count} h`,
  daysAgo: (count) => `${count} d`,
};
const HOUR = 3_600_000;

test('an age is told in its largest whole unit', (context) => {
  // With Date frozen, the age subtracted below is exactly the age that the function computes.
  context.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-05-05T12:00:00Z') });
  // A time ahead of the clock and 59 whole seconds both read as now. One minute short of a day is
  // 1439 minutes, which rounds down to 23 hours.
  for (const [age, text] of [
    [-1000, 'now'],
    [59_999, 'now'],
    [60_000, '1 min'],
    [24 * HOUR - 60_000, '23 h'],
    [24 * HOUR, '1 d'],
  ] as const) {
    assert.equal(formatRelativeTimeWith(Date.now() - age, labels), text);
  }
  assert.equal(
    formatRelativeTimeWith('2026-05-05T11:59:30Z', { ...labels, secondsAgo: (count) => `${count} s` }),
    '30 s',
  );
  assert.equal(formatRelativeTimeWith('yesterday', labels), '');
});
