/*
 * Runs the registry against one shared state object and counted listeners, to pin down which
 * publishes wake which readers and what a kept snapshot does once its chat is gone. A data field
 * counts as changed only where a test replaces it, since spreading the shared state keeps the same
 * references.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { ChatGroupRegistry } from './chat-group-registry.ts';
import type { ChatGroupState } from './chat-group-state.ts';

const none = () => {};
const state: ChatGroupState = {
  entries: [],
  streaming: false,
  askQuestions: [],
  childSessionIds: [],
  sideChat: null,
  currentSessionId: 's1',
  hidden: false,
  paneHidden: false,
  currentSessionProject: {},
  resolveAskQuestion: none,
  applyLoadedSession: none,
  applyInitialSession: none,
  clearForNewChat: none,
  resetForNewSession: none,
  restoreSubAgentSpawns: none,
  ask: async () => {},
  loadSession: async () => true,
  prefillComposer: none,
  stageAppMessage: none,
  appendSystemEntry: none,
  startNewChat: async () => true,
};

test('readers hear only of what they read, and always reach the latest actions', () => {
  const registry = new ChatGroupRegistry();
  registry.publish('main', state);
  const group = mock.fn();
  const tiles = mock.fn();
  registry.subscribe('main', group);
  const stopTiles = registry.subscribeTiles(tiles);
  const heard = () => [group.mock.callCount(), tiles.mock.callCount()];
  const snapshot = registry.read('main');
  const tileList = registry.readTiles();

  // Only an action differs, so nobody is woken, yet the snapshot read earlier must call the new
  // function.
  const prefill = mock.fn();
  registry.publish('main', { ...state, prefillComposer: prefill });
  assert.deepEqual(heard(), [0, 0]);
  snapshot?.prefillComposer('hello');
  assert.deepEqual(prefill.mock.calls[0]?.arguments, ['hello']);

  registry.publish('main', { ...state, entries: [{ kind: 'system', text: 'x' }] });
  assert.deepEqual(heard(), [1, 0]);
  assert.equal(registry.readTiles(), tileList);

  // The spread also puts the shared empty entries back: two changed fields, still one wake for
  // each listener.
  registry.publish('main', { ...state, streaming: true });
  assert.deepEqual(heard(), [2, 1]);
  assert.equal(registry.readTiles()[0]?.streaming, true);
  stopTiles();
  registry.retract('main');
  // The second retract finds no group and wakes nobody, so the count rises from 2 to 3, not 4.
  registry.retract('main');
  assert.deepEqual(heard(), [3, 1]);
});

test('a chat that is gone answers nothing; one that comes back stands last', async () => {
  const registry = new ChatGroupRegistry();
  registry.publish('a', state);
  registry.publish('b', state);
  const kept = registry.read('a')!;
  registry.retract('a');
  assert.equal(registry.read('a'), null);
  kept.appendSystemEntry('x');
  assert.deepEqual(
    [await kept.loadSession('s'), await kept.startNewChat(), await kept.ask('x')],
    [false, false, undefined],
  );
  // Retracting removed the key, so this publish inserts it anew behind 'b'.
  registry.publish('a', state);
  assert.deepEqual(
    registry.readTiles().map(({ chatGroupId }) => chatGroupId),
    ['b', 'a'],
  );
});
