/*
 * Tests how long a tool may take and how a run under a ceiling ends: by its own result, its own
 * failure, the ceiling or a stop by the user. Real timers are used, so the waits are chosen
 * clearly longer or shorter than the ceilings around them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import {
  captureToolApprovalWait,
  isIssuedToolApprovalWait,
  resolveEffectiveCeilingMs,
  runWithCeiling,
  withToolApprovalWait,
} from './ceiling.ts';

// The plugin row shows the global ceiling, 120 000 ms. A builtin shell gets 31 000 ms of grace on
// top of the larger of that and its own time: 120 000 + 31 000 = 151 000, and 600 000 + 31 000 =
// 631 000. The last row is cut to the longest delay that a timer takes.
for (const [name, tool, input, expected] of [
  ['a shell with a short time', { source: 'builtin', category: 'shell' }, { timeoutSeconds: 10 }, 151_000],
  ['a shell with a long time', { source: 'builtin', category: 'shell' }, { timeoutSeconds: 600 }, 631_000],
  ['a shell that ends by its default', { source: 'builtin', category: 'shell' }, {}, 151_000],
  ['a plugin that calls itself a shell', { source: 'plugin', category: 'shell' }, { timeoutSeconds: 600 }, 120_000],
  [
    'a tool with a ceiling of its own',
    { source: 'builtin', category: 'read', resolveHostCeilingMs: () => 9e12 },
    {},
    2 ** 31 - 1,
  ],
] as const) {
  test(`${name} may take ${expected} ms`, () => assert.equal(resolveEffectiveCeilingMs(tool, input), expected));
}

/**
 * Never resolves, so a task that awaits it ends only through its signal.
 */
const untilAborted = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)));

test('a task that takes too long is answered at once, and what becomes of it can be awaited', async () => {
  const late = Promise.withResolvers<string>();
  const outcome = await runWithCeiling(() => late.promise, 500, undefined, 'slow');
  assert.ok(!outcome.ok && outcome.reason === 'ceiling');
  assert.equal(outcome.error.message, 'tool execution exceeded global ceiling (500ms): slow');
  // The task ignores its signal and succeeds after the ceiling; the settlement still reports that
  // success.
  late.resolve('done after all');
  assert.deepEqual(await outcome.settlement, { ok: true, value: 'done after all' });
});

// The wait of 300 ms is longer than both ceilings, 150 and 200. The test passes only if the one
// wait stops both clocks.
test('the time in which a person is asked counts for no enclosing call', async () => {
  const ask = () => withToolApprovalWait(() => wait(300, 'yes'));
  const outcome = await runWithCeiling(
    async () => {
      const inner = await runWithCeiling(ask, 150, undefined, 'inner');
      return inner.ok && inner.value;
    },
    200,
    undefined,
    'outer',
  );
  assert.deepEqual(outcome, { ok: true, value: 'yes' });
});

test('waits overlap: the clock runs again when the last one ends', async () => {
  const outcome = await runWithCeiling(
    async (signal) => {
      const pausing = captureToolApprovalWait();
      // After 10 ms one wait is still open and the clock stays stopped. After 150 ms none is, and
      // what is left of the 80 ms runs out while the task hangs.
      await Promise.all([pausing(() => wait(10)), pausing(() => wait(150))]);
      await untilAborted(signal);
    },
    80,
    undefined,
    'asker',
  );
  assert.ok(!outcome.ok && outcome.reason === 'ceiling');
  // Outside any call there are no clocks to stop, yet the wait counts as issued. A function that
  // merely behaves alike does not.
  assert.equal(isIssuedToolApprovalWait(captureToolApprovalWait()), true);
  assert.equal(
    isIssuedToolApprovalWait(async (run: () => unknown) => run()),
    false,
  );
});

test('what the user stopped does not start', async () => {
  let started = false;
  const start = async () => {
    started = true;
  };
  const before = await runWithCeiling(start, 1000, AbortSignal.abort('stopped'), 'tool');
  assert.ok(!before.ok && before.reason === 'user-abort' && before.error.message === 'stopped');

  const controller = new AbortController();
  const run = runWithCeiling(start, 1000, controller.signal, 'tool');
  // Comes in the same step as the call, before the task's first turn.
  controller.abort(new Error('stopped in time'));
  const outcome = await run;
  assert.ok(!outcome.ok && outcome.reason === 'user-abort' && outcome.error.message === 'stopped in time');
  // Only when the settlement is in can the task no longer start, so the check below would prove
  // nothing without it.
  await outcome.settlement;
  assert.equal(started, false);
});

test('the failure of a task is its own', async () => {
  const outcome = await runWithCeiling(() => Promise.reject(new TypeError('broken')), 1000, undefined, 'tool');
  assert.ok(!outcome.ok && outcome.reason === 'error' && outcome.error instanceof TypeError);
});
