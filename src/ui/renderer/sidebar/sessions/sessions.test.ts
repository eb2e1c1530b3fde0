/*
 * Exercises the session list and the stars against hand-made APIs. The list tests hold each answer
 * back and release it by index, so they can act while a request is still running. The star tests
 * use a plain array as the store and check which place a star gets, that a second toggle removes
 * it, and that a failure ends in a warning.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { StarredMessage } from '../../../../shared/session-rows.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import { SessionsList, type SidebarQuery } from './sessions-list.ts';
import { Starred } from './starred.ts';

/**
 * setImmediate fires after the waiting promise callbacks, which gives the list time to take an
 * answer and send its next request.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));
const sidebarOf = (...ids: string[]) => ({
  sidebar: { rows: ids.map((id) => ({ id, family: 'main', modifiedAt: '' })), hiddenRoots: {} },
});

/**
 * answers[n] resolves the request whose query is asked[n]. spawn starts as a no-op and is replaced
 * when the list's constructor subscribes.
 */
function listWithHeldAnswers() {
  const asked: SidebarQuery[] = [];
  const answers: ((answer: unknown) => void)[] = [];
  let spawn = () => {};
  const list = new SessionsList({
    chatSessions: (query) => {
      asked.push((query as { sidebar: SidebarQuery }).sidebar);
      return new Promise((resolve) => answers.push(resolve));
    },
    onAgentSpawnEvent: (handler) => ((spawn = handler), () => {}),
  });
  const ids = () => list.getSnapshot().sessions.map(({ id }) => id);
  return { list, asked, answers, ids, spawn: () => spawn() };
}

test('one request runs at a time, and all who ask meanwhile get one more with the latest query', async () => {
  const { list, asked, answers, ids, spawn } = listWithHeldAnswers();
  assert.equal(asked.length, 0);
  const first = list.refreshSessions();
  // The second call gets the promise of the running request and only marks that one more is due.
  assert.equal(list.refreshSessions(), first);
  list.configureSessions({ rootLimit: 6, expandedParentIds: [] });
  // Equal to the query just set, so it is ignored.
  list.configureSessions({ rootLimit: 6, expandedParentIds: [] });
  spawn();
  answers[0]!(sidebarOf('a'));
  await settle();
  // 20 is the list's initial limit. The repeated refresh, the new query and the spawn event share
  // one further request, which carries limit 6.
  assert.deepEqual(
    asked.map(({ rootLimit }) => rootLimit),
    [20, 6],
  );
  answers[1]!(sidebarOf('b'));
  // The first promise covers the follow-up request too, so it resolves only after the second
  // answer.
  await first;
  assert.deepEqual([asked.length, ids()], [2, ['b']]);
});

test('a refused listing changes nothing, nor does one that comes after the end', async () => {
  const { list, answers, ids } = listWithHeldAnswers();
  const before = list.refreshSessions();
  answers[0]!(sidebarOf('a'));
  await before;
  const refused = list.refreshSessions();
  // Has no sidebar record, so the list keeps its rows.
  answers[1]!({ ok: false, error: 'unauthorized-frame' });
  await refused;
  const late = list.refreshSessions();
  // Disposed while the request is still open, so its answer is dropped on arrival.
  list[Symbol.dispose]();
  answers[2]!(sidebarOf('late'));
  await late;
  assert.deepEqual(ids(), ['a']);
});

/**
 * m4 is entry 2 here but stands at place 3 in the history, since m2 and m3 have no entry of their
 * own.
 */
const entries = [
  { kind: 'user', text: 'Why?', messageId: 'm1' },
  { kind: 'reasoning', text: 'hm' },
  { kind: 'assistant', text: 'Because.', messageId: 'm4', streaming: false },
  { kind: 'assistant', text: 'not stored yet', streaming: true },
] as unknown as TranscriptEntries;

test('a star stands at the place of its message in the history, whatever the transcript made of it', async () => {
  const stars: StarredMessage[] = [];
  const history = ['m1', 'm2', 'm3', 'm4'].map((messageId, index) => ({ messageId, index }));
  const starred = new Starred({
    starredList: async () => [...stars],
    starredAdd: async (star) => {
      stars.push({ ...star, id: `star-${stars.length}`, starredAt: '' });
      return stars.at(-1)!;
    },
    starredRemove: async ({ id }) =>
      stars.splice(
        stars.findIndex((star) => star.id === id),
        1,
      ),
    chatSessionHistory: async () => ({ ok: true, messages: history }) as never,
  });
  // Only index 2 sets a star: 1 is reasoning, 3 has no message id and 9 is past the end.
  for (const index of [1, 2, 3, 9]) await starred.handleToggleStar(index, entries, 's1');
  assert.deepEqual(
    stars.map(({ messageIndex, role, text }) => [messageIndex, role, text]),
    [[3, 'assistant', 'Because.']],
  );
  assert.equal(starred.isEntryStarred(2, entries, 's1'), 'star-0');
  assert.deepEqual([starred.isEntryStarred(0, entries, 's1'), starred.isSessionStarred('s1')], [null, null]);

  // A blank title falls back to a text with the first eight characters of the session id.
  await starred.handleToggleSessionStar('0123456789', '  ');
  assert.equal(stars.at(-1)!.text, 'Conversation 01234567');
  assert.ok(starred.isSessionStarred('0123456789'));
  // Toggling the same message and conversation again removes both stars.
  await starred.handleToggleStar(2, entries, 's1');
  await starred.handleToggleSessionStar('0123456789');
  assert.deepEqual(stars, []);
});

test('a star that could not be set is reported, and the list stays', async () => {
  const warn = mock.method(console, 'warn', () => {});
  const starred = new Starred({
    starredList: async () => [],
    starredAdd: async () => Promise.reject(new Error('disk')),
    starredRemove: async () => undefined,
    chatSessionHistory: async () => ({ ok: false, messages: [] }),
  });
  await starred.handleToggleSessionStar('s1', 'Title');
  // The first warning is the one from the toggle, because the constructor's own reading of the
  // list succeeds.
  assert.equal(warn.mock.calls[0]?.arguments[0], '[useStarred] session toggle failed');
  mock.restoreAll();
});
