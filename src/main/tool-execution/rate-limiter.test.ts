/*
 * Runs the limiter on a clock set by hand, so that spending and refilling a bucket can be checked
 * without waiting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RateLimiter } from './rate-limiter.ts';

test("others' tools run in a burst, then once a second; the host's own are not counted", () => {
  let now = 0;
  const limiter = new RateLimiter(() => now);
  for (let call = 0; call < 60; call += 1) assert.equal(limiter.check('pan', 'medium').allowed, true);
  assert.deepEqual(limiter.check('pan', 'medium'), { allowed: false, remaining: 0 });
  assert.equal(limiter.check('zoom', 'medium').allowed, true);
  // One second gives back 60 × 1000 / 60000 = 1 token, which the next call spends at once, hence 0
  // remaining.
  now = 1000;
  assert.deepEqual(limiter.check('pan', 'medium'), { allowed: true, remaining: 0 });
  assert.deepEqual(limiter.check('pan', 'high'), { allowed: true, remaining: Infinity });
});
