/*
 * Drives the observation daemon with a mocked clock and looks at the batches that reach its
 * window. A shared setup registers a browser adapter and the target 'a'; the tests then publish,
 * tick and acknowledge by turns. They pin down how many events go out unacknowledged, what happens
 * to those that pile up, how snapshots replace each other, and how targets end.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { ObservationEvent, ObservedChange } from '../../shared/observation.ts';
import { ObservationCapacityError, ObservationDaemon } from './observation-daemon.ts';

const action = (n: number): ObservedChange => ({ kind: 'action', before: null, after: { n } });
const codeOf = ({ after }: ObservationEvent) => (after as { code?: string }).code;

function followed() {
  // Mocked before the daemon is made, so that its batches leave only when a test ticks.
  mock.timers.enable({ apis: ['setTimeout'] });
  const daemon = new ObservationDaemon();
  const batches: ObservationEvent[][] = [];
  // One flag for all registered targets: setting it to false takes the view away from each of
  // them.
  const view = { current: true };
  daemon.registerAdapter({ source: 'browser', dispose: () => undefined });
  const register = (id: string) =>
    daemon.registerTarget({
      ...{ target: { id, path: 'browser' }, sessionId: 's', source: 'browser', isCurrent: () => view.current },
      onEvents: (events) => void batches.push(events),
    });
  register('a');
  const publish = (count: number) => {
    for (let n = 1; n <= count; n += 1) daemon.publish('a', action(n));
  };
  const tick = () => mock.timers.tick(1);
  // With using, the real timers come back at the end of a test even if an assertion fails.
  return { daemon, batches, view, register, publish, tick, [Symbol.dispose]: () => mock.timers.reset() };
}

test('a window gets events in batches, and no more than it shows', () => {
  using world = followed();
  const { daemon, batches, publish, tick } = world;
  // Of 100 events only 64 go out, in two batches of 32; further ticks send nothing until some are
  // acknowledged.
  publish(100);
  for (let n = 0; n < 5; n += 1) tick();
  assert.deepEqual(
    batches.map(({ length }) => length),
    [32, 32],
  );
  assert.equal(daemon.acknowledge('a', 10).length, 10);
  // An acknowledgement behind the last one is harmless and frees nothing.
  assert.deepEqual(daemon.acknowledge('a', 5), []);
  tick();
  // Ten acknowledged events make room for ten more, so the batch ends at 64 + 10 = 74.
  assert.deepEqual([batches[2]?.length, batches[2]?.at(-1)?.seq], [10, 74]);
  // Event 75 is published but not yet sent, so it cannot have been seen.
  assert.throws(() => daemon.acknowledge('a', 75), /Invalid observation acknowledgement/);
});

test('a window that falls behind is told that something is missing', () => {
  using world = followed();
  // Too many to keep before the first tick: one event stands in for all 257 and takes the next
  // number, 258.
  world.publish(257);
  world.tick();
  assert.deepEqual(
    world.batches.map((events) => events.map((event) => [event.seq, codeOf(event)])),
    [[[258, 'resync-required']]],
  );
});

test('the last whole state replaces earlier ones, and the next waits until it is shown', () => {
  using world = followed();
  const { daemon, batches, tick } = world;
  const snapshot = (n: number) => daemon.publish('a', { kind: 'snapshot', before: null, after: { n } });
  snapshot(1);
  snapshot(2);
  tick();
  daemon.publish('a', action(3));
  snapshot(4);
  tick();
  tick();
  const seen = () => batches.flat().map(({ seq }) => seq);
  // Snapshot 1 was replaced before it was sent. Snapshot 4 waits although two ticks have passed,
  // because 2 and 3 are not yet acknowledged.
  assert.deepEqual(seen(), [2, 3]);
  daemon.acknowledge('a', 3);
  tick();
  assert.deepEqual(seen(), [2, 3, 4]);
  const huge = { kind: 'snapshot', before: null, after: 'x'.repeat(4_194_304) } as const;
  assert.throws(() => daemon.publish('a', huge), /snapshot limit/);
  // The refused snapshot used up no number, so this action follows 4 directly.
  assert.equal(daemon.publish('a', action(5)), 5);
});

test('a target ends with a word to its window, and with the view that shows it', () => {
  using world = followed();
  const { daemon, batches, view, publish, register } = world;
  publish(3);
  daemon.endTarget('a');
  // The three waiting events are not sent; the word that the target ended arrives alone and
  // without a tick.
  assert.deepEqual(batches.flat().map(codeOf), ['session-cleared']);
  assert.equal(daemon.publish('a', action(1)), undefined);
  register('b');
  view.current = false;
  // Publishing to a target whose view is gone gives undefined, as for one that was ended, and does
  // not throw.
  assert.equal(daemon.publish('b', action(1)), undefined);
  // Sixteen more targets are accepted, and the one after them is refused.
  for (let n = 0; n < 16; n += 1) register(`c${n}`);
  assert.throws(() => register('d'), ObservationCapacityError);
});
