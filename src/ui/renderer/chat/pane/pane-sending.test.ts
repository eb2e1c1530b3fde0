/*
 * Checks where a draft ends up: sent straight away, queued, delivered together with queued
 * messages, or taken as an answer to the agent. The draft and the queue store are real, while the
 * chat and the delivery merely record their calls. Whether the agent is busy is fixed when `open`
 * is called, and it decides between sending and queueing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ComposerDraft } from '../composer/composer-draft.ts';
import type { SendOptions } from '../state/chat-sends.ts';
import type { SendPendingOptions } from '../state/message-queue-delivery.ts';
import { MessageQueueStore } from '../state/message-queue-store.ts';
import { PaneSending } from './pane-sending.ts';

const intent = { inputOrigin: 'user-keyboard', token: 't' } as const;

function open({ streaming = false, appSource = undefined as string | undefined } = {}) {
  const sent: [text: string, options: SendOptions][] = [];
  const delivered: SendPendingOptions[] = [];
  const warnings: string[] = [];
  const draft = new ComposerDraft();
  const store = new MessageQueueStore();
  const sending = new PaneSending({
    // Exactly this text counts as an answer; other commands go the usual way.
    takesAnswer: (text) => text === '/allow reading',
    chat: {
      send: async (text, _intent, options = {}) => {
        sent.push([text, options]);
        // Accepts at once, so no test has to wait for a host.
        options.onAccepted?.();
      },
      getSnapshot: () => ({ streaming }) as never,
    },
    draft,
    queue: { store, delivery: { sendPending: (options = {}) => void delivered.push(options) } },
    appSourceOf: () => appSource,
    personaPromptId: () => 'editor',
    takePreface: () => undefined,
    onSpeak: () => {},
    onWarning: (text) => warnings.push(text),
  });
  return { sending, draft, store, sent, delivered, warnings };
}

test('Enter sends to an idle agent and queues for a busy one', () => {
  const idle = open();
  idle.draft.setText('Hello');
  idle.sending.send(intent);
  assert.deepEqual([idle.sent[0]?.[0], idle.sent[0]?.[1].personaPromptId], ['Hello', 'editor']);

  const busy = open({ streaming: true });
  busy.draft.setText('And in blue');
  busy.sending.send(intent);
  // The draft is emptied because the queue took the text; nothing reached the chat.
  assert.deepEqual(
    [busy.sent.length, busy.store.getItems()[0]?.text, busy.draft.getSnapshot().text],
    [0, 'And in blue', ''],
  );
});

test('a command cannot wait; it stays in the composer until it is sent at once', () => {
  const { sending, draft, store, sent, warnings } = open({ streaming: true });
  draft.setText('/compact');
  sending.send(intent);
  assert.deepEqual([store.size(), draft.getSnapshot().text, warnings.length], [0, '/compact', 1]);
  sending.sendNow(intent);
  // With nothing chosen in the queue, the draft skips it and goes to the chat directly, marked as
  // an interruption.
  assert.deepEqual([sent[0]?.[0], sent[0]?.[1].injectHint], ['/compact', 'interrupt']);
});

test('sending at once takes the chosen messages of the queue along, the draft last', () => {
  const { sending, draft, store, delivered } = open({ streaming: true });
  const [first, second] = [store.add('One'), store.add('Two')];
  store.toggleSelect(second.id);
  draft.setText('Three');
  sending.sendNow(intent);
  const draftId = store.getItems().at(-1)!.id;
  // "One" was not selected and stays behind. The draft is queued first to get an id, then put
  // after the chosen items and also named as `composerItemId`.
  assert.deepEqual(delivered, [{ intent, itemIds: [second.id, draftId], deferSend: false, composerItemId: draftId }]);
  assert.notEqual(first.id, draftId);
});

test("an app's words travel as the app's, without the user's role", () => {
  const { sending, draft, sent } = open({ appSource: 'app:board' });
  draft.setText('Move the card');
  sending.send(intent);
  assert.deepEqual([sent[0]?.[1].appSource, sent[0]?.[1].personaPromptId], ['app:board', undefined]);
});

test('a text that answers the agent is neither sent nor queued', () => {
  const { sending, draft, store, sent } = open({ streaming: true });
  draft.setText('/allow reading');
  sending.send(intent);
  // The answer check comes before the queue's rules, so this text is cleared although it starts
  // with a slash and the agent is busy.
  assert.deepEqual([sent, store.size(), draft.getSnapshot().text], [[], 0, '']);
});
