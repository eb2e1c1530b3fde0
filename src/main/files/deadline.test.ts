/*
 * Runs `runWithDeadline` through its endings and checks the result object each one gives: a value,
 * an error of the task, a deadline and an abort by the caller. The task's own rejection comes back
 * as a result too, so these calls are awaited without a catch.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runWithDeadline } from './deadline.ts';

const never = () => new Promise<never>(() => undefined);

test('the outcome of the task is passed on', async () => {
  // A delay of 1e12 is more than a Node timer can hold and would fire almost at once; it passes
  // because the delay is capped first.
  assert.deepEqual(await runWithDeadline(async () => 7, { deadlineMs: 1e12 }), { ok: true, value: 7 });
  const failure = new Error('mine');
  const failed = await runWithDeadline(() => Promise.reject(failure), { deadlineMs: 60_000 });
  assert.deepEqual(failed, { ok: false, reason: 'error', error: failure });
});

test('a deadline settles the call and aborts a task that ignores its signal', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let seen: AbortSignal | undefined;
  const result = await runWithDeadline(
    (signal) => {
      seen = signal;
      // The task starts from `setImmediate`, which is not mocked, so the timer is already set when
      // the clock moves by 20.
      context.mock.timers.tick(20);
      return never();
    },
    { deadlineMs: 20, createDeadlineError: (ms) => new Error(`late: ${ms}`) },
  );
  assert.ok(!result.ok && result.reason === 'deadline');
  assert.equal(result.error.message, 'late: 20');
  assert.equal(seen?.reason, result.error);
});

test('a caller who has left starts nothing', async () => {
  const task = () => assert.fail('started');
  const gone = new Error('gone');
  const before = await runWithDeadline(task, { deadlineMs: 60_000, callerAbortSignal: AbortSignal.abort(gone) });
  assert.deepEqual(before, { ok: false, reason: 'caller-abort', error: gone });

  const controller = new AbortController();
  const pending = runWithDeadline(task, { deadlineMs: 60_000, callerAbortSignal: controller.signal });
  // This comes before the `setImmediate` that would start the task. The reason is no Error, so a
  // general one takes its place.
  controller.abort('a text');
  const between = await pending;
  assert.ok(!between.ok && between.reason === 'caller-abort');
  assert.equal(between.error.message, 'caller aborted');
});
