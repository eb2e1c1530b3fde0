/*
 * Exercises conversation search through a real store and real SQLite files in a temporary folder.
 * A test saves transcripts in a home of its own and searches through the store, or through a new
 * store on the same home, which stands for the next start. Some tests open the index file beside
 * the store, to remove a row, set the rebuild mark or read file modes.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ChatMessage } from '../../shared/chat-message.ts';
import { SessionSearchIndex } from './search-index.ts';
import { SessionSearchRows } from './search-index-rows.ts';
import { SessionStore } from './session-store.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-search-'));
after(() => rmSync(root, { recursive: true }));

let homes = 0;
const storeIn = (home: string) => new SessionStore({ home, createSearch: (store) => new SessionSearchRows(store) });
const newHome = () => join(root, String((homes += 1)));
const said = (...texts: string[]): ChatMessage[] =>
  texts.map((content, index) => ({ role: index % 2 === 0 ? 'user' : 'assistant', content }));
const idsOf = (hits: { sessionId: string }[]) => hits.map(({ sessionId }) => sessionId);

/** A session that was last changed at the given second. */
async function save(store: SessionStore, sessionId: string, second: number, ...texts: string[]) {
  await store.saveSession(sessionId, said(...texts));
  // A row takes its time from the transcript's modification time, so this must be set before the
  // metadata is saved again.
  utimesSync(store.folders.transcript(sessionId), second, second);
  await store.saveSessionMetadata(sessionId, store.loadSessionMetadata(sessionId) ?? {});
}

test('conversations are found by what was said in them, the latest first', async () => {
  const store = storeIn(newHome());
  const key = `ghp_${'a1'.repeat(18)}`;
  // Saved in the order new, old, middle, so that the order of saving cannot pass for the order of
  // time.
  await save(store, 'new', 300, 'How do I move "the table"?', `데이터베이스 이전 계획 100% ${key} jo@example.org`);
  await save(store, 'old', 100, 'Move THE TABLE back');
  await save(store, 'middle', 200, 'the table_of contents');
  await store.saveSession('tool', [
    ...said('x'),
    { role: 'tool_result', toolUseId: 't', content: 'the table of a tool' },
  ]);

  // Three characters or more are looked up as one literal phrase, in which quotes and OR are plain
  // text. Two characters take the LIKE path, where an unescaped e_ would match an e before any
  // character. One character finds nothing, and the key was scrubbed before it was stored.
  for (const [text, found] of [
    ['the table', ['new', 'middle', 'old']],
    ['"the table"', ['new']],
    ['the table OR x', []],
    ['베이스 이', ['new']],
    ['계획', ['new']],
    ['0%', ['new']],
    ['e_', ['middle']],
    ['e', []],
    ['a1a1a1', []],
  ] as const) {
    assert.deepEqual(idsOf(store.searchSessions(text)), found, text);
  }
  const [hit] = store.searchSessions('계획');
  // The match starts at index 37, less than the lead of 40, so the excerpt begins at 0 without an
  // ellipsis. The line break between the two messages is shown as a space.
  assert.equal(
    hit?.matchedMessage,
    'How do I move "the table"? 데이터베이스 이전 계획 100% [REDACTED:TOKEN] jo@example.org',
  );
  assert.equal(hit.timestamp, new Date(300_000).toISOString());
});

