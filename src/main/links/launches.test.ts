/*
 * Plays both the running application and the later start in one process, talking over the real
 * launch address of a temporary home. The `claim` functions stand for the attempt to take the
 * home.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CodedError } from '../../shared/coded-error.ts';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { claimHomeOrHandOver, receiveLaunches } from './launches.ts';

/**
 * Fails with the one code that leads to a hand-over; other errors end the start.
 */
const busy = async (): Promise<object> => {
  throw new CodedError('host-already-running');
};

test('a later start hands its link to the application that runs, also one that begins to listen only now', async (t) => {
  temporaryHome(t);
  const launches: unknown[] = [];
  let attempts = 0;
  let running: Disposable | undefined;
  const claim = async () => {
    // The first hand-over finds nobody listening. The second claim opens the receiver before it
    // fails, so the next hand-over is taken.
    if (++attempts === 2) running = await receiveLaunches((link) => launches.push(link) > 0);
    return busy();
  };
  assert.equal(await claimHomeOrHandOver(claim, 'qor://install/plugin/my-tool@community'), undefined);
  // Sent as an empty text, which the receiver turns back into `undefined`.
  assert.equal(await claimHomeOrHandOver(busy, undefined), undefined);
  assert.deepEqual(launches, ['qor://install/plugin/my-tool@community', undefined]);
  running?.[Symbol.dispose]();
});

test('a start waits for an application that is closing, and fails where one runs that takes no launches', async (t) => {
  temporaryHome(t);
  let isClosed = false;
  using _running = await receiveLaunches(() => {
    isClosed = true;
    // Refusing the launch makes the later start wait and claim again, by which time the home is
    // free.
    return false;
  });
  const home = { path: 'home' };
  assert.equal(await claimHomeOrHandOver(async () => (isClosed ? home : busy()), undefined), home);
  // With a timeout of 0 the first refused hand-over already ends the waiting.
  await assert.rejects(claimHomeOrHandOver(busy, undefined, 0), { code: 'host-already-running' });
  await assert.rejects(
    claimHomeOrHandOver(() => Promise.reject(new Error('disk full')), undefined),
    /disk full/,
  );
});
