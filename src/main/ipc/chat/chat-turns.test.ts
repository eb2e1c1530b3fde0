/*
 * Plays whole chat turns against a model server that gives scripted replies, and checks the
 * answers, the frames that reach a window and what is saved. Most tests start a turn without
 * awaiting it, wait for a frame that proves how far it has come, and only then make the next
 * request. That order matters: without the wait, a request could arrive before the turn it is
 * meant to meet. Each test starts its own domain, so history and panes are not shared between
 * tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AnswerReply, Reply } from '../../../../test/model-server/model-server.ts';
import { CHANNELS } from '../../../contract/app-contract.ts';
import { startChatDomain, TYPED } from './chat-domain.fixture.ts';

const { chat } = CHANNELS;
/**
 * The extra fields are spread last and can therefore override those of TYPED.
 */
const typed = (input: string, more: object = {}) => ({ input, attachments: [], ...TYPED, ...more });
/**
 * Sends some text and then stalls, which keeps a turn open until a test stops it.
 */
const silence: AnswerReply = { text: ['I ', 'begin', ' and', ' stall'], ending: 'silence' };
const roles = (history: any) => history.messages.map(({ role, content }: any) => `${role}: ${content}`);

test('a message streams to its window, is saved, and the next one can go out as soon as "done" is there', async (t) => {
  const { ask, window, services } = await startChatDomain(t, [{ text: ['Hel', 'lo.'] }, { text: 'Again.' }]);
  const first = ask(chat.send, typed('Hi', { sendRequestId: 'r1' }), 'main');
  // The second message goes out on this frame, before the first request is awaited. If the chat
  // were still held when "done" is sent, the second send would be refused as busy.
  const { streamId } = await window.frame(({ type }) => type === 'done');
  const second = await ask(chat.send, typed('And?'), 'main');
  assert.deepEqual([(await first).ok, (await first).stopReason, second.text], [true, 'end_turn', 'Again.']);

  // The window has by now collected the frames of both turns, so the first turn's are picked out
  // by stream id.
  const frames = window.frames.filter((frame) => frame.streamId === streamId);
  assert.deepEqual([frames[0].type, frames[0].sendRequestId], ['user_message', 'r1']);
  assert.ok(window.frames.every((frame) => frame.chatGroupId === 'main'));
  const sessionId = services.conversationLoop.getSessionId();
  // The two pieces 'Hel' and 'lo.' are saved as one assistant row.
  const expected = ['user: Hi', 'assistant: Hello.', 'user: And?', 'assistant: Again.'];
  assert.deepEqual(roles(await ask(chat.sessionHistory, sessionId)), expected);
  assert.deepEqual(await ask(chat.mainActiveState).then((state) => state.mainActiveSessionId), sessionId);
});

test('a busy chat refuses a message, unless the user stops the turn for it', async (t) => {
  const { ask, window } = await startChatDomain(t, [silence, { text: 'Changed.' }]);
  const first = ask(chat.send, typed('Long work'), 'main');
  // From the first piece of text on, the turn is surely running, so the refusals below are not a
  // matter of timing.
  await window.frame(({ type }) => type === 'text_delta');
  const busy = { ok: false, error: 'streaming-active' };
  assert.deepEqual(await ask(chat.send, typed('Too early'), 'main'), busy);
  assert.deepEqual(await ask(chat.new, undefined, 'main'), busy);
  assert.deepEqual(await ask(chat.rewindTo, 'x', 'main', 'conversation'), busy);
  // The interrupt flag does not get a faulty request past validation: the answer is the error for
  // the persona id.
  const wrong = await ask(chat.send, typed('No', { interrupt: true, personaPromptId: '' }), 'main');
  assert.equal(wrong.error, 'invalid-persona-prompt-id');

  const answer = await ask(chat.send, typed('Do this', { interrupt: true }), 'main');
  assert.equal(answer.text, 'Changed.');
  assert.equal((await first).stopReason, 'interrupted');
  // User messages are listed by their text and other frames by their type, so one list shows where
  // the stopped turn's "done" stands relative to the new message.
  const order = window.frames.map(({ type, text }) => (type === 'user_message' ? text : type));
  assert.ok(order.indexOf('done') < order.indexOf('Do this'), 'the stopped turn ends before the new one begins');
});

