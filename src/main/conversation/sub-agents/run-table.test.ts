/*
 * Checks the run table by itself, with no child behind it: which runs are forgotten once there are
 * too many, and which of two endings counts. The results are built from `failedResult`, and a
 * mocked clock gives the runs distinct times.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RunTable, TRACKED_RUNS } from './run-table.ts';
import { failedResult } from './turn-result.ts';

const done = (childSessionId: string) => ({
  ...failedResult(childSessionId, ''),
  ok: true,
  summary: 'ok',
  error: undefined,
});

// The clock moves before each change, since the table sorts by `updatedAt` and equal times would
// leave the order open.
test('of many runs the oldest settled ones are forgotten, under all of their ids', (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const table = new RunTable();
  const track = (n: number) => {
    t.mock.timers.tick(1);
    return table.trackRun({ childSessionId: `c${n}`, spawnId: `s${n}`, originSessionId: 'p', title: 't' });
  };
  track(0);
  const settled = Array.from({ length: TRACKED_RUNS }, (_, index) => track(index + 1));
  assert.equal(table.all().length, TRACKED_RUNS + 1); // those at work stay, however many they are
  for (const run of settled) {
    t.mock.timers.tick(1);
    table.finalizeRun(run, done(run.childSessionId));
  }
  // Tracking prunes, finalizing does not. Now there are 102 runs, two over the limit, so c1 and c2
  // go; c0 is older but still running.
  track(1_000);
  assert.equal(table.ofOrigin('p').length, TRACKED_RUNS);
  assert.deepEqual(
    ['c0', 's0', 'c1', 's1', 'c2', 's2', 'c3'].map((id) => table.get(id) !== undefined),
    [true, true, false, false, false, false, true],
  );
});

test('who ends a run first decides how it ended', () => {
  const table = new RunTable();
  const run = table.trackRun({ childSessionId: 'c', title: 't' });
  table.updateRun(run, { taskState: 'TASK_STATE_CANCELED', stopReason: 'interrupted' });
  table.finalizeRun(run, done('c'));
  assert.deepEqual([run.status, run.stopReason, run.terminalReportPublished], ['interrupted', 'interrupted', false]);

  // The new run takes over the id of the child, so one run is left.
  const next = table.trackRun({ childSessionId: 'c', spawnId: 's', title: 't' });
  table.finalizeRun(next, failedResult('c', 'broke \u001b[31mdown'));
  const { summary, error, status } = table.snapshotRun(table.get('c')!);
  assert.deepEqual([summary, error, status, table.all().length], [undefined, 'broke down', 'error', 1]);
});
