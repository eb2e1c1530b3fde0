/*
 * Holds the channel tables, the lists of kinds, the public list and the gesture table against one
 * another. The first test is about names, the second about what the gesture table says of public
 * and external channels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as sisterTables from '../shared/ipc-channels.ts';
import {
  CHANNEL_GESTURE,
  CHANNELS,
  EXTERNAL_MUTATION_CHANNELS,
  isPublicChannel,
  PUBLIC_CHANNELS,
} from './app-contract.ts';
import * as kinds from './channel-kinds.ts';

const names = [...Object.values(CHANNELS), ...Object.values(sisterTables)].flatMap((group) =>
  Object.values<string>(group),
);

test('no two channels share a name, and every list names channels of the tables', () => {
  // A fixed total, so adding or removing a channel means changing this number too.
  assert.equal(names.length, 455);
  assert.equal(new Set(names).size, names.length);
  const listed = [...Object.values(kinds).flat(), ...PUBLIC_CHANNELS, ...Object.keys(CHANNEL_GESTURE)];
  assert.deepEqual(
    listed.filter((name) => !names.includes(name)),
    [],
  );
  // A name may stand in one list of kinds at most. Standing in none is fine, since such a channel
  // is a request.
  const oneKind = Object.values(kinds).flat();
  assert.equal(new Set(oneKind).size, oneKind.length);
});

test('a channel is public only when it needs no gesture, and an outside mutation always needs one', () => {
  const gestures = new Map<string, string>(Object.entries(CHANNEL_GESTURE));
  const free = [...gestures].filter(([, gesture]) => gesture === 'none').map(([name]) => name);
  // sort works in place and would throw on the frozen public list, hence the copy.
  assert.deepEqual(free.sort(), [...PUBLIC_CHANNELS].sort());
  assert.ok(EXTERNAL_MUTATION_CHANNELS.every((name) => gestures.get(name) === 'required' && !isPublicChannel(name)));
  for (const name of ['', 'qor:chat:no-such', 'toString', CHANNELS.app.relaunch])
    assert.equal(isPublicChannel(name), false);
});
