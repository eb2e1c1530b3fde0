/*
 * Checks that subscriptions are independent of each other, even when they share a function or end
 * during a fire.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Emitter } from './event.ts';

test('a listener may leave while the event is on its way, and one function may listen twice', () => {
  const emitter = new Emitter<number>();
  const heard: number[] = [];
  const listen = (value: number) => void heard.push(value);
  const leaveFirst = emitter.event((value) => {
    listen(value);
    leaveFirst();
  });
  const leaveSecond = emitter.event(listen);
  emitter.event(listen);
  emitter.fire(1);
  leaveSecond();
  emitter.fire(2);
  // All three hear 1; two have left before 2.
  assert.deepEqual(heard, [1, 1, 1, 2]);
});
