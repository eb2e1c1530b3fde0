/*
 * Drives ConversationActions with a real chat registry and a real pane layout, while the api gives
 * canned answers. Api calls, loads, new chats and notices go into one log in the order they
 * happen, so an assertion on the log checks sequence as well as effect. A pane has no chat until a
 * test publishes one under its id, which is how the tests decide when the chat of a new pane
 * arrives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ChatGroupRegistry } from '../chat/state/chat-group-registry.ts';
import type { ChatGroupState } from '../chat/state/chat-group-state.ts';
import { ConversationActions } from './conversation-actions.ts';
import { PaneLayout } from './panes/pane-layout.ts';

function setUp(answers: Record<string, unknown> = {}) {
  const log: string[] = [];
  const chats = new ChatGroupRegistry();
  const layout = new PaneLayout();
  layout.attachCanvas({ clientWidth: 1900, clientHeight: 900 } as HTMLElement);
  // Logs the first argument alone, so an export shows as its format without the session id, and an
  // import, which passes nothing, as "import undefined". A name without a canned answer succeeds.
  const answer = (name: string) => async (argument: unknown) => {
    log.push(`${name} ${JSON.stringify(argument)}`);
    return answers[name] ?? { ok: true };
  };
  const actions = new ConversationActions({
    api: {
      chatSessionUpdate: answer('update'),
      chatSessionDelete: answer('delete'),
      chatSessionHistory: answer('history'),
      chatExport: answer('export'),
      chatImport: answer('import'),
    } as never,
    chats,
    layout,
    sessions: () => [{ id: 'a', archivedAt: '2026', unreadSince: null }],
    refreshSessions: async () => log.push('refresh'),
    onNoRoom: () => log.push('no room'),
    onFailed: ({ error }) => log.push(`failed ${error}`),
  });
  /** A chat that loads what it is told to, unless it refuses to start in a project. */
  const publish = (paneId: string, currentSessionId: string, refusesProject = false) => {
    const state = {
      currentSessionId,
      currentSessionProject: { projectRoot: '/work' },
      streaming: false,
    } as ChatGroupState;
    // Publishes a fresh state under the same pane, so a later lookup by session id finds the
    // conversation that was loaded.
    state.loadSession = async (id) => {
      log.push(`load ${paneId} ${id}`);
      publish(paneId, id);
      return true;
    };
    // Refuses only while a project is given, so a second try without one goes through.
    state.startNewChat = async (project) => {
      log.push(`new ${paneId} ${project?.projectRoot}`);
      return !(project && refusesProject);
    };
    chats.publish(paneId, state);
  };
  return { actions, layout, log, publish, view: (id: string) => layout.contentOf(id).view };
}

test('a conversation opens where it is, else in the pane in use, and shows the message that was looked for', async () => {
  const { actions, layout, log, publish, view } = setUp();
  publish('main', 'a');
  layout.split('main', 'row');
  publish('group-1', 'b');
  // The chat in main still holds a, though the pane shows settings: opening a must bring the chat
  // back without a load, hence the empty log.
  layout.setPaneContent('main', { view: 'settings' });
  assert.equal(await actions.open('a', 'm1'), true);
  assert.deepEqual([layout.getSnapshot().focusedId, view('main'), log], ['main', 'home', []]);
  const reveal = actions.getSnapshot().get('main')!;
  assert.equal(reveal.messageId, 'm1');
  actions.revealHandled(reveal.token);
  assert.equal(actions.getSnapshot().size, 0);

  await actions.open('c');
  // Not awaited yet: the new pane has no chat, and the call waits until group-2 is published.
  // Awaiting it here would never end.
  const beside = actions.openBeside('d');
  publish('group-2', 'new');
  await beside;
  assert.deepEqual([log, layout.getSnapshot().focusedId], [['load main c', 'load group-2 d'], 'group-2']);
  // The conversation d already has a tile, so the drop on the left edge adds no pane and the count
  // stays at three.
  await actions.openAt('main', 'left', 'd');
  assert.equal(layout.getSnapshot().groups.length, 3, 'a conversation is open once');
  layout.split('main', 'column');
  assert.deepEqual([await actions.openBeside('x'), log.at(-1)], [false, 'no room']);
});

test('deleting the conversation on show starts a new one in its project, or in none', async () => {
  const { actions, layout, log, publish, view } = setUp({ delete: { ok: true, wasLoaded: true } });
  publish('main', 'a', true);
  layout.setPaneContent('main', { view: 'settings' });
  await actions.onDelete('a');
  assert.deepEqual(log, ['delete "a"', 'new main /work', 'new main undefined', 'refresh']);
  assert.equal(view('main'), 'home');
  // The answer still says wasLoaded, but no tile holds b, so no new chat is started.
  await actions.onDelete('b');
  assert.deepEqual(log.slice(4), ['delete "b"', 'refresh']);
});

test('refusals are told or logged, and what the user called off is not', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const refused = { ok: false, error: 'no' };
  const { actions, log } = setUp({
    update: refused,
    delete: refused,
    export: refused,
    import: { ...refused, canceled: true },
  });
  await actions.onRename('a', 'x');
  await actions.onDelete('a');
  await actions.onShare('a');
  await actions.onImport();
  assert.deepEqual(
    warn.mock.calls.map((call) => call.arguments),
    [
      ['[qor] conversation update failed:', 'no'],
      ['[qor] conversation delete failed:', 'no'],
    ],
  );
  // The first two entries are the update and the delete. The canceled import leaves nothing after
  // its own call, neither a notice nor a refresh.
  assert.deepEqual(log.slice(2), ['export "markdown"', 'failed no', 'import undefined']);
  assert.deepEqual([actions.isArchived('a'), actions.isUnread('a'), actions.isArchived('b')], [true, false, false]);
});

test('a copied conversation is its text; an empty one leaves the clipboard alone', async (t) => {
  const messages = [
    { role: 'user', content: 'Hi' },
    { role: 'assistant', content: [{ text: 'x' }] },
  ];
  const copied: string[] = [];
  t.mock.method(navigator.clipboard, 'writeText', async (text: string) => void copied.push(text));
  await setUp({ history: { ok: true, messages } }).actions.onCopy('a');
  await setUp({ history: { ok: false, messages: [] } }).actions.onCopy('a');
  assert.deepEqual(copied, ['## user\n\nHi\n\n## assistant\n\n[{"text":"x"}]']);
});
