/*
 * Runs LayoutLeases against a fake that logs each wake and sleep order in place of a real window.
 * `leases` builds a fresh set with a wake limit of 100 ms and an idle time of a minute, so a sleep
 * order within a test comes from eviction or an abort, not from the idle timer. `act` runs one
 * action, whose parts each test replaces to hold it up, stop it or leave its page undrawn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testGuest } from '../tabs/tab-authority.fixture.ts';
import { LayoutLeases } from './layout-leases.ts';

const never = () => new Promise<boolean>(() => {});

function leases(wakes = true) {
  const orders: string[] = [];
  const layout = new LayoutLeases(
    (id, awake) => {
      orders.push(`${awake ? 'wake' : 'sleep'} ${id}`);
      return wakes;
    },
    { wakeMs: 100, idleMs: 60_000 },
  );
  const { signal } = new AbortController();
  const act = (guest = testGuest(), more: Partial<Parameters<typeof layout.run<string>>[0]> = {}) =>
    layout.run({ guest, signal, laidOut: async () => true, run: async () => 'done', ...more });
  return { act, orders };
}

test('a tab stays laid out for the next action, until another one needs its place', async () => {
  const { act, orders } = leases();
  const guests = Array.from({ length: 5 }, () => testGuest());
  const [first] = guests;
  await act(first);
  await act(first);
  // One order for two actions: the second found the lease of the first still there.
  assert.deepEqual(orders, [`wake ${first?.id}`]);

  const ends = Promise.withResolvers<string>();
  // The first tab and three of these fill the four places; the fourth of these then evicts the
  // first, which is idle.
  const running = guests.slice(1).map((guest) => act(guest, { run: () => ends.promise }));
  await new Promise(setImmediate);
  assert.ok(orders.includes(`sleep ${first?.id}`));
  // All four places are now in use, so there is nothing to evict.
  await assert.rejects(act(), { code: 'browser-layout-busy' });
  ends.resolve('done');
  assert.deepEqual(await Promise.all(running), Array(4).fill('done'));
});

test('a tab that draws nothing is refused in time, unless its page is only read', async () => {
  const { act, orders } = leases();
  const guest = testGuest();
  await assert.rejects(act(guest, { laidOut: never }), {
    code: 'tab-not-laid-out',
    message: 'the tab is not laid out; show the tab and retry',
  });
  // A blind action waits a tenth of the limit, 10 ms here, then runs although nothing was drawn.
  assert.equal(await act(guest, { laidOut: never, isBlind: true }), 'done');
  // The refused action left its lease idle, so the blind one woke nothing anew.
  assert.deepEqual(orders, [`wake ${guest.id}`]);

  const closed = testGuest();
  closed.end();
  await assert.rejects(act(closed), { code: 'tab-gone' });
  const users = leases(false); // nobody wakes a tab of the user
  assert.equal(await users.act(), 'done');
  await assert.rejects(users.act(testGuest(), { laidOut: never }), /reopen its conversation/);
});

test('an action that is stopped lets its tab sleep at once', async () => {
  const { act, orders } = leases();
  const guest = testGuest();
  const stop = new AbortController();
  const run = async () => {
    stop.abort(new Error('stopped'));
    throw stop.signal.reason;
  };
  await assert.rejects(act(guest, { signal: stop.signal, run }), /stopped/);
  // With the signal aborted, sleep follows directly and no idle timer is set.
  assert.deepEqual(orders, [`wake ${guest.id}`, `sleep ${guest.id}`]);
});
