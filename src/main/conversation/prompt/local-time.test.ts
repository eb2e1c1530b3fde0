/*
 * Checks `localTime` against fixed zones set through `TZ`, then against the zone that `Intl`
 * reports without it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localTime } from './local-time.ts';

test('the time of a turn is that of the zone the process runs in', (t) => {
  const { TZ } = process.env;
  t.after(() => {
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  // This is 12:04 in Seoul (+9:00), but 23:34 of the day before in St. John's (−3:30), so the
  // weekday must change too.
  const now = new Date('2027-01-03T03:04:00Z');
  for (const [zone, expected] of [
    ['Asia/Seoul', 'Sunday 2027-01-03 12:04 (Asia/Seoul)'],
    ['America/St_Johns', 'Saturday 2027-01-02 23:34 (America/St_Johns)'],
  ] as const) {
    process.env.TZ = zone;
    assert.equal(localTime(now), expected);
  }
  delete process.env.TZ;
  const zoneOf = (timeZone?: string) => new Intl.DateTimeFormat('en', { timeZone }).resolvedOptions().timeZone;
  const shown = /\((.+)\)$/.exec(localTime(now))?.[1];
  assert.equal(zoneOf(shown ?? 'none'), zoneOf()); // some zones have two names
});