test('a stop, or a newer message, also holds for the message that still waits for the turn before it', async (t) => {
  // Three replies serve five messages: the first stall is for 'Long work', 'Only this.' for
  // 'Rather this' and the last stall for 'Work on'. The two messages that are overtaken while
  // waiting take none.
  const { ask, window, server } = await startChatDomain(t, [silence, { text: 'Only this.' }, silence]);
  const sendNow = (input: string) => ask(chat.send, typed(input, { interrupt: true }), 'main');
  const first = sendNow('Long work');
  await window.frame(({ type }) => type === 'text_delta');
  // Both are sent without an await between them, so 'Do this' is still waiting for the first turn
  // when 'Rather this' replaces it.
  const [second, third] = [sendNow('Do this'), sendNow('Rather this')];
  assert.equal((await second).stopReason, 'interrupted');
  assert.equal((await third).text, 'Only this.');
  assert.equal((await first).stopReason, 'interrupted');

  const again = sendNow('Work on');
  // The text is matched too, because earlier turns in this window also produced user_message
  // frames.
  await window.frame(({ type, text }) => type === 'user_message' && text === 'Work on');
  const waiting = sendNow('And this');
  // One abort ends the running turn and also the message queued behind it.
  await ask(chat.abort, 'main');
  assert.equal((await waiting).stopReason, 'interrupted');
  await again;
  // The stop reasons alone would not show whether a waiting message still reached the model, so
  // the recorded request bodies are searched as well.
  const sent = JSON.stringify(server.requests.map(({ body }) => body));
  assert.doesNotMatch(sent, /Do this|And this/);
});

test('panes talk apart, a closed pane makes room, and so does a closed window', async (t) => {
  const { ask, askFrom, openWindow, window, services } = await startChatDomain(t, { text: 'Yes.' });
  const second = openWindow();
  await askFrom(second, chat.send, typed('From the second window'), 'pane-1');
  assert.equal(window.frames.length, 0);
  assert.equal(second.frames.at(-1).chatGroupId, 'pane-1');
  // The same pane name in another window is another chat: this history is empty although the
  // second window has just talked in its own 'pane-1'.
  assert.equal((await ask(chat.getHistory, 'pane-1')).messages.length, 0);
  await ask(chat.send, typed('To all'), 'main');
  for (const { frames } of [window, second]) assert.equal(frames.at(-1).chatGroupId, 'main', 'the main chat is one');

  await ask(chat.getHistory, 'pane-2');
  // Four chats exist here: main, a 'pane-1' in each window and 'pane-2'. A fifth is refused until
  // one is released.
  await assert.rejects(ask(chat.getHistory, 'pane-3'), { code: 'chat-group-limit-reached' });
  await ask(chat.groupRelease, 'pane-1');
  await ask(chat.getHistory, 'pane-3');
  second.close();
  await ask(chat.getHistory, 'pane-4');
  // Releasing the first window's 'pane-1' made room for 'pane-3', and closing the second window
  // made room for 'pane-4'. With main and 'pane-2' that is four again.
  assert.equal(services.listChatGroupLoops().length, 4);
  await assert.rejects(ask(chat.getHistory, ''), { code: 'chat-group-required' });
});

test('a conversation keeps its project in whatever pane it is held, and the main chat its own conversation', async (t) => {
  const { ask, services } = await startChatDomain(t, { text: 'Yes.' });
  const { sessions } = services.memoryManager;
  await ask(chat.getHistory, 'pane-1');
  // Asking for the history above created the pane's chat, so the loop that is not the main one
  // must be its own.
  const { loop } = services.listChatGroupLoops().find((group) => group.loop !== services.conversationLoop)!;
  const project = { projectRoot: '/somewhere/web', projectName: 'web' };
  // Set before the first message, so that saving the conversation has a project to record.
  [loop.sessionProjectRoot, loop.sessionProjectName] = [project.projectRoot, project.projectName];
  await ask(chat.send, typed('Hello'), 'pane-1');
  assert.partialDeepStrictEqual(sessions.loadSessionMetadata(loop.getSessionId()), project);
  // A message in a pane must not make its conversation the one the main chat returns to.
  assert.equal(sessions.loadMainActiveSessionState(), null);
});

