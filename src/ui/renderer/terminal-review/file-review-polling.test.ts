/*
 * Checks how often the polling asks and which answers it lets through, with a bridge whose answers
 * the test releases by hand. The intervals run on mocked timers, so time moves only through tick.
 * The last test uses the review store alone and counts how often it tells its subscribers.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import type { TerminalFileReviewSnapshot } from '../../../contract/types/terminal.ts';
import type { TerminalSessionRef } from '../../../shared/terminal-session.ts';
import { type FileReviewBridge, FileReviewPolling } from './file-review-polling.ts';
import { TerminalFileReviews } from './terminal-file-reviews.ts';

// Only setInterval is mocked. settled needs the real setImmediate to let pending promises run.
beforeEach(() => mock.timers.enable({ apis: ['setInterval'] }));
afterEach(() => mock.timers.reset());

const session: TerminalSessionRef = { tabId: 't1', lane: 'manual', terminalSessionId: 'a' };
const settled = () => new Promise(setImmediate);
const snapshot = (...paths: string[]): TerminalFileReviewSnapshot => ({
  ...{ cwd: '/p', latestBlockId: 1, warnings: [] },
  files: paths.map((path) => ({ path, sessionIds: ['s1'], lastUsed: null })),
});

/**
 * Each question adds a resolver to asked, so its length is the number of questions so far. answer
 * settles the latest one, and an older one is settled through its index.
 */
function poll() {
  const reviews = new TerminalFileReviews();
  const asked: PromiseWithResolvers<never>[] = [];
  const bridge: FileReviewBridge = {
    listFileReviews: () => {
      const answer = Promise.withResolvers<never>();
      asked.push(answer);
      return answer.promise;
    },
  };
  const closed = new Set<string>();
  const polling = new FileReviewPolling({ reviews, isOpen: (tabId) => !closed.has(tabId) });
  const answer = async (result: unknown) => {
    asked.at(-1)!.resolve(result as never);
    await settled();
  };
  return { reviews, polling, bridge, asked, closed, answer };
}

// Watching asks at once. The refresh and the tick fall into that open question and together lead
// to one more, hence 2 after the first answer. A failed answer keeps the count of 2 files and only
// sets refreshFailed.
test('while a terminal is shown one question follows the other, never two at once', async () => {
  const { reviews, polling, bridge, asked, answer } = poll();
  const seen: TerminalFileReviewSnapshot[] = [];
  const { refresh, stop } = polling.watch(bridge, session, (now) => seen.push(now));
  refresh();
  mock.timers.tick(1500);
  assert.equal(asked.length, 1);
  await answer({ ok: true, snapshot: snapshot('/p/a', '/p/b') });
  assert.deepEqual([asked.length, seen.length, reviews.get('t1')?.changed], [2, 1, 2], 'asked again, once');
  await answer({ ok: false, error: 'odd' });
  const { changed, refreshFailed } = reviews.get('t1')!;
  assert.deepEqual([changed, refreshFailed], [2, true]);
  refresh();
  stop();
  await answer({ ok: true, snapshot: snapshot() });
  assert.equal(seen.length, 1, 'nothing arrives after the view has gone');
});

// The view asks once and leaves, so its late answer is dropped. Of the ticks at 1500 and 3000 the
// first asks and the second is skipped, which makes 2. The next tick asks the third question and
// the returning view the fourth. After closing, the next tick forgets the terminal without asking.
test('a hidden terminal is asked about until it is shown again or closed', async () => {
  const { reviews, polling, bridge, asked, closed, answer } = poll();
  polling.watch(bridge, session, () => {}).stop();
  await answer({ ok: true, snapshot: snapshot('/late') });
  mock.timers.tick(3000);
  assert.equal(asked.length, 2);
  await answer({ ok: true, snapshot: snapshot('/p/a') });
  assert.equal(reviews.get('t1')?.changed, 1);

  mock.timers.tick(1500);
  const { stop } = polling.watch(bridge, session, () => {});
  asked[2]!.resolve({ ok: true, snapshot: snapshot() } as never);
  await settled();
  assert.equal(reviews.get('t1')?.changed, 1, 'the view asks for itself now');
  stop();
  closed.add('t1');
  mock.timers.tick(4500);
  assert.deepEqual([asked.length, reviews.get('t1')], [4, undefined]);
});

test('what stays as it was is told to nobody', () => {
  const reviews = new TerminalFileReviews();
  let changes = 0;
  reviews.subscribe(() => (changes += 1));
  const now = snapshot('/p/a');
  reviews.recordSnapshot('t1', now);
  reviews.recordSnapshot('t1', now);
  assert.equal(changes, 1);
  reviews.requestReveal('t1', '/p/a');
  reviews.requestReveal('t1', '/p/a');
  // Two requests for the same path both notify, so 1 becomes 3; only an unchanged snapshot is
  // silent.
  assert.equal(changes, 3);
  const { token } = reviews.get('t1')!.reveal!;
  // A reveal can be taken once.
  assert.deepEqual([reviews.takeReveal(token), reviews.takeReveal(token)], [true, false]);
});