test('a search keeps to a kind of chat and to a project', async () => {
  const store = storeIn(newHome());
  // One root is saved with a slash at its end and searched without it: both go through the same
  // key.
  for (const [id, metadata] of [
    ['loose', {}],
    ['one', { projectRoot: '/p/one' }],
    ['two', { projectRoot: '/p/two/' }],
    ['routine', { sessionKind: 'routine', routineId: 'r1' }],
  ] as const) {
    await store.saveSessionMetadata(id, metadata);
    await store.saveSession(id, said('the same words'));
  }
  const find = (options: object) => idsOf(store.searchSessions('same words', options)).sort();
  assert.deepEqual(find({}), ['loose', 'one', 'two']);
  assert.deepEqual(find({ projectRoot: '/p/two' }), ['two']);
  assert.deepEqual(find({ projectRoot: '/p/two', includeUnscoped: true }), ['loose', 'two']);
  assert.deepEqual(find({ kind: 'all', routineId: 'r1' }), ['routine']);

  await store.detachSessionsFromProject('/p/one');
  assert.deepEqual(find({ projectRoot: '/p/one' }), []);
  assert.deepEqual(find({ projectRoot: '/p/one', includeUnscoped: true }), ['loose', 'one']);
  await store.deleteSession('two');
  // A late metadata save must not bring the row back: no transcript, no row.
  await store.saveSessionMetadata('two', {});
  assert.deepEqual(find({}), ['loose', 'one']);
});

test('an index that is damaged, empty or half made is completed at the start, a whole one is trusted', async () => {
  const home = newHome();
  const store = storeIn(home);
  await store.saveSession('a', said('some words'));
  await store.saveSession('b', said('more words'));
  const index = new SessionSearchIndex(store.folders.search);
  const change = (work: () => void) => {
    assert.ok(index.open());
    work();
    index.close();
  };
  const afterStart = async () => {
    const next = storeIn(home);
    await next.verifyOrRebuildSearchIndex();
    return idsOf(next.searchSessions('words')).sort();
  };

  // One row is left and no mark is set, so the start takes the index as whole and b stays unfound.
  change(() => index.deleteSession('b'));
  assert.deepEqual(await afterStart(), ['a']);
  change(() => (index.isRebuilding = true));
  assert.deepEqual(await afterStart(), ['a', 'b']);
  change(() => assert.equal(index.isRebuilding, false));
  await SessionSearchIndex.deleteFile(store.folders.search);
  assert.deepEqual(await afterStart(), ['a', 'b']);
  // SQLite refuses this file, so a search finds nothing instead of throwing, and the next start
  // deletes the file and builds the index anew.
  writeFileSync(index.getDbPath(), 'no database at all, but long enough to look like a damaged one'.repeat(20));
  assert.deepEqual(store.searchSessions('words'), []);
  assert.deepEqual(await afterStart(), ['a', 'b']);
});

test('a store without conversations gets no index before it has one to keep', async () => {
  const store = storeIn(newHome());
  await store.verifyOrRebuildSearchIndex();
  assert.equal(existsSync(store.folders.search), false);
  await store.saveSession('a', said('some words'));
  assert.deepEqual(idsOf(store.searchSessions('words')), ['a']);
});

test('a rebuild that the end of the application cuts short goes on with the next start', async () => {
  const home = newHome();
  const store = storeIn(home);
  for (const id of ['a', 'b', 'c']) await store.saveSession(id, said('words'));
  await SessionSearchIndex.deleteFile(store.folders.search);
  // Left running, so that the request to stop comes while it waits. It looks for that request
  // before each session, and its mark stays in the file.
  const rebuild = store.verifyOrRebuildSearchIndex();
  store.closeSearchIndex();
  await rebuild;
  assert.ok(store.searchSessions('words').length < 3);
  await storeIn(home).verifyOrRebuildSearchIndex();
  assert.equal(store.searchSessions('words').length, 3);
});

test('nobody else can read the index', { skip: process.platform === 'win32' }, async () => {
  const store = storeIn(newHome());
  await store.saveSession('a', said('words'));
  chmodSync(store.folders.search, 0o755);
  const index = new SessionSearchIndex(store.folders.search);
  index.open();
  // Read while the index is open, since SQLite removes the -wal file when the last connection
  // closes. The mask drops the file type bits.
  const modes = ['', '/index.db', '/index.db-wal'].map((name) => statSync(store.folders.search + name).mode & 0o777);
  index.close();
  assert.deepEqual(modes, [0o700, 0o600, 0o600]);
});
