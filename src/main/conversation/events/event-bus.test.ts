/*
 * Pins down what readers of the event bus can rely on: cursors that count up per session, an
 * honest answer about missed events, delivery in order, and refusal of requests that make no
 * sense. Small limits make sessions fall out after a few posts, so the expected cursors can be
 * worked out by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachLogTarget } from '../../logging/logger.ts';
import { ConversationEventBus, type ConversationEvent } from './event-bus.ts';

attachLogTarget({ write: () => {} }); // readers fail here on purpose

const busWith = (options = {}) => new ConversationEventBus<{ n: number }>(options);
/**
 * An undefined `replay` falls back to the bus default, so events are kept unless a test passes
 * false.
 */
const post = (bus: ReturnType<typeof busWith>, sessionId: string, n = 0, replay?: boolean) =>
  bus.publish({ sessionId, channel: 'c', payload: { n }, replay }).cursor;

test('a reader catches up from its cursor, or learns that it missed something', () => {
  const bus = busWith();
  for (let n = 1; n <= 300; n += 1) assert.equal(post(bus, 's', n), n);
  // With 300 events and room for 256, cursors 45 to 300 remain and 44 is the newest one lost. A
  // reader at 44 therefore misses nothing, while one at 43 does. 301 was not given out yet, so it
  // cannot be trusted either.
  for (const [afterCursor, snapshotRequired, first, count] of [
    [undefined, false, 45, 256],
    [10, true, 45, 256],
    [43, true, 45, 256],
    [44, false, 45, 256],
    [299, false, 300, 1],
    [300, false, undefined, 0],
    [301, true, undefined, 0],
  ] as const) {
    const read = bus.read('s', { afterCursor });
    assert.deepEqual(
      [read.snapshotRequired, read.events[0]?.cursor, read.events.length],
      [snapshotRequired, first, count],
    );
  }
});

test('events that were not kept count as missed', () => {
  const bus = busWith();
  post(bus, 's');
  post(bus, 's', 0, false);
  post(bus, 's');
  // The ring holds 1 and 3. A reader at 1 has not seen 2, but a reader at 2 needs just 3.
  assert.equal(bus.read('s', { afterCursor: 1 }).snapshotRequired, true);
  assert.equal(bus.read('s', { afterCursor: 2 }).snapshotRequired, false);
});

test('a session that was let go goes on counting, and never below a cursor that was given out', () => {
  const bus = busWith({ maxTrackedSessions: 2 });
  const follower = bus.subscribe(() => {}, { sessionId: 'followed' });
  for (const id of ['followed', 'a', 'a', 'b']) post(bus, id); // three tracked, one too many: 'a' goes
  assert.deepEqual(bus.read('a', { afterCursor: 1 }), {
    sessionId: 'a',
    afterCursor: 1,
    oldestRetainedCursor: null,
    latestCursor: 2,
    snapshotRequired: true,
    events: [],
  });
  assert.equal(post(bus, 'a'), 3);
  assert.equal(bus.read('a', { afterCursor: 1 }).snapshotRequired, true);
  assert.equal(bus.read('followed').events.length, 1);

  for (const id of ['c', 'd', 'e']) post(bus, id); // even the memory of 'b' is gone now
  // Even cursor 0 needs a snapshot now, because the bus can no longer tell whether 'b' ever had
  // events.
  assert.equal(bus.read('b', { afterCursor: 0 }).snapshotRequired, true);
  // Eight events were published before this one (five up to the second round of 'a', then 'c', 'd'
  // and 'e'), so 'b' resumes at 9.
  assert.equal(post(bus, 'b'), 9);
  follower.unsubscribe();
  assert.equal(bus.subscriberCount(), 0);
});

test('each reader sees events in order, whatever listeners do', () => {
  const bus = busWith();
  post(bus, 's', 1);
  const seen: number[] = [];
  const { unsubscribe } = bus.subscribe(
    ({ payload }: ConversationEvent<{ n: number }>) => {
      // Published while event 1 is still being handled. Were it delivered at once, `seen` would
      // begin with 2.
      if (payload.n === 1) post(bus, 's', 2);
      seen.push(payload.n);
      assert.throws(() => (payload.n = 9), TypeError);
      throw new Error('a reader failed');
    },
    { sessionId: 's', replay: 'available' },
  );
  post(bus, 's', 3);
  post(bus, 'other', 4);
  unsubscribe();
  post(bus, 's', 5);
  assert.deepEqual(seen, [1, 2, 3]);
});

test('refuses what it cannot follow', () => {
  const bus = busWith();
  const listener = () => {};
  assert.throws(() => bus.subscribe(null as never), { message: 'Conversation event listener must be a function.' });
  assert.throws(() => bus.subscribe(listener, { afterCursor: 1 }), { message: 'afterCursor requires a sessionId.' });
  assert.throws(() => bus.subscribe(listener, { replay: 'available' }), { message: 'Replay requires a sessionId.' });
  assert.throws(() => post(busWith({ now: () => NaN }), 's'), RangeError);
});