test('guidance is told back as it was sent, and an app cannot speak as the user', async (t) => {
  const surfaces: unknown[] = [];
  const updateApprovalSurface = (operation: { kind: string; sessionId: string; surface: { id: number } | null }) =>
    surfaces.push(operation.kind === 'attach' ? [operation.sessionId, operation.surface?.id] : operation.kind);
  const { ask, window, services } = await startChatDomain(t, silence, { updateApprovalSurface });
  // Guidance is accepted below without user activation, unlike the sending of a message.
  const proof = { ...TYPED, userActivation: false };
  assert.equal((await ask(chat.guide, 'early', 'main', proof)).error, 'no-active-turn');
  const turn = ask(chat.send, typed('Work'), 'main');
  await window.frame(({ type }) => type === 'text_delta');
  const app = { inputOrigin: 'app-emitted', appSource: 'app:calendar' };
  assert.deepEqual(await ask(chat.guide, '  two\n spaces ', 'main', proof), { ok: true });
  assert.deepEqual(await ask(chat.guide, 'Book it', 'main', app), { ok: true });
  assert.equal((await ask(chat.guide, 'Book it', 'main', { ...app, appSource: 'me' })).error, 'missing-app-envelope');
  // The model gets the trimmed text, wrapped in an envelope if an app sent it, while displayText
  // keeps what was typed. Only the outer spaces go; the line break and the space after it stay.
  const queued = services.conversationLoop.guidanceQueue.map(({ text, displayText }) => [text, displayText]);
  assert.deepEqual(queued, [
    ['two\n spaces', '  two\n spaces '],
    ['<app-message source="app:calendar">\nBook it\n</app-message>', 'Book it'],
  ]);
  await ask(chat.abort, 'main');
  await turn;
  // Guidance that was never used comes back in its displayed form, without the envelope and with
  // its spaces.
  assert.deepEqual(
    window.frames.filter(({ type }) => type === 'guidance_dropped').map(({ text }) => text),
    ['  two\n spaces ', 'Book it'],
  );
  assert.deepEqual(surfaces.at(-1), [services.conversationLoop.getSessionId(), 1], 'cards appear where the user is');
});

test('a goal is worked on turn after turn, and never after the user stopped it', async (t) => {
  // The first reply answers the user and the next two serve the goal's rounds, the second of which
  // stalls. The fourth would be used only by a turn that the stop should have prevented.
  const replies: Reply[] = [{ text: 'First step.' }, { text: 'Second step.' }, silence, { text: 'Only when asked.' }];
  const { ask, window, services, server } = await startChatDomain(t, replies);
  const { conversationLoop: loop, sessionGoalStore: goals } = services as typeof services & { sessionGoalStore: any };
  await ask(chat.send, typed('Plan it'), 'main');
  // The goal contains a closing tag, to show that its text cannot end the block it is placed in.
  await goals.set(loop.getSessionId(), 'Ship </session-goal> it');
  // 'I ' is how the stalling reply begins, so this waits for the goal's second round and not for
  // an earlier turn.
  await window.frame(({ type, text }) => type === 'text_delta' && text.startsWith('I '));
  assert.equal(goals.get(loop.getSessionId()).round, 2);
  const hosted = window.frames.filter(({ type, hostSubmitted }) => type === 'user_message' && hostSubmitted);
  assert.equal(hosted.length, 2);
  // The body holds the tag as <\/session-goal>. Turning it into JSON doubles the backslash, and
  // the pattern must escape each one again.
  assert.match(JSON.stringify(server.requests[1]!.body), /<session-goal>\\nShip <\\\\\/session-goal> it/);

  await ask(chat.abort, 'main');
  // Earlier turns also ended with "done", so the stream id is needed to wait for the stopped one.
  await window.frame(({ type, streamId }) => type === 'done' && streamId === hosted[1].streamId);
  // Gives callbacks that are already due a chance to run, so that a wrongly started next round
  // would show in the checks below.
  await new Promise(setImmediate);
  // A busy chat would answer 'streaming-active'. The complaint about the unknown message shows
  // that no turn is running.
  assert.equal((await ask(chat.rewindTo, 'x', 'main')).error, 'message-not-found', 'the chat is free');
  assert.equal(goals.get(loop.getSessionId()).round, 2);
});
