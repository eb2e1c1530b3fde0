/*
 * Exercises the goal store against real session metadata: how queued changes follow one another,
 * how the round ceiling grows, and what remains after a failed save. `openGoals` builds a fresh
 * store for each test and gathers in `heard` what listeners are told.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { SessionGoal } from '../../shared/session-rows.ts';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { GOAL_ROUND_ALLOWANCE, goalsInMetadata, NoSessionGoalError, SessionGoalStore } from './session-goals.ts';
import { SessionStore } from './session-store.ts';

function openGoals(t: TestContext) {
  const sessions = new SessionStore({ home: temporaryHome(t) });
  const goals = new SessionGoalStore(goalsInMetadata(sessions));
  const heard: (SessionGoal | null)[] = [];
  // Registered first on purpose: `heard` fills only if a listener that throws stops neither the
  // change nor the listeners after it.
  goals.onChange(() => {
    throw new Error('a broken listener');
  });
  goals.onChange((_sessionId, goal) => void heard.push(goal));
  return { sessions, goals, heard };
}

test('a goal that is paused while its next turn begins stays paused', async (t) => {
  const { sessions, goals } = openGoals(t);
  await goals.set('s', ' Write the book ');
  // Not awaited, so the revival is queued behind a pause still under way. It then sees `paused`,
  // throws before saving, and the round stays 0.
  const pause = goals.pause('s');
  await assert.rejects(goals.recordRevival('s'), { code: 'session-goal-not-running' });
  await pause;
  // A second store has a cache of its own, so this reads what was written to disk.
  const { status, round, text } = new SessionGoalStore(goalsInMetadata(sessions)).get('s')!;
  assert.deepEqual([status, round, text], ['paused', 0, 'Write the book']);
});

test('a goal keeps its rounds under a new text, and gets more when it is resumed at its ceiling', async (t) => {
  const { goals } = openGoals(t);
  await goals.set('s', 'A');
  await goals.pause('s');
  // At round 0 of 10 there is room left, so resuming does not raise the ceiling.
  assert.equal((await goals.resume('s')).ceiling, GOAL_ROUND_ALLOWANCE);
  for (let round = 0; round < GOAL_ROUND_ALLOWANCE; round += 1) await goals.recordRevival('s');
  const renamed = await goals.set('s', 'B');
  assert.deepEqual([renamed.round, renamed.ceiling, renamed.text], [GOAL_ROUND_ALLOWANCE, GOAL_ROUND_ALLOWANCE, 'B']);
  // Round 10 has reached ceiling 10, so resuming grants 10 + 10 = 20.
  assert.equal((await goals.resume('s')).ceiling, 2 * GOAL_ROUND_ALLOWANCE);
});

test('what could not be saved did not happen', async (t) => {
  const { sessions, goals, heard } = openGoals(t);
  await assert.rejects(goals.pause('s'), NoSessionGoalError);
  await assert.rejects(goals.set('s', '  '), { code: 'goal-text-empty' });
  assert.equal(sessions.hasSessionMetadataFile('s'), false);
  await goals.set('s', 'A');
  t.mock.method(sessions, 'updateSessionMetadata', () => Promise.reject(new Error('disk full')));
  await assert.rejects(goals.complete('s'), /disk full/);
  // The cache is set after the save has succeeded, so the failed completion left the goal running.
  assert.equal(goals.get('s')?.status, 'running');
  t.mock.restoreAll();
  await goals.clear('s');
  assert.equal(goals.get('s'), null);
  assert.deepEqual(
    heard.map((goal) => goal?.status ?? null),
    ['running', null],
  );
  assert.deepEqual(sessions.loadSessionMetadata('s'), { sessionKind: 'main' });
});
