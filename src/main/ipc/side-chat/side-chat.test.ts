/*
 * Drives the side chat channels through a started chat domain with a scripted model server, and
 * checks the answers, the frames a window receives and the stored session rows. The tests cover
 * refusals, the separation from the main chat, the ways a turn is stopped, and the life of a tab's
 * conversation from first message to archive. Turns that must still be running use an answer that
 * stalls, so each of them has to be aborted before its send resolves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AnswerReply } from '../../../../test/model-server/model-server.ts';
import { CHANNELS } from '../../../contract/app-contract.ts';
import { startChatDomain, TYPED } from '../chat/chat-domain.fixture.ts';

const { sidechat, chat } = CHANNELS;
/**
 * Names no input origin, so it runs as 'queue-auto' and needs no user activation; tests spread
 * TYPED over it for a typed message.
 */
const message = (input: string, more: object = {}) => ({ input, attachments: [], originSessionId: 'origin', ...more });
const page = { surface: { kind: 'browser', tabId: 'tab-1' } };
/**
 * Sends a few pieces of text and then neither goes on nor ends, which keeps the turn active for as
 * long as a test needs it.
 */
const silence: AnswerReply = { text: ['I ', 'begin', ' and', ' stall'], ending: 'silence' };
const contents = (answer: any) => answer.messages.map(({ content }: any) => content);

test('requests that make no sense are refused before anything runs', async (t) => {
  const { ask, server } = await startChatDomain(t, { text: '' });
  // Each request has one thing wrong, so the error shows which check caught it. Undefined stands
  // for a request that is no object at all.
  for (const [request, error] of [
    [undefined, 'invalid-input'],
    [message('a', { inputOrigin: 'app-emitted' }), 'invalid-input'],
    [message('a', { sendRequestId: ' ' }), 'invalid-input'],
    [message('a', { surface: { kind: 'folder', tabId: 'x' } }), 'invalid-surface'],
    [message('  '), 'empty-text'],
  ] as const) {
    assert.equal((await ask(sidechat.send, request)).error, error);
  }
  // No refused request may have reached the model.
  assert.equal(server.requests.length, 0);
});

test('the side chat has a stream and a store of its own, and its row stands when "done" comes', async (t) => {
  const { ask, window, services } = await startChatDomain(t, [{ text: 'Aside.' }, { text: 'Main.' }]);
  const { sessions } = services.sideChatMemoryManager;
  const sending = ask(sidechat.send, message('Psst', { ...TYPED, sendRequestId: 'r1' }));
  // Waits for the frame and not for the answer, since the row must already be there when the
  // window hears "done".
  const { streamId } = await window.frame(({ type }) => type === 'done');
  const sessionId = services.sideChatConversationLoop.getSessionId();
  assert.equal(sessions.loadSessionMetadata(sessionId)?.originSessionId, 'origin');
  assert.equal((await sending).result.text, 'Aside.');
  const [first] = window.frames;
  assert.deepEqual([first.type, first.sessionId, first.sendRequestId], ['user_message', sessionId, 'r1']);
  // One turn keeps one stream id over all its frames.
  assert.ok(window.frames.every((frame) => frame.streamId === streamId && !('chatGroupId' in frame)));

  await ask(chat.send, { ...message('Loud'), ...TYPED }, 'main');
  // The main chat must not show 'Psst', which was said in the side chat just before.
  assert.deepEqual(contents(await ask(chat.getHistory, 'main')), ['Loud', 'Main.']);
  const { sessionId: fresh } = await ask(sidechat.new);
  assert.notEqual(fresh, sessionId);
  assert.deepEqual(contents(await ask(sidechat.load, sessionId)), ['Psst', 'Aside.']);
  // Comes with another origin on purpose: the row already has one, and the check below shows that
  // the first stays.
  await ask(sidechat.send, message('Again', { originSessionId: 'another', sessionId }));
  assert.equal(sessions.loadSessionMetadata(sessionId)?.originSessionId, 'origin');
});

