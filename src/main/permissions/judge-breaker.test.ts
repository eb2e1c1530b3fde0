/*
 * Checks the breaker through its public methods: both ways in which it pauses, that repeated
 * invocations don't count, that a new turn clears it, and which input it rejects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { JudgeCircuitBreaker } from './judge-breaker.ts';

const record = (breaker: JudgeCircuitBreaker, calls: readonly [decision: string, invocationId: string][]) =>
  calls.map(([decision, invocationId]) => breaker.record('root', decision, invocationId));

test('three blocks in a row pause the automatic approval until the user speaks again', () => {
  const breaker = new JudgeCircuitBreaker();
  const calls: [string, string][] = [
    ['ask', 'a'],
    ['ask', 'a'], // the same call counts once
    ['allow', 'b'],
    ['deny', 'c'],
    ['allow', 'b'], // so does its allowance
    ['ask', 'd'],
    ['deny', 'e'],
    ['deny', 'f'],
  ];
  // The streak goes 1, 1, 0, 1, 1, 2, 3. The seventh call opens the pause and alone returns true;
  // the eighth finds it open and is not counted, so the total stays at 4.
  assert.deepEqual(record(breaker, calls), [false, false, false, false, false, false, true, false]);
  assert.equal(breaker.pauseReason('root'), 'consecutive');
  assert.deepEqual(breaker.snapshot('root'), { consecutive: 3, total: 4, open: true });
  assert.equal(breaker.isOpen('another'), false);
  breaker.beginTurn('root');
  assert.deepEqual(breaker.snapshot('root'), { consecutive: 0, total: 0, open: false });
});

test('the twentieth block pauses, whatever was allowed in between', () => {
  const breaker = new JudgeCircuitBreaker();
  // Each new allowance resets the streak, which never gets beyond 1, so only the total can open
  // the pause.
  const opened = Array.from({ length: 20 }, (_, at) => {
    breaker.record('root', 'allow', `allowed ${at}`);
    return breaker.record('root', 'deny', `denied ${at}`);
  });
  assert.deepEqual(opened, [...Array.from({ length: 19 }, () => false), true]);
  assert.equal(breaker.pauseReason('root'), 'total');
  assert.throws(() => new JudgeCircuitBreaker({ consecutive: 4, total: 20 }), /must be 3 consecutive or 20 total/);
  assert.throws(() => breaker.record('root', 'allow', ' '), /requires an invocation id/);
});
