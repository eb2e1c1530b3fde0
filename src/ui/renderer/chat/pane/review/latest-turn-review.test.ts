/*
 * Checks how the store orders its fetches, with a fake surface whose answers the test releases by
 * hand. `open` collects each request in `asked` together with the function that resolves it. After
 * an answer, `turn` waits for setImmediate so that the store has taken it in before the
 * assertions.
 */
import assert from 'node:assert/strict';
import { setImmediate as turn } from 'node:timers/promises';
import { test } from 'node:test';
import type { TurnReview } from '../../../../../contract/types/chat.ts';
import { LatestTurnReview } from './latest-turn-review.ts';

function open() {
  const asked: { sessionId: string; answer: (of?: string) => void }[] = [];
  const store = new LatestTurnReview({
    chatGetTurnReview: (sessionId) =>
      new Promise((resolve) => {
        // The turn id is made when answering, from the number of requests so far: t2 once two were
        // asked. `of` lets an answer name another conversation.
        const answer = (of = sessionId) =>
          resolve({ ok: true, review: { sessionId: of, turnId: `t${asked.length}`, workspaceRoot: '/w', files: [] } });
        asked.push({ sessionId, answer });
      }),
  });
  const shown = (): TurnReview | undefined => store.getSnapshot().review;
  return { store, asked, shown };
}
const idle = { sessionId: 's1', streaming: false, turnKey: 1 };

test('a running turn hides the review; the answer about an earlier turn is dropped', async () => {
  const { store, asked, shown } = open();
  store.follow(idle);
  store.follow({ ...idle, streaming: true });
  asked[0]!.answer();
  await turn();
  assert.equal(shown(), undefined);
  // The streaming turn asked for nothing, so this is the second request.
  store.follow({ ...idle, turnKey: 2 });
  asked[1]!.answer();
  await turn();
  assert.equal(shown()?.turnId, 't2');
});

test('refreshes during a fetch cause one more; a review of another conversation is none', async () => {
  const { store, asked, shown } = open();
  store.follow(idle);
  store.refresh();
  // Two refreshes only set one flag, hence one more request and not two.
  store.refresh();
  assert.equal(asked.length, 1);
  asked[0]!.answer();
  await turn();
  assert.equal(asked.length, 2);
  asked[1]!.answer('s2');
  await turn();
  assert.deepEqual([asked.length, shown(), store.getSnapshot().loading], [2, undefined, false]);
});