test('a turn is stopped by its user, or by the end of the page that asked for it', async (t) => {
  const { ask, window } = await startChatDomain(t, silence);
  // One abort by request id and two ends of the page; each must lead to the same 'interrupted'
  // result.
  for (const stop of [
    () => ask(sidechat.abort, { sendRequestId: 'r1' }),
    async () => window.events.fire('did-navigate', { url: 'about:blank' }),
    async () => window.events.fire('render-process-gone', { reason: 'crashed' }),
  ]) {
    // Emptied so that the wait for a text delta cannot be met by a frame of the round before.
    window.frames.length = 0;
    const sending = ask(sidechat.send, message('Work', { sendRequestId: 'r1' }));
    await window.frame(({ type }) => type === 'text_delta');
    assert.equal((await ask(sidechat.send, message('More'))).error, 'streaming-active');
    assert.equal((await ask(sidechat.new)).error, 'streaming-active');
    // An aborted load in the main frame must not stop the turn. The message after it is still
    // refused as busy, which shows that the turn lives on.
    const aborted = { errorDescription: 'net::ERR_ABORTED', url: '', isMainFrame: true };
    window.events.fire('did-fail-load', aborted);
    assert.equal((await ask(sidechat.send, message('More'))).error, 'streaming-active');
    await stop();
    assert.equal((await sending).result.stopReason, 'interrupted');
  }
});

test('a tab has its conversation back, no other chat can take it, and it ends with the turn that runs', async (t) => {
  const { ask, openWindow, askFrom, window, services } = await startChatDomain(t, [{ text: 'About it.' }, silence]);
  await ask(sidechat.send, message('This page', page));
  const { sessionId, ...history } = await ask(sidechat.paneHistory, { tabId: 'tab-1' });
  assert.deepEqual(contents(history), ['This page', 'About it.']);
  const taken = await ask(sidechat.load, sessionId);
  assert.deepEqual([taken.error, taken.paneTabId], ['session-open-elsewhere', 'tab-1']);
  // Sent without a surface, so it asks the workspace chat to take a session that the tab holds.
  assert.equal((await ask(sidechat.send, message('x', { sessionId }))).error, 'session-open-elsewhere');
  // A tab that was never talked about answers with a null session and no messages, not with an
  // error.
  assert.deepEqual(await ask(sidechat.paneHistory, { tabId: 'tab-2' }), { ok: true, sessionId: null, messages: [] });

  window.close(); // as after a restart, another window shows the tab
  const next = openWindow();
  assert.equal((await askFrom(next, sidechat.paneHistory, { tabId: 'tab-1' })).sessionId, sessionId);
  const sending = askFrom(next, sidechat.send, message('Go on', { ...page, sendRequestId: 'r2' }));
  // The session id is taken from the first frame of the new turn, which proves that the tab went
  // on in its old conversation.
  const { sessionId: same } = await next.frame(({ type }) => type === 'user_message');
  await next.frame(({ type }) => type === 'text_delta');
  assert.equal(same, sessionId);
  // Asked while the turn still runs; the answer names the session at once, and the archiving is
  // checked only after the turn has been aborted and awaited.
  assert.equal((await askFrom(next, sidechat.endPaneChat, { tabId: 'tab-1', reason: 'closed' })).sessionId, sessionId);
  await askFrom(next, sidechat.abort, { sendRequestId: 'r2' });
  await sending;
  // The row keeps its tab after the end. What stops the tab from getting the conversation back is
  // the archive date.
  const { archivedAt, paneTabId } = services.sideChatMemoryManager.sessions.loadSessionMetadata(sessionId)!;
  assert.deepEqual([typeof archivedAt, paneTabId], ['string', 'tab-1']);
  assert.equal((await askFrom(next, sidechat.send, message('Still there?', page))).error, 'pane-chat-ended');
});
