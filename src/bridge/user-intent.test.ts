/*
 * Follows keyboard intent tokens through a mocked clock, then tries inputs that must yield no
 * proof. In the first test the order of steps matters: three tokens share one expiry, and two
 * ticks bring the clock first to just before it and then exactly onto it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUserActivation } from '../../test/fake-host.ts';
import {
  captureUserKeyboardIntent,
  consumeUserKeyboardIntent,
  ipcUserKeyboardIntent,
  USER_KEYBOARD_INTENT_TTL_MS,
} from './user-intent.ts';

test('a token proves one gesture, once, while it is fresh', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  setUserActivation(true);
  const [spent, late, kept] = [captureUserKeyboardIntent(), captureUserKeyboardIntent(), captureUserKeyboardIntent()];
  assert.deepEqual([consumeUserKeyboardIntent(spent), consumeUserKeyboardIntent(spent)], [true, false]);

  // The origin is checked before the token is looked up, so this refusal leaves the token in place
  // for the next assertion.
  assert.equal(consumeUserKeyboardIntent({ ...kept, inputOrigin: 'queue-auto' }), false);
  // The tokens expire at 1,005,000 and the clock now reads 1,004,999, the last millisecond in
  // which they count.
  t.mock.timers.tick(USER_KEYBOARD_INTENT_TTL_MS - 1);
  assert.equal(consumeUserKeyboardIntent(kept), true, 'a record of another origin must not spend the token');
  const fresh = captureUserKeyboardIntent();
  t.mock.timers.tick(1);
  assert.equal(consumeUserKeyboardIntent(late), false);
  captureUserKeyboardIntent(); // removes what has expired, and nothing else
  assert.equal(consumeUserKeyboardIntent(fresh), true);
});

test('without a gesture there is no proof, whatever the page hands over', () => {
  setUserActivation(false);
  const empty = captureUserKeyboardIntent();
  assert.deepEqual(empty, { inputOrigin: 'user-keyboard', token: '' });
  const foreign = { inputOrigin: 'user-keyboard', token: crypto.randomUUID() };
  // The foreign token is well formed but was never registered; the last entry fails because its
  // token is no string.
  for (const intent of [empty, foreign, undefined, null, 'user-keyboard', { ...foreign, token: 7 }]) {
    assert.equal(consumeUserKeyboardIntent(intent), false);
  }
  assert.equal(ipcUserKeyboardIntent().userActivation, false);
  setUserActivation(true);
  assert.equal(ipcUserKeyboardIntent().userActivation, true);
});
