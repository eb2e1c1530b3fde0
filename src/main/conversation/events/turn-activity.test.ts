/*
 * Checks how a conversation admits one activity at a time and in which order its end is announced,
 * and who may cancel a public turn. Most cases hold work open with a promise they resolve
 * themselves, then compare the recorded announcements with the expected order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Emitter } from '../../../shared/event.ts';
import { PublicTurnRegistry } from './public-turns.ts';
import { createTurnActivityTracker } from './turn-activity.ts';

const tracked = () => {
  const tracker = createTurnActivityTracker();
  // Both announcements go into one list, so the tests can check their order as well as their
  // number.
  const told: string[] = [];
  tracker.onTurnSettled(() => void told.push('settled'));
  tracker.onIdle(() => void told.push('idle'));
  return { tracker, told };
};

test('one turn or one change at a time; a refused turn runs nothing', async () => {
  const { tracker, told } = tracked();
  const finish = Promise.withResolvers<string>();
  const mutation = tracker.trackMutation(() => finish.promise);
  assert.ok(tracker.isBusy());
  // The refusal comes before the callback is run; had it run, assert.fail would reject with
  // another message.
  await assert.rejects(
    tracker.trackTurn(() => assert.fail()),
    { message: 'streaming-active' },
  );
  finish.resolve('done');
  assert.equal(await mutation, 'done');
  // A mutation announces idle alone, because "settled" is kept for turns.
  assert.deepEqual(told, ['idle']);
  assert.deepEqual([tracker.allocateStreamId(), tracker.allocateStreamId()], [1, 2]);
});

test('the end of a turn is told once the conversation is idle, and a failed turn frees it too', async () => {
  const { tracker, told } = tracked();
  const transition = new Emitter<void>();
  let isInTransition = false;
  tracker.bindSessionTransitionGuard(() => isInTransition, transition.event);
  const turn = tracker.trackTurn(async (signal) => {
    isInTransition = true;
    signal.throwIfAborted();
  });
  // The turn's callback starts a microtask later, so the signal is already aborted when it looks.
  tracker.abortActiveTurn();
  await assert.rejects(turn, { message: 'user cancelled turn' });
  // The turn is over, but the guard still reports a transition, so both announcements wait until
  // the transition event fires.
  assert.deepEqual(told, []);
  isInTransition = false;
  transition.fire();
  assert.deepEqual(told, ['settled', 'idle']);
  // Without an active turn this does nothing and must not throw.
  tracker.abortActiveTurn();
});

test('a listener that begins something keeps the conversation from being idle', async () => {
  const { tracker, told } = tracked();
  const next = Promise.withResolvers<void>();
  const release = tracker.onTurnSettled(() => {
    release();
    // Beginning a mutation while "settled" is being told makes the conversation busy again, so
    // "idle" is held back until that mutation ends, and "settled" is not repeated.
    tracker.trackMutation(() => next.promise);
  });
  await tracker.trackTurn(() => {});
  assert.deepEqual(told, ['settled']);
  next.resolve();
  await tracker.activeMutation();
  assert.deepEqual(told, ['settled', 'idle']);
});

test('a session change holds off everything and knows what it interrupted', async () => {
  const { tracker } = tracked();
  const turn = tracker.tryTrackTurn(() => 'text');
  const admission = tracker.beginSessionTransitionAdmission();
  // An admission may begin during a turn, and its owner is the very promise the caller got, so it
  // can be awaited.
  assert.equal(admission?.owner, turn);
  assert.equal(tracker.beginSessionTransitionAdmission(), null);
  await turn;
  // The turn has ended by now; the admission alone refuses the new one.
  assert.equal(
    tracker.tryTrackTurn(() => 'text'),
    null,
  );
  admission?.release();
  assert.equal(tracker.isBusy(), false);
});

test('only its owner cancels a public turn, and it ends with the standing of its owner', () => {
  const turns = new PublicTurnRegistry();
  const turn = { turnId: 't', actorId: 'phone', abortController: new AbortController(), isCurrent: () => true };
  assert.equal(turns.register({ ...turn, actorId: '' }), null);
  const held = turns.register(turn);
  assert.equal(turns.register(turn), null);
  assert.equal(turns.cancelOwned('phone', 'other'), 'not-active');
  assert.equal(turns.cancelOwned('laptop', 't'), 'not-owner');
  // The owner is still current, so the turn must survive this.
  turns.invalidateStale();
  assert.equal(turn.abortController.signal.aborted, false);
  assert.equal(turns.cancelOwned('phone', 't'), 'cancel-requested');
  assert.equal(turn.abortController.signal.reason.message, 'remote owner cancelled turn');
  assert.ok(turns.hasActiveTurn('t'));

  held?.complete();
  const abortController = new AbortController();
  const isCurrent = () => {
    throw new Error('the pairing cannot be read');
  };
  turns.register({ ...turn, abortController, isCurrent });
  // The second turn has the same id, so completing the first handle again must not remove it.
  held?.complete();
  assert.ok(turns.hasActiveTurn('t'), 'an old handle frees nothing');
  // An isCurrent that throws counts as no longer current, and the turn is aborted.
  turns.invalidateStale();
  assert.equal(abortController.signal.reason.message, 'remote paired share revoked');
});
