/*
 * Plays stream frames into the store through a fake bridge and checks which replies it offers, how
 * long a dismissal lasts and when listeners are told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QorApi } from '../qor-api.ts';
import { SuggestedReplies } from './use-suggested-replies.ts';

type Frame = Parameters<Parameters<QorApi['onChatStream']>[0]>[0];

function followed() {
  const store = new SuggestedReplies();
  let subscriptions = 0;
  let send: Parameters<QorApi['onChatStream']>[0] = () => {};
  const api: Pick<QorApi, 'onChatStream'> = {
    onChatStream(handler) {
      subscriptions += 1;
      send = handler;
      return () => {};
    },
  };
  store.follow(api);
  // The second call must not subscribe again, or each frame would be handled twice.
  store.follow(api);
  assert.equal(subscriptions, 1);
  let told = 0;
  store.subscribe(() => (told += 1));
  const suggest = (reply: unknown) => send({ type: 'suggested_replies', reply } as Frame);
  return { store, suggest, send: (frame: object) => send(frame as Frame), told: () => told };
}

for (const [reply, isShown] of [
  [' Run the tests ', true],
  ['$HOME is wrong', true],
  ['$HOME=/tmp', false],
  [' /new', false],
  ['!rm -r .', false],
  ['  ', false],
  [undefined, false],
] as const) {
  test(`the reply ${JSON.stringify(reply)} is ${isShown ? 'offered as it came' : 'no suggestion'}`, () => {
    const { store, suggest } = followed();
    // A usable reply comes first, so that a refused one has to clear the text and cannot pass on
    // the empty starting state.
    suggest('an earlier one');
    suggest(reply);
    assert.deepEqual(store.getSnapshot(), { text: isShown ? reply : null, isDismissed: false });
  });
}

test('who waves a suggestion away sees none until the next message', () => {
  const { store, suggest, send, told } = followed();
  store.dismiss();
  // Nothing is on offer yet, so the dismissal is ignored and does not hide the reply that follows.
  assert.equal(told(), 0);
  suggest('one');
  store.dismiss();
  store.dismiss();
  // One call for the suggestion and one for its dismissal; the repeated dismissal changes nothing.
  assert.equal(told(), 2);
  send({ type: 'user_message' });
  assert.equal(store.getSnapshot().text, null);
  suggest('two');
  // The user's message removed the text but not the dismissal, which holds until it is cleared.
  assert.deepEqual(store.getSnapshot(), { text: 'two', isDismissed: true });
  store.clearDismissal();
  suggest('three');
  assert.deepEqual(store.getSnapshot(), { text: 'three', isDismissed: false });
  store.take();
  assert.equal(store.getSnapshot().text, null);
});
