/*
 * Drives PaneSessions through a fixture host whose channels can be made to fail, and compares what
 * the host has loaded with what the pane shows. The cases cover failed reads, overlapping loads,
 * the first and a new conversation, and a message queue that is swapped along with the
 * conversation. Each waits for settled() before it asks for a change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../../../contract/app-contract.ts';
import { MessageQueueStore } from '../state/message-queue-store.ts';
import { openPane } from './pane-host.fixture.ts';
import { QueueKeeper } from './queue-keeper.ts';

const { chat: C } = CHANNELS;
const two = { s1: ['First', 'One'], s2: ['Second', 'Two'] };

test('a conversation that was loaded but cannot be read is never another one on screen', async () => {
  const { host, chat, sessions, shown, settled } = openPane(two);
  await settled();
  // The resume still succeeds, so #settle finds #hasMoved set and reads through the other channel.
  // The true answer then comes from #isShown, not from the load itself.
  host.broken.add(C.sessionHistory);
  assert.equal(await sessions.handleLoadSession('s2'), true); // read in the other way
  assert.deepEqual([sessions.getSnapshot().currentSessionId, shown()], ['s2', ['Second', 'Two']]);

  host.broken.add(C.getHistory);
  assert.equal(await sessions.handleLoadSession('s1'), false);
  assert.equal(sessions.getSnapshot().status, 'unknown');
  const refusals: string[] = [];
  await chat.send('To whom?', undefined, { onRefused: ({ code }) => refusals.push(String(code)) });
  assert.deepEqual([host.received, refusals], [[], ['session-transition']]);

  // No second resume is needed: the host already holds s1, and a plain read brings the screen back
  // to it.
  host.broken.clear();
  assert.equal(await sessions.refreshSessionId(), 's1');
  await chat.send('Hello');
  assert.deepEqual([host.received, shown()], [['s1: Hello'], ['First', 'One', 'Hello', 'Done']]);
});

test('of two loads the later one is shown and loaded; a refused one leaves all as it was', async () => {
  const { host, sessions, shown, settled } = openPane({ ...two, s3: ['Third'] });
  await settled();
  // Both calls start before either does any work, so s3 raises the generation first and the work
  // for s2 is skipped.
  const loads = [sessions.handleLoadSession('s2'), sessions.handleLoadSession('s3')];
  assert.deepEqual(await Promise.all(loads), [false, true]);
  assert.deepEqual([host.loaded, shown()], ['s3', ['Third']]);
  const overtaken = sessions.handleLoadSession('s2');
  assert.equal(await sessions.handleLoadSession('gone'), false);
  await overtaken;
  assert.equal(host.loaded, sessions.getSnapshot().currentSessionId);
  assert.equal(sessions.getSnapshot().status, 'shown');
});

test('nothing can be sent before the first conversation is known, and a new one begins empty', async () => {
  const { host, sessions, shown, settled } = openPane({ s1: [] });
  assert.equal(sessions.getSnapshot().status, 'changing');
  await settled();
  assert.deepEqual([sessions.getSnapshot().currentSessionId, shown()], ['s1', []]);
  assert.equal(await sessions.startNew(), true);
  assert.equal(sessions.getSnapshot().currentSessionId, host.loaded);
});

test('what was queued in a conversation waits there', async () => {
  const { sessions, settled } = openPane(two);
  const store = new MessageQueueStore();
  await settled();
  const keeper = new QueueKeeper();
  keeper.follow(sessions, store);
  store.add('For the first');
  await sessions.handleLoadSession('s2');
  assert.deepEqual([store.size(), keeper.getAway().map(({ text }) => text)], [0, ['For the first']]);
  store.add('For the second');
  // The text queued in s2 must not come along; the store holds only what was left in s1.
  await sessions.handleLoadSession('s1');
  assert.deepEqual(
    store.getItems().map(({ text }) => text),
    ['For the first'],
  );
});
