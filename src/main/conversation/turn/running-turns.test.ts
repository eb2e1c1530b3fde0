/*
 * Registers turns in the set the module shares, and checks how many a shutdown finds and whether
 * they settle in time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { abortRunningTurns, registerRunningTurn } from './running-turns.ts';

test('a shutdown interrupts every turn, and waits only as long as it may', async () => {
  assert.deepEqual(await abortRunningTurns(60_000), { turns: 0, settled: true });

  const obedient = Promise.withResolvers<void>();
  const stubborn = Promise.withResolvers<void>();
  // Its abort throws, which must not spare the next turn, and it stays unsettled, so the 20 ms run
  // out.
  registerRunningTurn({
    abort() {
      throw new Error('broken');
    },
    settled: stubborn.promise,
  });
  registerRunningTurn({ abort: (reason) => obedient.reject(reason), settled: obedient.promise });
  assert.deepEqual(await abortRunningTurns(20), { turns: 2, settled: false });

  // The rejected turn has left the set by now.
  const waiting = abortRunningTurns(60_000);
  stubborn.resolve();
  assert.deepEqual(await waiting, { turns: 1, settled: true });
});
