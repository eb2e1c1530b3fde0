/*
 * Checks the listing of conversations, their display and the sidebar tree. The first tests run on
 * real session stores in a temporary home, where every stored session gets a file time of its own,
 * so that "newest first" has one right answer. The sidebar cases need no store: they build rows by
 * hand and pass them through the query parser into the tree builder.
 */
import assert from 'node:assert/strict';
import { utimesSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import type { SessionMetadata, SessionSidebarRow, SessionStoreName } from '../../../shared/session-rows.ts';
import { workBoardOriginSessionId } from '../../../shared/session-ids.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { attachLogTarget } from '../../logging/logger.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import { startConversation } from '../conversation.fixture.ts';
import { listChatSessions } from './chat-sessions.ts';
import type { SessionActivity, SubAgentRunnerPort } from './contracts.ts';
import { loadLiveSessionForDisplay, loadSessionMessagesForDisplay } from './session-display.ts';
import type { ChatSessionsContext } from './session-row-reader.ts';
import { parseSessionsQuery } from './sessions-query.ts';
import { buildSidebarTree } from './sidebar-tree.ts';

attachLogTarget({ write: () => {} });

async function startSessions(t: TestContext) {
  const home = temporaryHome(t);
  // The three stores share one home and differ by name, so the listing has to merge them.
  const managerOf = (name: SessionStoreName) => ({ sessions: new SessionStore({ name, home }) });
  const [memoryManager, sideChatMemoryManager, subAgentMemoryManager] = [
    managerOf('main'),
    managerOf('side-chat'),
    managerOf('subagent'),
  ];
  const chat = await startConversation({ text: '' }, { memoryManager });
  t.after(() => chat[Symbol.asyncDispose]());
  // The runner below hands out this same map, so an entry that a test sets later shows up in the
  // next listing.
  const activity = new Map<string, SessionActivity>();
  const deps: ChatSessionsContext = {
    conversationLoop: chat.loop,
    memoryManager,
    sideChatMemoryManager,
    subAgentMemoryManager,
    workBoardStore: {
      // Item 7 is the one item on the board. A run of any other item has lost its origin.
      get: (id) => (id === 7 ? { status: 'found', item: { title: 'Fix the roof' } } : { status: 'missing' }),
    },
    // The cast is needed because just the two methods that a listing may call are here. The
    // mailbox methods are absent.
    getSubAgentRunner: () =>
      ({
        getSessionActivitySnapshot: () => activity,
        listSubAgentSessionParents: () => [],
      }) as unknown as SubAgentRunnerPort,
  };
  let minute = 0;
  const add = async (store: SessionStore, id: string, metadata: SessionMetadata = {}) => {
    await store.saveSession(id, [{ role: 'user', content: `Question of ${id}` }]);
    await store.saveSessionMetadata(id, metadata);
    // Each added session is one minute newer than the one before: the first gets 00:01, the second
    // 00:02. utimesSync takes seconds, hence the division.
    const time = Date.UTC(2027, 0, 1, 0, (minute += 1)) / 1_000;
    // Set after both saves, since writing the transcript would move its time to the present again.
    utimesSync(store.folders.transcript(id), time, time);
  };
  return {
    deps,
    activity,
    add,
    main: memoryManager.sessions,
    subAgents: subAgentMemoryManager.sessions,
    sideChats: sideChatMemoryManager.sessions,
  };
}

const ids = (rows: readonly { id: string }[] | undefined) => rows?.map(({ id }) => id);

// By order of adding, the times run from old at 00:01, child, grandchild, board, board-lost,
// elsewhere and routine to side at 00:08. The expected lists below follow from these.
test('a page of conversations of all kinds, newest first, and what happens beyond it', async (t) => {
  const { deps, activity, add, main, subAgents, sideChats } = await startSessions(t);
  const child = (originSessionId: string): SessionMetadata => ({ sessionKind: 'subagent', originSessionId });
  await add(main, 'old');
  await add(subAgents, 'child', child('old'));
  await add(subAgents, 'grandchild', child('child'));
  await add(subAgents, 'board', child(workBoardOriginSessionId(7)));
  await add(subAgents, 'board-lost', child(workBoardOriginSessionId(8)));
  await add(main, 'elsewhere', { projectRoot: '/nowhere', projectName: 'Closed' });
  await add(main, 'routine', { sessionKind: 'routine' });
  await add(sideChats, 'side');
  activity.set('grandchild', { running: true, attention: false });

  // Without families the answer holds main conversations alone: the routine is left out although
  // it is newer and lies in the same store.
  assert.deepEqual(ids((await listChatSessions(deps, {})).sessions), ['elsewhere', 'old']);
  // A limit of 0 still gives one row, and a malformed sidebar does no harm as long as no families
  // are named.
  assert.deepEqual(ids((await listChatSessions(deps, { limit: 0, sidebar: 'ignored' })).sessions), ['elsewhere']);
  const answer = await listChatSessions(deps, {
    limit: 4,
    families: ['main', 'routine', 'side-chat', 'subagent', 'work-board'],
    sidebar: { rootLimit: 1, expandedParentIds: ['old'] },
  });
  // The four newest would include board-lost at 00:05, but its board item is missing. It drops
  // out, and board at 00:04 takes the fourth place.
  assert.deepEqual(ids(answer.sessions), ['side', 'routine', 'elsewhere', 'board']);
  assert.equal(answer.sessions[2]!.projectRoot, undefined, 'its folder is no longer open to Qor');
  assert.equal(answer.sessions[3]!.title, 'Fix the roof');
  // The running grandchild comes first, then the unfolded parent old with its child. The ancestors
  // of grandchild are these same two, and they are not repeated.
  assert.deepEqual(ids(answer.related), ['grandchild', 'old', 'child']);
  assert.deepEqual(ids(answer.sidebar?.rows), ['side', 'grandchild', 'old', 'child']);
  // Of the roots without a project one is shown, side. The rest, routine, elsewhere and board,
  // make 3. The key is empty because elsewhere has lost its project root.
  assert.deepEqual(answer.sidebar?.hiddenRoots, { '': 3 });

  // Asking for the closed project by its path finds nothing either, though a session was stored
  // with it.
  assert.deepEqual((await listChatSessions(deps, { projectRoot: '/nowhere', families: ['main'] })).sessions, []);
  assert.deepEqual(ids((await listChatSessions(deps, { families: ['routine'], limit: 1 })).sessions), ['routine']);
  // With families named the sidebar is checked, and this one lacks expandedParentIds.
  await assert.rejects(listChatSessions(deps, { families: ['main'], sidebar: { rootLimit: 1 } }), {
    message: 'Invalid sidebar query',
  });
});

test('a conversation is shown as it is stored, and as it is now', async (t) => {
  const { deps, add, main } = await startSessions(t);
  await add(main, 'stored', { title: 'A stored one', summaryPreamble: 'Before' });
  const stored = loadSessionMessagesForDisplay(deps, 'stored');
  // The preamble is reported by its length: "Before" has 6 characters.
  assert.partialDeepStrictEqual(stored, {
    ok: true,
    sessionKind: 'main',
    sessionTitle: 'A stored one',
    preambleChars: 6,
  });
  assert.equal(stored.messages[0]?.content, 'Question of stored');
  // An unknown id, a path that climbs out of the folder and a value that is no string all get the
  // same empty answer, and none of them throws.
  for (const id of ['missing', '../stored', 7]) {
    assert.deepEqual(loadSessionMessagesForDisplay(deps, id), { ok: false, messages: [] });
  }
  // The second way of display takes no id: it shows the session that the loop holds, so that one
  // has to be loaded first.
  await deps.conversationLoop.loadSession('stored');
  assert.partialDeepStrictEqual(loadLiveSessionForDisplay(deps), { sessionId: 'stored', sessionTitle: 'A stored one' });
});

/**
 * The hour sets the age of a row, so a higher number is newer. Later fields replace the defaults.
 */
const row = (id: string, hour: number, more: Partial<SessionSidebarRow> = {}): SessionSidebarRow => ({
  id,
  modifiedAt: new Date(Date.UTC(2027, 0, 1, hour)).toISOString(),
  title: id,
  sessionKind: 'main',
  family: 'main',
  ...more,
});
/**
 * Children sit at hour 0, older than the roots here, so none of them is shown for being recent.
 */
const childOf = (id: string, originSessionId: string, more = {}) =>
  row(id, 0, { family: 'subagent', sessionKind: 'subagent', originSessionId, ...more });
const archivedAt = '2027-01-01T00:00:00.000Z';
const pane = { id: 'tab', modifiedAt: row('', 9).modifiedAt, boundSessionIds: ['bound'] };

// Each case gives a name, the rows, what its query adds, the ids shown in order, and how many
// roots are hidden per project. With a root limit of 1, the first case shows a and c, since c is
// in project /p and counts apart, and hides b. In the circle no row has a parent outside it, yet
// both must appear. In the last case the closed pane's chat is newer but is neither shown nor
// counted as hidden.
for (const [name, rows, query, shown, hidden] of [
  [
    'the latest of each project',
    [row('a', 3), row('b', 2), row('c', 1, { projectRoot: '/p' })],
    {},
    ['a', 'c'],
    { '': 1 },
  ],
  ['what is pinned comes first', [row('a', 3), row('b', 2)], { pinnedSessionIds: ['b'] }, ['b'], { '': 1 }],
  ['what is running stays', [row('a', 3), row('b', 2), childOf('busy', 'b')], {}, ['a', 'b', 'busy'], {}],
  ['an archived parent hides its children', [row('a', 3, { archivedAt }), childOf('x', 'a')], {}, [], {}],
  [
    'unless one is running',
    [row('a', 3, { archivedAt }), childOf('busy', 'a'), childOf('x', 'a')],
    {},
    ['a', 'busy'],
    {},
  ],
  ['or they are asked for', [row('a', 3, { archivedAt })], { showArchived: true }, ['a'], {}],
  ['links in a circle', [childOf('a', 'b'), childOf('b', 'a')], {}, ['a', 'b'], {}],
  ['another project has no children here', [row('a', 3), childOf('x', 'a', { projectRoot: '/p' })], {}, ['a', 'x'], {}],
  [
    'the chats of open panes only',
    [
      row('bound', 1, { family: 'side-chat', paneTabId: 'tab' }),
      row('closed', 2, { family: 'side-chat', paneTabId: 'gone' }),
    ],
    { surfaces: [pane] },
    ['bound'],
    {},
  ],
] as const) {
  test(`a sidebar shows the roots that matter: ${name}`, () => {
    // The case's query is spread last, over a limit of one root per project and no unfolded
    // parents.
    const sidebar = { rootLimit: 1, expandedParentIds: [], ...query };
    // Going through the parser gives the tree builder the same form of query that listChatSessions
    // hands it.
    const parsed = parseSessionsQuery({ families: ['main'], sidebar }).sidebar!;
    // Just the id "busy" runs, so a case opts in by naming a row that way.
    const activity = new Map([['busy', { running: true, attention: false }]]);
    const tree = buildSidebarTree({}, rows, activity, parsed);
    assert.deepEqual(ids(tree.rows), shown);
    assert.deepEqual(tree.hiddenRoots, hidden);
  });
}
