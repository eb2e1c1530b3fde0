/*
 * Drives the registration through a fake port that notes each call, with a plus for register, a
 * minus for unregister and an exclamation mark for a told failure, so the order of calls is
 * checked along with the status.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type GlobalShortcutPort, registerToggleWindowShortcut } from './toggle-window-shortcut.ts';

test('one key at most is held, and a key that cannot be had is told', () => {
  const calls: string[] = [];
  let answer: () => boolean = () => true;
  const port: GlobalShortcutPort = {
    register: (accelerator) => {
      calls.push(`+${accelerator}`);
      return answer();
    },
    unregister: (accelerator) => calls.push(`-${accelerator}`),
    onToggle: () => {},
    notifyFailure: (accelerator) => calls.push(`!${accelerator}`),
  };
  const set = (toggleWindow: string | null, enabled = true) =>
    registerToggleWindowShortcut({ enabled, toggleWindow }, port).status;

  // The steps build on each other, because the held key outlives each call.
  const outcomes = [
    set(null),
    set(' Alt+Q '),
    set('Alt+W'),
    set('CommandOrControl+C'), // belongs to copying, on every system
    set('Alt+'),
    set('Alt+Q'),
    set('Alt+Q', false),
  ];
  answer = () => false;
  outcomes.push(set('Alt+Q'));
  answer = () => {
    throw new Error('no desktop');
  };
  outcomes.push(set('Alt+Q'));
  assert.deepEqual(outcomes, [
    ...['no-accelerator', 'registered', 'registered', 'invalid', 'invalid', 'registered', 'disabled'],
    ...['conflict', 'conflict'],
  ]);
  // The spaces around the first key are gone, and a refused key gets no minus, since it was never
  // held.
  assert.deepEqual(calls, [
    ...['+Alt+Q', '-Alt+Q', '+Alt+W', '-Alt+W', '!CommandOrControl+C', '!Alt+', '+Alt+Q', '-Alt+Q'],
    ...['+Alt+Q', '!Alt+Q', '+Alt+Q', '!Alt+Q'],
  ]);
});
