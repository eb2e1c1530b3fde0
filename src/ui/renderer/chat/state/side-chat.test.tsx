/*
 * Runs the side chat against a fake host, from typing a message to the frames that answer it.
 * `open` builds the host, the window services and a wrapper for the contexts, and each test that
 * needs a working chat fires stream events or supplies answers through it. The tests check what
 * reaches the host, what stands on the screen and what the surrounding pane is told. They also
 * cover a conversation that outlives its view, and an api that has no side chat at all.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { ReactNode } from 'react';
import { CHANNELS } from '../../../../contract/app-contract.ts';
import type { SideChatSendRequest } from '../../../../contract/types/side-chat.ts';
import { DEFAULT_SETTINGS } from '../../../../shared/app-settings.ts';
import type { AskUserQuestionRequest } from '../../../../shared/ask-user-question.ts';
import { type FakeAnswers, installFakeHost, setUserActivation } from '../../../../../test/fake-host.ts';
import type { QorApi } from '../../qor-api.ts';
import { noSlots, SlotListsContext } from '../../shell/slot-lists.ts';
import { type WindowServices, WindowServicesContext } from '../../shell/window-services.ts';
import { ChatGroupRegistry } from './chat-group-registry.ts';
import type { SideChatOfPane } from './chat-group-state.ts';
import { RetainedChatState } from './retained-chat-state.ts';
import { SideChat } from './side-chat.tsx';

afterEach(cleanup);

/**
 * Prints only the number of requests, so a test can see that questions reach the dock without
 * drawing a real one.
 */
const questionDock = {
  key: 'questions',
  order: 1,
  view: ({ requests }: { requests: readonly AskUserQuestionRequest[] }) => <p>{`Questions: ${requests.length}`}</p>,
};

/**
 * The given answers are spread last and so replace the default, which reports no pending
 * questions.
 */
function open(answers: FakeAnswers = {}) {
  const host = installFakeHost({ [CHANNELS.askUserQuestion.pending]: () => [], ...answers });
  const services = {
    api: host.globals.qorApi,
    startSettings: DEFAULT_SETTINGS,
    chatGroups: new ChatGroupRegistry(),
    accessibilitySignals: { signal: () => false },
    composers: new Map(),
  } as unknown as WindowServices;
  const inWindow = (view: ReactNode) => (
    <SlotListsContext value={{ ...noSlots, questionDock: [questionDock] }}>
      <WindowServicesContext value={services}>{view}</WindowServicesContext>
    </SlotListsContext>
  );
  return { host, api: services.api, inWindow };
}

test('a message gets its answer, and the pane hears of the conversation and its questions', async () => {
  // Held open on purpose: the stream has to show the message and the answer while the send call is
  // still pending.
  const answer = Promise.withResolvers<{ ok: true; result: object }>();
  const { host, api, inWindow } = open({ [CHANNELS.sidechat.send]: () => answer.promise });
  const states: (SideChatOfPane | null)[] = [];
  const sessions: (string | null)[] = [];
  const { unmount } = render(
    inWindow(
      <SideChat
        api={api}
        chatGroupId="main"
        onStateChange={(state) => states.push(state)}
        onSessionIdChange={(sessionId) => sessions.push(sessionId)}
      />,
    ),
  );
  const user = userEvent.setup();
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  await user.type(field, 'Hello');
  // Set before Enter, because the request is expected to carry `userActivation: true`.
  setUserActivation(true);
  await user.keyboard('{Enter}');
  await waitFor(() => assert.equal(host.argsOf(CHANNELS.sidechat.send).length, 1));
  const request = host.argsOf(CHANNELS.sidechat.send)[0]?.[0] as SideChatSendRequest;
  // The field still holds its text here, since nothing has accepted the message yet.
  assert.deepEqual([request.input, request.userActivation, field.value], ['Hello', true, 'Hello']);

  // The user message sent back carries this id, which ties the stream to the request that is still
  // waiting.
  const { sendRequestId = '' } = request;
  const message = { type: 'user_message', text: 'Hello', origin: 'user-keyboard', messageId: 'm1' } as const;
  act(() => {
    host.fire(CHANNELS.sidechat.stream, { ...message, sessionId: 's5', sendRequestId, streamId: 1 });
    host.fire(CHANNELS.sidechat.stream, { type: 'text_delta', text: 'Good day', streamId: 1 });
    host.fire(CHANNELS.sidechat.stream, { type: 'done', streamId: 1 });
  });
  await screen.findByText('Good day');
  // The field is empty although the send call has not answered, so the streamed user message alone
  // counts as acceptance.
  assert.equal(field.value, '');
  // Resolved inside `act`, so that updates following the late answer are finished before the next
  // step.
  await act(async () => answer.resolve({ ok: true, result: {} }));

  const question = { id: 'q1', sessionId: 's5', questions: [], createdAt: 1 };
  act(() => host.fire(CHANNELS.askUserQuestion.request, question));
  screen.getByText('Questions: 1');
  // The session is reported once, not once per frame. Only the last state is compared, because
  // earlier states and the nulls between them are recorded too.
  assert.deepEqual([sessions, states.at(-1)], [['s5'], { sessionId: 's5', shown: true, askQuestions: [question] }]);
  unmount();
  assert.equal(states.at(-1), null);
});

test('the chat of a page brings its history once, and keeps what goes on while it is away', async () => {
  const messages = [{ index: 0, role: 'user' as const, content: 'From before' }];
  const { host, api, inWindow } = open({
    [CHANNELS.sidechat.paneHistory]: () => ({ ok: true, sessionId: 's6', messages }),
  });
  // Created outside the view, so it survives `unmount` and the second render gets the same
  // conversation.
  const runtime = new RetainedChatState(true);
  const view = inWindow(
    <SideChat api={api} chatGroupId="pane:2" runtime={runtime} boundSurface={{ kind: 'browser', tabId: 't1' }} />,
  );
  const { unmount } = render(view);
  await screen.findByText('From before');
  unmount();
  render(view);
  await screen.findByText('From before');
  // One call with one argument, after two mounts: the second view drew the history from the
  // runtime without asking again.
  assert.deepEqual(host.argsOf(CHANNELS.sidechat.paneHistory), [[{ tabId: 't1' }]]);
});

test('a window without side chats says so', () => {
  // No window services are provided, which works because the missing `sideChat` is noticed before
  // any component that needs them is drawn.
  render(<SideChat api={{} as QorApi} chatGroupId="main" />);
  screen.getByTestId('chat-side-panel-side-chat-unavailable');
});
