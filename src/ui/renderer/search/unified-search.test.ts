import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import type { MemoryNote, MemorySession } from '../../../contract/types/memory.ts';
import { type NoteResult, type SearchApi, UnifiedSearch } from './unified-search.ts';

// Only setTimeout is replaced. setImmediate stays real, and settled depends on it.
beforeEach(() => mock.timers.enable({ apis: ['setTimeout'] }));
afterEach(() => mock.timers.reset());

const note = (filename: string): MemoryNote => ({ filename, title: filename, content: '', updatedAt: '' });
const session = (sessionId: string): MemorySession => ({ sessionId, timestamp: '', matchedMessage: '' });
/**
 * Waits one turn of the event loop, by which time the promise chains that can go on have run out.
 */
const settled = () => new Promise(setImmediate);
const names = (results: readonly NoteResult[]) => results.map(({ filename }) => filename);

function open() {
  const searches: { query: string; answer: PromiseWithResolvers<void> }[] = [];
  const api = {
    memoryGetAgentsMd: async () => 'Answer in short sentences.',
    memoryGetUserPrefs: async () => '',
    memoryGetIndex: async () => '# Index\nLocks',
    memoryGetSummaries: async () => ({ ok: true, notes: [note('a.md')], entries: [] }),
    memoryListSessions: async () => ({ ok: true, sessions: [session('s1'), session('s2')] }),
    memorySearchEntries: async (query: string) => {
      const answer = Promise.withResolvers<void>();
      searches.push({ query, answer });
      await answer.promise;
      return { ok: true, notes: [note(`${query}.md`)] };
    },
    memorySearchSessions: async () => ({ ok: true, sessions: [session('s2')] }),
  };
  const search = new UnifiedSearch(api as unknown as SearchApi);
  return { search, api, searches };
}

test('typing searches once, the newest words win, and no words show everything again', async () => {
  const { search, searches } = open();
  search.follow({ isDefault: true });
  await settled();
  const all = ['AGENTS.md', 'user-preferences.md', 'MEMORY.md', 'a.md'];
  assert.deepEqual(names(search.getSnapshot().noteResults), all);

  // Each word stops the timer of the one before, so 200 ms later only 'lock' is asked.
  for (const text of ['l', 'lo', 'lock']) search.setQuery(text);
  mock.timers.tick(200);
  assert.equal(search.getSnapshot().loading, true);
  search.setQuery('locks');
  mock.timers.tick(200);
  await settled();
  assert.deepEqual(
    searches.map(({ query }) => query),
    ['lock', 'locks'],
  );
  // The newer search is answered first. The answer for 'lock' comes after it and must change
  // nothing.
  searches[1]!.answer.resolve();
  await settled();
  searches[0]!.answer.resolve();
  await settled();
  const { noteResults, sessionResults, loading } = search.getSnapshot();
  assert.deepEqual([names(noteResults), sessionResults.length, loading], [['MEMORY.md', 'locks.md'], 1, false]);

  // A blank query shows the catalogue already held, so no third search is asked.
  search.setQuery(' ');
  assert.deepEqual(names(search.getSnapshot().noteResults), all);
  assert.equal(searches.length, 2);
});

test('another project is read anew, and a failure shows nothing of the one before', async () => {
  const { search, api } = open();
  const leave = search.follow({ projectRoot: '/a', isDefault: false });
  await settled();
  leave();
  // The store holds this same object, so the replaced method is what the second reading meets.
  api.memoryGetIndex = () => Promise.reject(new Error('gone'));
  search.follow({ projectRoot: '/b', isDefault: false });
  await settled();
  const { noteCatalog, noteResults, sessionResults, catalogRevision, loading, summaries } = search.getSnapshot();
  assert.deepEqual([noteCatalog, noteResults, sessionResults], [[], [], []]);
  // The revision is 2 because the reading of /a and the failed one of /b both count.
  assert.deepEqual([catalogRevision, loading, summaries], [2, false, { ok: false, error: 'read-failed' }]);
});
