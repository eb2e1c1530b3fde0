/*
 * Wires the real chat controller, sessions, history and draft to a fake host that keeps
 * conversations in memory. A request changes the stored rows and, for a turn, fires stream frames;
 * the pane learns of it through those frames or by reading again. Session changes are passed on to
 * the chat through `tell`. Tests steer the host through the mutable `host` object, then compare
 * `shown`, the pane's entries, with `kept`, the host's rows.
 */
import { installFakeHost } from '../../../../../test/fake-host.ts';
import { CHANNELS } from '../../../../contract/app-contract.ts';
import type { TranscriptDisplayMessage } from '../../../../contract/types/chat.ts';
import type { ChatStreamFrame } from '../../../../shared/chat-stream-frame.ts';
import { ChatController } from '../state/chat-controller.ts';
import { ChatGroupRegistry } from '../state/chat-group-registry.ts';
import { ComposerDraft } from '../composer/composer-draft.ts';
import { PaneHistory } from './pane-history.ts';
import { PaneSessions } from './pane-sessions.ts';

const { chat: C } = CHANNELS;

/** A pane over a host that keeps conversations as the real one does, and breaks where the test says so. */
export function openPane(conversations: Record<string, string[]>, { loaded = Object.keys(conversations)[0]! } = {}) {
  // Texts become rows by position, so a conversation has to start with the user and alternate: in
  // "Plan", "A plan" the second is the assistant's.
  const stored = new Map(Object.entries(conversations).map(([id, texts]) => [id, texts.map(row)]));
  const host = {
    loaded,
    /** Requests that fail, by their channel. */
    broken: new Set<string>(),
    /** What each message was sent to. */
    received: [] as string[],
    answer: 'Done',
    busy: false,
    /** Why the model gives no answer. The conversation is then put back as it was. */
    failure: undefined as string | undefined,
  };
  // New ids start at `m101` and rise with each row, so a message sent again never keeps the id of
  // the one it replaces.
  let lastId = 100;
  let streamId = 0;
  // Looks up the loaded conversation on each call, so a fork or resume redirects later requests at
  // once.
  const rows = () => stored.get(host.loaded) ?? [];
  const conversation = (sessionId: string) => ({
    sessionId,
    sessionKind: 'main',
    sessionTitle: sessionId,
    restoredSubAgents: [],
    messages: stored.get(sessionId) ?? [],
  });
  // A broken channel throws, which is a different failure from the `ok: false` that a busy host or
  // a failed turn returns.
  const working = <Answer>(channel: string, answer: () => Answer) => {
    if (host.broken.has(channel)) throw new Error('EIO');
    return answer();
  };

  /** One turn: the message takes the place of what stands from an index on. */
  const runTurn = (from: number, text: string, sendRequestId?: string) => {
    // The refusal comes before anything is recorded, fired or stored, so a busy host leaves no
    // trace of the request.
    if (host.busy) return { ok: false as const, error: 'streaming-active' };
    host.received.push(`${host.loaded}: ${text}`);
    streamId += 1;
    // The 0 and 1 serve to pick the roles, user and assistant; they are not positions in the
    // conversation. The ids made by `row` are replaced, as the same text sent twice would
    // otherwise share one.
    const [question, answer] = [row(text, 0), row(host.answer, 1)].map((one) => ({
      ...one,
      messageId: `m${++lastId}`,
    }));
    const answered = [
      { type: 'text_delta', text: host.answer },
      { type: 'assistant_round', text: host.answer, messageId: answer!.messageId, hasToolCalls: false },
    ];
    // The question is echoed even when the turn fails, and an error frame then stands in for the
    // answer. The `done` frame ends both kinds of turn.
    const frames = [
      { type: 'user_message', text, messageId: question!.messageId, sessionId: host.loaded, sendRequestId },
      ...(host.failure === undefined ? answered : [{ type: 'error', error: host.failure }]),
      { type: 'done' },
    ] as unknown as ChatStreamFrame[];
    // Rows from `from` on are replaced, and only on success. Editing index 2 of four rows keeps 0
    // and 1 and adds the new pair; after a failure the old four are still there to be read again.
    // Storing before firing means that a read set off by a frame finds the new rows.
    if (host.failure === undefined) stored.set(host.loaded, [...rows().slice(0, from), question!, answer!]);
    for (const frame of frames) fake.fire(C.stream, { ...frame, streamId, chatGroupId: 'main' });
    return host.failure === undefined ? { ok: true as const } : { ok: false as const, error: 'turn-failed' };
  };
  const at = (messageId: string) => rows().findIndex((message) => message.messageId === messageId);

  const fake = installFakeHost({
    [C.getHistory]: () => working(C.getHistory, () => conversation(host.loaded)),
    [C.mainActiveState]: () => null,
    [C.sessionHistory]: (sessionId) =>
      working(C.sessionHistory, () => ({ ok: true as const, preambleChars: 0, ...conversation(sessionId) })),
    [C.sessionResume]: (sessionId) => {
      if (!stored.has(sessionId)) return { ok: false, error: 'not-found' };
      host.loaded = sessionId;
      return { ok: true };
    },
    [C.new]: () => {
      host.loaded = `new-${stored.size}`;
      stored.set(host.loaded, []);
      return { ok: true };
    },
    // Starting at the row count cuts nothing, so the turn is appended.
    [C.send]: ({ input, sendRequestId }) => runTurn(rows().length, input, sendRequestId),
    [C.editResend]: (messageId, text) => runTurn(at(messageId), text),
    // Counts on the conversation ending with a question and its answer: of four rows, row 2 is
    // asked again and rows 2 and 3 are replaced.
    [C.retryEffort]: () => runTurn(rows().length - 2, String(rows().at(-2)!.content)),
    [C.fork]: (messageId) => {
      const sessionId = `fork-${stored.size}`;
      // The chosen message is kept, hence the `+ 1`: forking at index 1 copies two rows. The
      // source conversation stays stored under its own id.
      stored.set(sessionId, rows().slice(0, at(messageId) + 1));
      host.loaded = sessionId;
      return { ok: true, sessionId };
    },
    [C.rewindTo]: (messageId) => {
      const index = at(messageId);
      const text = String(rows()[index]!.content);
      // Unlike a fork, this drops the chosen message too and hands its text back for the composer.
      // Its text is read first, while the row is still there.
      stored.set(host.loaded, rows().slice(0, index));
      return { ok: true, text };
    },
  });

  const surface = fake.globals.qorApi;
  const signals = { signal: () => true };
  const registry = new ChatGroupRegistry();
  const chat = new ChatController({ chatGroupId: 'main', surface, events: {}, registry, signals });
  // Shared by sessions and history, so a test that counts warnings counts both sources.
  const warnings: string[] = [];
  const sessions = new PaneSessions({
    surface,
    chat,
    onSessionsChanged: () => {},
    focusSessionHolder: () => false,
    resumeWindowActiveSession: true,
    freshProject: () => undefined,
    onChatNewRefused: (error) => warnings.push(error),
  });
  const draft = new ComposerDraft();
  const history = new PaneHistory({ surface, chat, sessions, draft, onWarning: (text) => warnings.push(text) });
  chat.start();
  const tell = () => {
    const { currentSessionId, currentSessionProject, status } = sessions.getSnapshot();
    chat.setPlace({
      ...{ currentSessionId, currentSessionProject, hidden: false, paneHidden: false, sideChat: null },
      inTransition: status !== 'shown',
      loadSession: sessions.handleLoadSession,
      startNewChat: sessions.startNew,
      prefillComposer: () => {},
      stageAppMessage: () => {},
    });
  };
  // Subscribed before `start`, so that the chat hears of the first session changes as well.
  sessions.subscribe(tell);
  sessions.start();
  const settled = () =>
    new Promise<void>((resolve) => {
      const look = () => {
        if (sessions.getSnapshot().status === 'changing') return;
        stop();
        resolve();
      };
      // `stop` must be assigned before `look` is called by hand, because `look` uses it. That call
      // is needed for a pane that has already settled and may not notify again.
      const stop = sessions.subscribe(look);
      look();
    });
  const shown = () =>
    chat
      .getSnapshot()
      .entries.flatMap((entry) => (entry.kind === 'user' || entry.kind === 'assistant' ? entry.text : []));
  const kept = () => rows().map(({ content }) => String(content));
  const refTo = (text: string) => {
    const { entries } = chat.getSnapshot();
    // Takes the first entry with exactly this text, so texts in a test should differ. Without a
    // match `idx` is -1 and `entry` is undefined.
    const idx = entries.findIndex((entry) => 'text' in entry && entry.text === text);
    return { entry: entries[idx] as never, idx };
  };
  return { host, chat, sessions, history, draft, warnings, settled, shown, kept, refTo };
}

/**
 * The role follows the parity of the index: 0 and 2 are the user's, 1 and 3 the assistant's. The
 * constant may stand below `openPane` because it is read when a test calls that function, after
 * the module has loaded.
 */
const row = (content: string, index: number): TranscriptDisplayMessage =>
  ({
    ...{ content, index, messageId: `${content}-${index}`, createdAt: 1 },
    role: index % 2 === 0 ? 'user' : 'assistant',
  }) as unknown as TranscriptDisplayMessage;
