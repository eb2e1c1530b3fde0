/*
 * Exercises the memory handlers through test windows, on real notes, sessions and usage logs in a
 * temporary home. The two services that refresh the preferences and the long-term memory are stubs
 * with fixed outcomes. Tests first put data in place through the memory manager or straight into
 * files, then ask as a window would and compare the answers. One test calls the reader of the
 * usage log directly, to choose its limit to the byte.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import type { SessionStoreName } from '../../../shared/session-rows.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { attachLogTarget } from '../../logging/logger.ts';
import { LongTermMemory, MemoryManager } from '../../memory/memory-manager.ts';
import { MemorySaveNotices } from '../../memory/save-notices.ts';
import { MemoryUsageLog, memoryUsagePath } from '../../memory/usage-log.ts';
import { SessionSearchRows } from '../../sessions/search-index-rows.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import type { MemoryDomainContext } from './memory-context.ts';
import { registerMemoryIpc } from './register-memory-ipc.ts';
import { readUsageTail } from './usage-tail.ts';

// Swallows log output, so that expected failures don't clutter the test report.
attachLogTarget({ write: () => {} });

const { memory } = CHANNELS;

function startDomain(t: TestContext) {
  const home = temporaryHome(t);
  const longTerm = new LongTermMemory(home);
  const createSearch = (store: SessionStore) => new SessionSearchRows(store);
  // The three managers share one long-term memory but have a session store each, so notes are
  // common to them and conversations are not.
  const managerOf = (name: SessionStoreName) =>
    new MemoryManager(longTerm, new SessionStore({ name, home, createSearch }));
  const memoryManager = managerOf('main');
  memoryManager.load();
  // The index is closed when the test ends, whether it passed or failed.
  t.after(() => memoryManager.sessions.closeSearchIndex());
  const windows = openTestWindows();
  // One refresh rejects with a coded error and the other succeeds with nothing to do, which gives
  // the last test both outcomes without a model.
  const services = {
    memoryManager,
    sideChatMemoryManager: managerOf('side-chat'),
    subAgentMemoryManager: managerOf('subagent'),
    memorySaveNotices: new MemorySaveNotices({ memoryManager }),
    preferenceRefreshService: { refresh: () => Promise.reject(new CodedError('user-preferences-too-long')) },
    memoryConsolidationService: { refresh: async () => ({ global: { status: 'empty', sourceCount: 0 } }) },
    conversationLoop: { getSessionProjectContext: () => ({}) },
  };
  registerMemoryIpc({ ...windows.context, ...services } as unknown as MemoryDomainContext);
  return { home, memoryManager, ...windows };
}

test('the panel tells where a note was learned, when it was of use, and what became of it', async (t) => {
  const { home, memoryManager, ask } = startDomain(t);
  await memoryManager.sessions.saveSession('s1', [
    { role: 'user', content: 'I drink green tea.', meta: { messageId: 'm1', createdAt: 1 } },
  ]);
  // Points at the message saved just above, so the origin can be followed back to its words.
  const origin = { v: 1, sessionId: 's1', messageId: 'm1', store: 'main' } as const;
  const { entry } = await memoryManager.saveMemory('Tea', 'Green.', { origin }, 'assistant');
  // Session 's9' was not saved, so this note has an origin that leads nowhere; the next note has
  // no origin at all.
  const gone = await memoryManager.saveMemory('Old', 'x', { origin: { ...origin, sessionId: 's9' } }, 'assistant');
  await memoryManager.saveMemory('Own', 'x', {}, 'user');
  const log = new MemoryUsageLog({ qorDir: home });
  for (const via of ['injected', 'read'] as const) {
    // The id is written in capitals to show that uses are matched to a note regardless of case.
    log.record({ memoryIds: [entry.id!.toUpperCase()], via, sessionId: 's1', anchorMessageId: 'm1' });
    // Waiting after each record fixes their order in the log, which the check for newest first
    // relies on.
    await log.whenIdle();
  }
  const summaries = await ask(memory.summariesGet);
  assert.equal(summaries.ok, true);
  // 'Tea' was used twice, 'Old' has lost its session and 'Own' has no origin. The statuses are
  // sorted because the order of the notes is not what is tested.
  assert.deepEqual(
    summaries.ok && summaries.entries.map(({ origin: { status }, useCount }) => `${status} ${useCount}`).toSorted(),
    ['absent 0', 'recorded 2', 'unavailable 0'],
  );
  assert.equal(summaries.ok && 'incomplete' in summaries, false);

  // A line that the reader can't use is skipped: the two good uses are still told, and
  // `incomplete` says that something is missing.
  appendFileSync(memoryUsagePath(home), '{"v":2}\n');
  const detail = await ask(memory.detailGet, entry.id!);
  assert.equal(detail.ok, true);
  if (!detail.ok) return;
  const { status, quote, title } = detail.origin as { status: string; quote?: string; title?: string };
  // The summary said 'recorded'; the detail looks the message up and so can say 'resolved' and
  // quote it.
  assert.deepEqual([status, quote, title], ['resolved', 'I drink green tea.', 'I drink green tea.']);
  assert.deepEqual(
    detail.usage.entries.map(({ via }) => via),
    ['read', 'injected'],
  );
  assert.equal(detail.usage.incomplete, true);
  assert.equal(detail.history.entries[0]?.op, 'created');
  const other = await ask(memory.detailGet, gone.entry.id!);
  assert.equal(other.ok && other.origin.status, 'unavailable');
  // Text that is no id at all is told apart from a well-formed id that belongs to no note.
  assert.deepEqual(await ask(memory.detailGet, 'x'), { ok: false, error: 'invalid-input' });
  assert.deepEqual(await ask(memory.detailGet, '11111111-1111-4111-8111-111111111111'), {
    ok: false,
    error: 'not-found',
  });
});

test('only the end of a long log is read, and never half a line', async (t) => {
  const home = temporaryHome(t);
  // The log is written directly here, so its directory has to be made first.
  mkdirSync(`${home}/memories`);
  const line = (sessionId: string) =>
    `${JSON.stringify({ v: 1, memoryId: '11111111-1111-4111-8111-111111111111', via: 'read', sessionId, at: '2026-01-01T00:00:00Z' })}\n`;
  writeFileSync(memoryUsagePath(home), ['a', 'b', 'c'].map(line).join(''));
  // The three lines are equally long, so two lines and 5 bytes begin inside the end of line 'a'.
  // That fragment is dropped, 'b' and 'c' remain, and both flags report the cut.
  const { entries, incomplete, limited } = await readUsageTail(home, line('a').length * 2 + 5);
  assert.deepEqual([entries.map(({ sessionId }) => sessionId), incomplete, limited], [['b', 'c'], true, true]);
});

test('the user finds notes and conversations, deletes a note and puts it back', async (t) => {
  const { memoryManager, ask, askRaw } = startDomain(t);
  await memoryManager.sessions.saveSession('s1', [{ role: 'user', content: 'Where is the harbour?' }]);
  const { entry } = await memoryManager.saveMemory('Harbour', 'In the north.', {}, 'user');
  const found = await ask(memory.entriesSearch, 'harbour');
  assert.deepEqual(found.ok && found.notes.map(({ title }) => title), ['Harbour']);
  // Searching and listing answer in the same shape, and here with the same message, as the session
  // has just the one.
  for (const answer of [await ask(memory.sessionsSearch, 'harbour'), await ask(memory.sessionsList)]) {
    assert.deepEqual(answer.ok && answer.sessions.map(({ sessionId, matchedMessage }) => [sessionId, matchedMessage]), [
      ['s1', 'Where is the harbour?'],
    ]);
  }
  const deleted = await ask(memory.entriesDelete, entry.filename);
  assert.equal(deleted.ok, true);
  assert.deepEqual(memoryManager.listMemoryEntries(), []);
  const undoToken = (deleted as { undoToken: string }).undoToken;
  assert.deepEqual(await ask(memory.undo, undoToken), { ok: true, undone: 'deleted', title: 'Harbour' });
  // A token is good for one undo; the note is already back.
  assert.deepEqual(await ask(memory.undo, undoToken), { ok: false, error: 'not-found' });
  // Narrowing the search to a project is refused for a folder that is not open, before any notes
  // are given out.
  const refused = await askRaw(memory.entriesSearch, ['x', { projectRoot: '/not/opened' }]);
  assert.deepEqual(refused, { ok: false, error: 'project-not-allowed' });
});

test('the documents that every conversation begins with are read and written', async (t) => {
  const { memoryManager, ask, askRaw } = startDomain(t);
  const index = (await ask(memory.indexGet)) as string;
  assert.match(index, /^# Qor Memory Index\n/);
  // The first text is what the caller believes is stored. It differs from the index, so nothing is
  // written; the next line passes the real text and succeeds.
  assert.deepEqual(await ask(memory.indexUpdateIfUnchanged, 'old', 'new'), { ok: false, error: 'changed' });
  assert.deepEqual(await ask(memory.indexUpdateIfUnchanged, index, `${index}\nMine`), { ok: true });
  assert.deepEqual(await ask(memory.indexSectionsUpdate, { urgentMemory: 'Call Ann', references: '' }), { ok: true });
  // `[^]*` also matches line breaks, so this shows that the section was filled and that 'Mine',
  // added outside it, is still there further down.
  assert.match(memoryManager.memoryIndex, /## Urgent Memory\n\nCall Ann\n[^]*Mine/);
  assert.deepEqual(await ask(memory.userPrefsUpdate, 'Tea'), { ok: true });
  assert.equal(await ask(memory.userPrefsGet), 'Tea');
  // `askRaw` gets a number past the types, to reach the handler's own check.
  assert.deepEqual(await askRaw(memory.agentsMdUpdate, [7]), { ok: false, error: 'invalid-content' });
  const refresh = await ask(memory.userPrefsRefresh);
  // The code of the error thrown by the stub arrives at the window as `error`.
  assert.equal(!refresh.ok && refresh.error, 'user-preferences-too-long');
  assert.deepEqual(await ask(memory.longTermRefresh), { ok: true, global: { status: 'empty', sourceCount: 0 } });
});
