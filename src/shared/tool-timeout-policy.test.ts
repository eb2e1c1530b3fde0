/*
 * Pins the arithmetic of the timeout helpers at their edges, then proves that the consistency
 * check refuses a table whose entries no longer fit together. The expected numbers come from the
 * live table, so changing a duration there can require changing them here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assertToolTimeoutPolicy,
  MAX_TIMER_DELAY_MS,
  normalizeShutdownCleanupTimeoutMs,
  resolveShellTimeoutMs,
  resolveSubAgentCeilingMs,
  resolveWorkloadBrokerExecutorCeilingMs,
  resolveWorkloadBrokerInvocationBudgetMs,
  TOOL_TIMEOUT_POLICY,
} from './tool-timeout-policy.ts';

test('composed budgets stay within what a timer accepts', () => {
  assert.equal(resolveShellTimeoutMs(120), 120_000);
  assert.equal(resolveShellTimeoutMs(0.0001), 1);
  // The cap and the grace add up to exactly the longest timer delay, so adding the grace later
  // cannot overflow it.
  assert.equal(resolveShellTimeoutMs(1e12) + TOOL_TIMEOUT_POLICY.shellCeilingGraceMs, MAX_TIMER_DELAY_MS);
  // 15,000 handshake + 105,000 effect + 15,000 transport + 30,000 after the effect + 1,000 guard =
  // 166,000.
  assert.equal(resolveWorkloadBrokerExecutorCeilingMs(105_000, 30_000), 166_000);
  assert.equal(resolveWorkloadBrokerExecutorCeilingMs(1e12), MAX_TIMER_DELAY_MS);
  // NaN counts as no rounds and 60.9 as 60, so both land on the floor of 600,000.
  for (const [rounds, ceiling] of [
    [Number.NaN, 600_000],
    [60.9, 600_000],
    [100, 1_000_000],
    [1e9, MAX_TIMER_DELAY_MS],
  ] as const) {
    assert.equal(resolveSubAgentCeilingMs(rounds), ceiling);
  }
});

test('durations that no timer can honour are refused', () => {
  for (const seconds of [0, -1, Number.POSITIVE_INFINITY, Number.NaN]) {
    assert.throws(() => resolveShellTimeoutMs(seconds), /positive finite/);
  }
  assert.throws(() => resolveWorkloadBrokerInvocationBudgetMs(0), /finite and non-negative/);
  assert.throws(() => resolveWorkloadBrokerInvocationBudgetMs(1, -1), /finite and non-negative/);
});

test('a shutdown timeout is a positive whole number of milliseconds or nothing', () => {
  // Text goes through Number, so exponent and hexadecimal forms count; 0.5 rounds down to 0 and is
  // therefore refused.
  for (const [value, expected] of [
    [' 90000 ', 90_000],
    ['1e3', 1000],
    ['0x10', 16],
    [1e20, MAX_TIMER_DELAY_MS],
    ['', undefined],
    ['abc', undefined],
    [0.5, undefined],
    [-5, undefined],
    [Number.POSITIVE_INFINITY, undefined],
    [true, undefined],
  ] as const) {
    assert.equal(normalizeShutdownCleanupTimeoutMs(value), expected, String(value));
  }
});

test('an edit that breaks a relation between entries stops the start', () => {
  // The checks run in order and stop at the first failure, so each edit must pass those before its
  // own. The waits of 120,000, 36,000 and 90,000 sit exactly on their limits and show that
  // equality is refused.
  for (const [edit, message] of [
    [{ shellDefaultMs: 120_500 }, /shellDefaultMs \(120500\) must be divisible by 1000/],
    [{ terminalRunWaitMaxMs: 120_000 }, /must stay below globalCeilingMs/],
    [{ subAgentCeilingFloorMs: 1 }, /must equal subAgentCeilingFloorMs \(1\)/],
    [{ shutdownCleanupMs: 36_000 }, /must strictly contain/],
    [{ workloadBrokerFileOperationMs: 90_000 }, /outside the global effect ceiling/],
    [{ shellCeilingGraceMs: 30_000 }, /shell ceiling grace/],
  ] as const) {
    assert.throws(() => assertToolTimeoutPolicy({ ...TOOL_TIMEOUT_POLICY, ...edit }), message);
  }
});
