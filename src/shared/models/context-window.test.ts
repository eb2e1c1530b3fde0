/*
 * Checks the usable context and the preflight threshold together for a table of windows and prompt
 * caps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getPreflightThreshold, getUsableContext } from './context-window.ts';

// Caps of 0 and 1.5 are ignored. 32_000 has no reserve of its own, so max(-8_000, 25_600) applies.
for (const [window, cap, usable, threshold] of [
  [64_000, undefined, 37_000, 29_600],
  [128_000, 0, 98_000, 78_400],
  [200_000, 50_000, 50_000, 40_000],
  [1_000_000, 1.5, 960_000, 768_000],
  [32_000, undefined, 25_600, 20_480],
  [Number.NaN, undefined, 0, 0],
  [-1, 5, 0, 0],
] as const) {
  test(`a window of ${window} with a cap of ${cap} leaves ${usable}`, () => {
    assert.deepEqual([getUsableContext(window, cap), getPreflightThreshold(window, cap)], [usable, threshold]);
  });
}
