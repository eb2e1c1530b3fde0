/*
 * Tests the reviewer's queue with a fake model that answers only when the test tells it to: the
 * order of calls, the deadline, aborts and the lack of a model. The helper records the calls it
 * gets and offers a promise for the next one. That promise has to be taken before the step that
 * sets off the call, or the test would wait for the call after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MemoryReviewerService, type OneShotReply } from './reviewer.ts';

function reviewerWith(deadlineMs?: number) {
  const calls: { prompt: string; answer: (text: string) => void; signal?: AbortSignal }[] = [];
  let heard = Promise.withResolvers<void>();
  const service = new MemoryReviewerService({
    deadlineMs,
    resolveActiveChatOneShot: () => (prompt, options) => {
      const { promise, resolve } = Promise.withResolvers<OneShotReply>();
      calls.push({ prompt, answer: (text) => resolve({ text, isCut: true }), signal: options.signal });
      heard.resolve();
      // Replaced at once, so that nextCall() from here on waits for a later call and not for the
      // one just heard.
      heard = Promise.withResolvers();
      return promise;
    },
  });
  return { service, calls, nextCall: () => heard.promise };
}

test('one model call runs at a time, and what somebody waits for goes before the rest', async () => {
  const { service, calls, nextCall } = reviewerWith();
  let called = nextCall();
  const first = service.review('consolidation', 'a');
  const background = service.review('preference', 'b');
  const leaving = new AbortController();
  const left = service.review('recap', 'c', { signal: leaving.signal });
  const foreground = service.reviewWithEnd('merge', 'd');
  // One running, 'a', and three queued: 'c' and 'd' in the foreground, 'b' in the background.
  assert.equal(service.pendingCount, 4);
  leaving.abort(new Error('left'));
  await assert.rejects(left, { message: 'left' });
  assert.equal(service.pendingCount, 3);

  for (const [index, text] of ['one', 'two', 'three'].entries()) {
    await called;
    assert.equal(calls.length, index + 1);
    // Taken before the answer, because the answer is what lets the queue start the next call.
    called = nextCall();
    calls[index]!.answer(text);
  }
  // 'd' was queued after 'b' but gets the second answer, since merge is a foreground task. Only
  // reviewWithEnd hands on isCut; review gives the bare text.
  assert.deepEqual(await Promise.all([first, foreground, background]), ['one', { text: 'two', isCut: true }, 'three']);
  assert.deepEqual(
    calls.map(({ prompt }) => prompt),
    ['a', 'd', 'b'],
  );
});

test('a model that never answers holds up nobody for longer than the deadline', async () => {
  const { service, calls } = reviewerWith(1_000);
  const silent = service.review('consolidation', 'a');
  const recapCaller = async (prompt: string) => `summary of ${prompt}`;
  const recap = service.review('recap', 'b', { recapCaller });
  await assert.rejects(silent, { code: 'memory-review-timeout' });
  // The recap has its own caller, so the silent call is the only one recorded here.
  assert.equal(calls[0]!.signal?.aborted, true);
  assert.equal(await recap, 'summary of b');
});

test('an abort frees the queue at once, and no model is an error', async () => {
  const { service, calls, nextCall } = reviewerWith();
  const called = nextCall();
  const leaving = new AbortController();
  const active = service.review('capture', 'a', { signal: leaving.signal });
  await called;
  const next = nextCall();
  const second = service.review('capture', 'b');
  leaving.abort(new Error('left'));
  await assert.rejects(active, { message: 'left' });
  // The second call starts although the first was never answered; the abort alone has freed the
  // queue.
  await next;
  calls[1]!.answer('heard');
  assert.equal(await second, 'heard');

  const none = new MemoryReviewerService({ resolveActiveChatOneShot: () => undefined });
  await assert.rejects(none.review('capture', 'a'), { code: 'memory-reviewer-unavailable' });
});
