/*
 * Checks day keys against UTC and local time, calendar steps and the bounds of ranges.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addDaysToDayKey, dayKeyOf, dayKeyRange, utcDayKey } from './day-key.ts';

// The local expectations below hold only in this zone.
process.env['TZ'] = 'America/New_York';

test('an instant belongs to a UTC day and to a local one', () => {
  // In New York this is still 22:30 on 7 March.
  const evening = Date.parse('2026-03-08T03:30:00Z');
  assert.equal(utcDayKey(evening), '2026-03-08');
  assert.equal(dayKeyOf(evening), '2026-03-07');
});

test('days are added on the calendar', () => {
  assert.equal(addDaysToDayKey('2028-02-28', 1), '2028-02-29');
  assert.equal(addDaysToDayKey('2026-01-01', -1), '2025-12-31');
});

test('a range covers whole local days, also the short one in spring', () => {
  // Clocks go forward that day, from UTC-5 to UTC-4, so the range is 23 hours long.
  assert.deepEqual(dayKeyRange('2026-03-08', '2026-03-08'), {
    start: Date.parse('2026-03-08T05:00:00Z'),
    end: Date.parse('2026-03-09T04:00:00Z'),
  });
  assert.deepEqual(dayKeyRange(), {});
  for (const wrong of ['2026-02-30', '2026-13-01', '2026-1-1', 'today', '']) assert.equal(dayKeyRange(wrong), null);
});
