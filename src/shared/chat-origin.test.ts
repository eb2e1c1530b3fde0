/*
 * Checks the proof of a user's gesture, first as a claim in a payload and then as a token, along
 * with the origins and ids that a chat message may carry. The claim is judged by its fields, the
 * token by the identity of the object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  hasUserKeyboardIntent,
  hasUserKeyboardIntentPayload,
  isChatSendInputOrigin,
  isChatSendRequestId,
  mintUserKeyboardIntent,
  spendUserKeyboardIntent,
} from './chat-origin.ts';

const intent = { inputOrigin: 'user-keyboard', userActivation: true };

test('a keyboard intent is exact', () => {
  for (const [value, accepted] of [
    [intent, true],
    [{ ...intent, extra: 1 }, true],
    [{ ...intent, userActivation: 'true' }, false],
    [{ ...intent, userActivation: 1 }, false],
    [{ ...intent, inputOrigin: 'queue-auto' }, false],
    [null, false],
  ] as const) {
    assert.equal(hasUserKeyboardIntent(value), accepted, JSON.stringify(value));
    assert.equal(hasUserKeyboardIntentPayload({ intent: value }), accepted);
  }
  // The bare claim is refused because the payload check looks for it under the key intent.
  assert.equal(hasUserKeyboardIntentPayload(intent), false);
});

test('a token authorises one step, once, and cannot be imitated', () => {
  const token = mintUserKeyboardIntent(intent);
  // Minted from the same claim, yet a separate object: spending the first token leaves this one
  // valid.
  const other = mintUserKeyboardIntent(intent);
  assert.equal(mintUserKeyboardIntent({ ...intent, userActivation: false }), undefined);
  // A clone has the same content but was never registered, and trying it does not use up the
  // original.
  assert.equal(spendUserKeyboardIntent(structuredClone(token)), false);
  // The array is evaluated from left to right, so the first call spends the token and the second
  // finds it gone.
  assert.deepEqual([spendUserKeyboardIntent(token), spendUserKeyboardIntent(token)], [true, false]);
  assert.equal(spendUserKeyboardIntent(other), true);
  assert.equal(spendUserKeyboardIntent(undefined), false);
});

test('what a chat message may claim as its origin and id', () => {
  for (const origin of ['user-keyboard', 'queue-auto', 'platform-bridge', 'plugin-prompt-emitted']) {
    assert.equal(isChatSendInputOrigin(origin), true, origin);
  }
  for (const origin of ['llm-tool-arg', 'agent-message', 'local-api', undefined]) {
    assert.equal(isChatSendInputOrigin(origin), false, origin);
  }
  for (const [id, accepted] of [
    ['x'.repeat(256), true],
    ['x'.repeat(257), false],
    ['', false],
    ['  ', false],
    [7, false],
  ] as const) {
    assert.equal(isChatSendRequestId(id), accepted);
  }
});
