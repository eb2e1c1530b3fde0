/*
 * Plays conversations against a RetainedChatState that open() mounts on a fake api. Sends stay
 * unanswered until the test or the fake abort answers them, and frames reach the chat through one
 * shared emitter, as they do for all side chats. admit() plays the frame that ties a sent message
 * to its stream; without it the chat ignores text frames that carry a stream id. Loads are
 * promises the test settles by hand, in whatever order the case needs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatStreamFrame } from '../../../../shared/chat-stream-frame.ts';
import { Emitter } from '../../../../shared/event.ts';
import { type LoadedConversation, RetainedChatState, type SideChatApi } from './retained-chat-state.ts';

type Answer = Awaited<ReturnType<SideChatApi['send']>>;

function open(retained = false) {
  const stream = new Emitter<ChatStreamFrame>();
  const sends: { text: string; requestId: string; sessionId: string | undefined; answer: (answer: Answer) => void }[] =
    [];
  const aborted: string[] = [];
  const api: SideChatApi = {
    send: (text, _attachments, _origin, requestId = '', _surface, sessionId) =>
      new Promise((answer) => sends.push({ text, requestId, sessionId, answer })),
    abort: async (requestId) => {
      aborted.push(requestId);
      // Stream ids here are places in sends counted from 1, so the length names the latest send.
      // The done frame goes out before the answer, and the answer is what lets waiting sends go
      // on.
      stream.fire({ type: 'done', streamId: sends.length });
      sends.at(-1)?.answer({ ok: true, result: {} });
      return { ok: true };
    },
    onStream: stream.event,
  };
  const chat = new RetainedChatState(retained);
  const bound: (string | null)[] = [];
  const mount = () => chat.mount(api, { onSessionIdChange: (sessionId) => bound.push(sessionId) });
  const unmount = mount();
  const texts = () => chat.read().entries.map((entry) => `${entry.kind}: ${'text' in entry ? entry.text : ''}`);
  const admit = (streamId: number, sessionId = 's1') => {
    // The request id is the one the chat chose for this send; a frame with another id would not
    // open its turn.
    const { text, requestId } = sends[streamId - 1]!;
    const message = { type: 'user_message', origin: 'user-keyboard', messageId: `m${streamId}` } as const;
    stream.fire({ ...message, text, sessionId, sendRequestId: requestId, streamId });
  };
  return { stream, sends, aborted, chat, bound, mount, unmount, texts, admit };
}
const settled = () => new Promise(setImmediate);
const history = (sessionId: string): LoadedConversation => ({
  ok: true,
  sessionId,
  messages: [{ index: 0, role: 'user', content: `Of ${sessionId}` }],
});

test('a side chat follows its own stream among those of all side chats', async () => {
  const { chat, stream, sends, bound, texts, admit } = open();
  const heard: string[] = [];
  const sent = chat.send(' Hi ', { onAccepted: () => heard.push('accepted') });
  await settled();
  const foreign = { type: 'user_message', origin: 'user-keyboard', text: 'x', messageId: 'x' } as const;
  stream.fire({ ...foreign, sessionId: 's9', sendRequestId: 'another', streamId: 7 });
  admit(1);
  assert.deepEqual([heard, bound], [['accepted'], ['s1']]);
  stream.fire({ type: 'text_delta', text: 'Not mine', streamId: 7 });
  stream.fire({ type: 'text_delta', text: 'Mine', streamId: 1 });
  stream.fire({ type: 'done', streamId: 1 });
  // Arrives after done on the same stream and must leave no trace in the transcript.
  stream.fire({ type: 'text_delta', text: 'late', streamId: 1 });
  sends[0]?.answer({ ok: true, result: {} });
  await sent;
  assert.deepEqual([texts(), chat.read().isStreaming], [['user: Hi', 'assistant: Mine'], false]);
  // Blank text without attachments is refused before the api is called, so the count of sends
  // stays at one.
  await chat.send('   ');
  assert.equal(sends.length, 1);
});

test('a refusal stands below its message, and a broken callback harms nothing', async () => {
  const { chat, sends, texts } = open();
  const sent = chat.send('Hi', {
    // The error must stay inside the send: its promise still resolves and the turn is closed.
    onRefused: () => {
      throw new Error('broken');
    },
  });
  await settled();
  sends[0]?.answer({ ok: false, error: 'empty-text' });
  await sent;
  assert.deepEqual([texts(), chat.read().isStreaming], [['user: Hi', 'assistant: Please enter some text.'], false]);
});

test('a typed message stops the running turn, a queued one waits for it', async () => {
  const { chat, sends, aborted, admit } = open();
  void chat.send('First');
  await settled();
  admit(1);
  void chat.send('Queued', { inputOrigin: 'queue-auto' });
  await settled();
  assert.deepEqual([sends.length, aborted.length], [1, 0]);
  // Typed aborts First. Queued has waited longer, so it starts as soon as First is answered; Typed
  // then finds Queued's turn running and aborts that too. Hence three sends and two aborts.
  void chat.send('Typed');
  await settled();
  assert.deepEqual(
    sends.map(({ text }) => text),
    ['First', 'Queued', 'Typed'],
  );
  assert.deepEqual(
    aborted,
    sends.slice(0, 2).map(({ requestId }) => requestId),
  );
});

test('the last conversation that can be loaded is shown, and gets what was written meanwhile', async () => {
  const { chat, sends, texts, bound } = open();
  const first = Promise.withResolvers<LoadedConversation>();
  const second = Promise.withResolvers<LoadedConversation>();
  const changes = [chat.changeSession(() => first.promise, { clear: true }), chat.changeSession(() => second.promise)];
  // The later load fails while the first is still open, so nothing can be decided yet and its
  // error text is held back until s2 is shown.
  second.resolve({ ok: false, error: 'empty-text' });
  await settled();
  assert.deepEqual(texts(), []);
  first.resolve(history('s2'));
  await Promise.all(changes);
  assert.deepEqual([texts(), bound], [['user: Of s2', 'system: Please enter some text.'], ['s2']]);

  const third = Promise.withResolvers<LoadedConversation>();
  const change = chat.changeSession(() => third.promise);
  // Written after the change began, so it waits for the load and goes out with session s3, below
  // that conversation's history.
  void chat.send('For the third');
  await settled();
  assert.equal(sends.length, 0);
  third.resolve(history('s3'));
  await change;
  await settled();
  assert.deepEqual([sends[0]?.sessionId, texts()], ['s3', ['user: Of s3', 'user: For the third']]);
});

test('a conversation that cannot be loaded leaves the old one, and no message goes to the wrong one', async () => {
  const { chat, sends, texts } = open();
  await chat.changeSession(async () => history('s1'));
  const broken = Promise.withResolvers<LoadedConversation>();
  const change = chat.changeSession(() => broken.promise, { clear: true });
  const refused: string[] = [];
  // The message was meant for the conversation being loaded. When that load fails, the message is
  // refused rather than sent to s1, which comes back on screen.
  const sent = chat.send('For another', { onRefused: ({ text }) => refused.push(text) });
  broken.reject(new Error('gone'));
  await change;
  await sent;
  assert.deepEqual(texts(), ['user: Of s1', 'system: gone']);
  assert.deepEqual([sends.length, refused.length], [0, 1]);
});

for (const [retained, expected] of [
  [true, ['user: Of s2']],
  [false, []],
] as const) {
  test(`a load that ends while nobody looks is ${retained ? 'kept by a retained' : 'dropped by another'} side chat`, async () => {
    const { chat, unmount, texts } = open(retained);
    const load = Promise.withResolvers<LoadedConversation>();
    const change = chat.changeSession(() => load.promise, { clear: true });
    // With the only view gone, the retained chat still applies the load. The other one leaves its
    // list as clear made it: empty.
    unmount();
    load.resolve(history('s2'));
    await change;
    assert.deepEqual(texts(), expected);
  });
}
