/*
 * Checks what a `SessionStore` lists, with a home of its own for each test: paging, filters,
 * titles and previews, the conversation to resume, and the lookup by pane. `storeWith` saves small
 * sessions and then sets their file times by hand, because the order of the list comes from those
 * times.
 */
import assert from 'node:assert/strict';
import { statSync, utimesSync, writeFileSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import type { ChatMessage } from '../../shared/chat-message.ts';
import type { SessionMetadata } from '../../shared/session-rows.ts';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { type SessionListQuery, toSessionSidebarRow } from './session-list.ts';
import { SessionStore } from './session-store.ts';

const user = (content: string): ChatMessage => ({ role: 'user', content });

/** The sessions are as old as their place in the list, in seconds; two in one second are equally old. */
async function storeWith(t: TestContext, sessions: [id: string, second: number, metadata?: SessionMetadata][]) {
  const store = new SessionStore({ home: temporaryHome(t) });
  for (const [id, second, metadata] of sessions) {
    await store.saveSession(id, [user(`Question ${id}`)]);
    if (metadata) await store.saveSessionMetadata(id, metadata);
    // The times are set last, since writing the transcript would renew them. The extra 0.4 ms
    // makes second 2 into 2000.4 ms, which a `Date` cuts to 2000: without rounding down in the
    // list, the cursor would lie before the rest of its own moment and those rows would be lost.
    utimesSync(store.folders.transcript(id), second, second + 0.0004);
  }
  return store;
}

test('pages follow one another without a gap, also between sessions of the same moment', async (t) => {
  const store = await storeWith(t, [
    ['a', 1],
    ['b', 2],
    ['c', 2],
    ['d', 2],
    ['e', 3],
  ]);
  const seen: string[] = [];
  // Pages of two cut through the three sessions of second 2: `e d`, then `c b` after the cursor
  // (2000, `d`), then `a`, then an empty page that ends the loop.
  let query: SessionListQuery = { limit: 2 };
  for (let page = store.listSessionsPage(query); page.length > 0; page = store.listSessionsPage(query)) {
    seen.push(...page.map(({ id }) => id));
    const { modifiedAt: before, id: beforeId } = page.at(-1)!;
    query = { limit: 2, before, beforeId };
  }
  assert.deepEqual(seen, ['e', 'd', 'c', 'b', 'a']);
  // `after` includes its own moment and `before` does not: 2000 ms stays in, 3000 ms is left out.
  assert.deepEqual(
    store.listSessionsPage({ after: new Date(2_000), before: new Date(3_000) }).map(({ id }) => id),
    ['d', 'c', 'b'],
  );
});

test('a list shows what was asked for', async (t) => {
  const child = { sessionKind: 'subagent', spawnId: 'spawn', subAgentTitle: 'Helper' } as const;
  const store = await storeWith(t, [
    ['loose', 1],
    ['project', 2, { projectRoot: '/work/a' }],
    ['other', 3, { projectRoot: '/work/b' }],
    ['routine', 4, { sessionKind: 'routine', routineId: 'r' }],
    ['child', 5, { ...child, originSessionId: 'loose' }],
    ['item', 6, { ...child, originSessionId: 'work-board:7' }],
    ['orphan', 7, child],
  ]);
  // The expected ids stand newest first. A limit of 2.9 counts as 2, and a slash at the end of a
  // project root makes no difference. `orphan` has no origin, so it is missing under both values
  // of `workBoardRuns` and appears once the flag is absent.
  for (const [query, ids] of [
    [{}, 'other project loose'],
    [{ kind: 'routine', routineId: 'r' }, 'routine'],
    [{ kind: 'all', limit: 2.9 }, 'orphan item'],
    [{ projectRoot: '/work/a/' }, 'project'],
    [{ projectRoot: '/work/a', includeUnscoped: true }, 'project loose'],
    [{ kind: 'subagent', workBoardRuns: true }, 'item'],
    [{ kind: 'subagent', workBoardRuns: false }, 'child'],
    [{ kind: 'subagent' }, 'orphan item child'],
    [{ kind: 'all', originSessionId: 'loose' }, 'child'],
  ] as const) {
    const listed = store.listSessionsPage(query).map(({ id }) => id);
    assert.equal(listed.join(' '), ids, JSON.stringify(query));
  }
  const [ref] = store.listSubAgentSessionsForOrigin('loose');
  assert.deepEqual([ref?.childSessionId, ref?.title, ref?.spawnId], ['child', 'Helper', 'spawn']);

  const item = store.getSessionListEntry('item')!;
  // The origin `work-board:7` is split up: 7 becomes the item's number, and the text itself is
  // dropped because a colon cannot occur in a session id.
  assert.deepEqual([item.workBoardItemId, item.originSessionId], [7, undefined]);
  assert.equal(toSessionSidebarRow('subagent', item)?.family, 'work-board');
  // One entry gives a row or null depending on the store that asks: a sub-agent's session has no
  // place in the main list.
  assert.equal(toSessionSidebarRow('main', item), null);
  assert.equal(toSessionSidebarRow('side-chat', store.getSessionListEntry('loose')!)?.family, 'side-chat');
});

test('a row tells the question and the last word, and a huge conversation is listed unread', async (t) => {
  const store = await storeWith(t, [['s', 1]]);
  const answer: ChatMessage = { role: 'assistant', content: `Yes.\n\n${'x'.repeat(300)}` };
  await store.saveSession('s', [user('First'), user('Second'), answer]);
  const entry = store.getSessionListEntry('s')!;
  // The title comes from the later question. In the preview the blank line shrinks to one space,
  // and `Yes. ` with 195 letters makes 200 characters.
  assert.deepEqual([entry.title, entry.preview], ['Second', `Yes. ${'x'.repeat(195)}`]);
  // The summary derived from loaded messages must agree with the one the list reads from the file,
  // or a row would change its text depending on who asked.
  assert.deepEqual(store.deriveSessionSummary('s', store.loadSession('s')), {
    title: entry.title,
    preview: entry.preview,
  });

  // 9 MiB lies above the 8 MiB up to which a transcript is read, so the row gets a fixed preview.
  // The file has no metadata either, and is still listed.
  writeFileSync(store.folders.transcript('huge'), ' '.repeat(9 * 1024 * 1024));
  assert.match(store.getSessionListEntry('huge')!.preview, /too long/);
  assert.equal(statSync(store.folders.transcript('huge')).size > 0, true);
});

test('the next start resumes the last conversation, but never the run of a routine', async (t) => {
  const store = await storeWith(t, [
    ['main', 1],
    ['run', 2, { sessionKind: 'routine' }],
  ]);
  const state = () => {
    const { mainActiveMode, mainActiveSessionId } = store.loadMainActiveSessionState()!;
    return [mainActiveMode, mainActiveSessionId];
  };
  assert.equal(store.loadMainActiveSessionState(), null);
  await store.markMainActiveResume('main');
  assert.deepEqual(state(), ['resume', 'main']);
  // Marking a routine's run also replaces the earlier mark: the state becomes `fresh` without an
  // id, and does not fall back to `main`.
  await store.markMainActiveResume('run');
  assert.deepEqual(state(), ['fresh', null]);
  await store.markMainActiveFresh();
  assert.deepEqual(state(), ['fresh', null]);
  // A state file with broken JSON counts as none, so the caller gets null and no exception.
  writeFileSync(store.folders.mainActiveState(), '{');
  assert.equal(store.loadMainActiveSessionState(), null);
});

test('a pane finds its conversation, also one that was saved by an earlier host', async (t) => {
  const store = await storeWith(t, [['s', 1, { paneTabId: 'tab' }]]);
  assert.equal(store.findPaneSession('tab'), 's');
  await store.saveSessionMetadata('s', { paneTabId: 'tab-2' });
  // Saving another tab id moves the session: the old tab must stop finding it, or two panes would
  // claim one conversation.
  assert.deepEqual([store.findPaneSession('tab'), store.findPaneSession('tab-2')], [undefined, 's']);
  await store.deleteSession('s');
  assert.equal(store.findPaneSession('tab-2'), undefined);
});
