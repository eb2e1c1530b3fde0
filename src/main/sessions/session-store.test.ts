/*
 * Runs a SessionStore on a temporary home and checks both what its methods answer and what then
 * lies in the session files. Small builders make rows with predictable message ids, so a loaded
 * conversation can be compared by its ids. Several tests write or age a file behind the store's
 * back and then ask the store about it. Calls are awaited one by one except where overlap is the
 * subject: there they start together, and the order in which they were made decides the expected
 * result.
 */
import assert from 'node:assert/strict';
import { appendFileSync, existsSync, mkdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import type { ChatMessage } from '../../shared/chat-message.ts';
import type { CompactionCheckpoint } from '../../shared/session-rows.ts';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { SessionStore } from './session-store.ts';

const user = (id: string, content = id): ChatMessage => ({ role: 'user', content, meta: { messageId: id } });
/**
 * With no calls the spread adds nothing, so the row has no toolCalls key at all rather than an
 * empty list.
 */
const answer = (id: string, calls: string[] = []): ChatMessage => ({
  role: 'assistant',
  content: id,
  ...(calls.length > 0 && { toolCalls: calls.map((call) => ({ id: call, name: 'read_file', input: {} })) }),
  meta: { messageId: id },
});
/**
 * The message id comes from the call, so result('t1') is found again as 'result-t1'.
 */
const result = (call: string, content = 'ok'): ChatMessage => ({
  role: 'tool_result',
  toolUseId: call,
  content,
  meta: { messageId: `result-${call}` },
});
const ids = (rows: ChatMessage[] | null) => rows?.map((row) => row.meta?.messageId);
const checkpoint = (compactNum: number): CompactionCheckpoint => ({
  id: `c${compactNum}`,
  triggeredAt: '2026-01-01T00:00:00.000Z',
  trigger: 'manual',
  ctxUsageAtTrigger: 0.5,
  summary: null,
  messageCountAtTrigger: 1,
  compactNum,
});
/**
 * Pruning after a rewind looks at compactBoundary and compactNum together; a row that lacks either
 * one discards nothing.
 */
const boundary = (compactNum: number): ChatMessage => ({
  role: 'user',
  content: 'Summary',
  meta: { messageId: `b${compactNum}`, compactBoundary: true, compactNum },
});

function openStore(t: TestContext) {
  const store = new SessionStore({ home: temporaryHome(t) });
  return { store, file: (name: string) => join(store.folders.sessions, name) };
}

test('a running conversation grows line by line, and is written anew when the file or its past changed', async (t) => {
  const { store, file } = openStore(t);
  // The rows are passed as a function, which the store asks when the write has its turn.
  const grow = (...rows: ChatMessage[]) => store.appendSessionProgress('s', () => rows);
  const [q, call] = [user('q'), answer('a', ['t1', 't2', 't3'])];

  // There is no file yet, so the first progress writes a whole one.
  assert.equal(await grow(q), 'rewritten');
  const { mtimeMs } = statSync(file('s.jsonl'));
  assert.equal(await grow(q), 'unchanged');
  // An unchanged conversation must not touch the file, since its modification time would otherwise
  // move.
  assert.equal(statSync(file('s.jsonl')).mtimeMs, mtimeMs);
  assert.equal(await grow(q, call, result('t2'), result('t1')), 'appended');
  const length = readFileSync(file('s.jsonl')).length;
  // The results came as t2, t1 before and come as t1, t2 now. That swap must not count as a
  // changed past, or the answer would be 'rewritten'.
  assert.equal(await grow(q, call, result('t1'), result('t2'), result('t3')), 'appended');
  // The file grew by the one row for t3 and its line break, hence the 1. Bytes can be compared
  // with string length because the row is plain ASCII.
  assert.equal(readFileSync(file('s.jsonl')).length - length, JSON.stringify(result('t3')).length + 1);
  assert.deepEqual(ids(store.loadSession('s')), ['q', 'a', 'result-t1', 'result-t2', 'result-t3']);

  // A half row without a line break now ends the file. A row appended to it would run into the
  // same line and be lost with it, so the next progress has to write the file anew although the
  // messages are the same.
  appendFileSync(file('s.jsonl'), '{"role":"us');
  assert.equal(await grow(q, call, result('t1'), result('t2'), result('t3')), 'rewritten');
  // The first row differs from the stored one, which appending cannot express.
  assert.equal(await grow(user('other'), call), 'rewritten');
  assert.deepEqual(ids(store.loadSession('s')), ['other', 'a']);
});

test('what is broken in a transcript costs one row, and rows without an id get the same one each time', async (t) => {
  const { store, file } = openStore(t);
  const rows = [user('same', 'one'), user('same', 'two'), { role: 'assistant', content: 'three' }];
  // The join puts a null row between the messages, and the file ends with an empty line and a torn
  // row. Three messages have to survive all of that.
  writeFileSync(file('s.jsonl'), `${rows.map((row) => JSON.stringify(row)).join('\nnull\n')}\n\n{"role":"us`);
  const loaded = store.loadSession('s');
  assert.deepEqual(
    loaded?.map(({ content }) => content),
    ['one', 'two', 'three'],
  );
  // Two rows share the id 'same' and the third has none, yet three distinct ids come out. The
  // second load must give equal rows, so the ids made up here cannot be random.
  assert.equal(new Set(ids(loaded)).size, 3);
  assert.deepEqual(store.loadSession('s'), loaded);

  await store.saveSession('empty', []);
  // A saved empty conversation is one line break. That keeps it apart from a file of zero bytes,
  // which loads as null and does not count as a transcript.
  assert.equal(readFileSync(file('empty.jsonl'), 'utf8'), '\n');
  assert.deepEqual(store.loadSession('empty'), []);
  writeFileSync(file('torn.jsonl'), '');
  assert.equal(store.loadSession('torn'), null);
  assert.equal(store.hasSessionTranscript('torn'), false);
});

test('looking at an old conversation does not make it the newest', async (t) => {
  const { store, file } = openStore(t);
  await store.saveSession('s', [user('q')]);
  // utimesSync takes seconds while mtimeMs is in milliseconds, so 1,000 here is 1,000,000 below.
  utimesSync(file('s.jsonl'), 1_000, 1_000);
  // Saving exactly what was loaded must leave the file alone, or opening a conversation would move
  // its time.
  await store.saveSession('s', store.loadSession('s')!);
  assert.equal(statSync(file('s.jsonl')).mtimeMs, 1_000_000);
});

test('changes of a session from several hands are all kept, and a record that cannot be read is not replaced', async (t) => {
  const { store, file } = openStore(t);
  await store.saveSessionMetadata('s', { sessionKind: 'main', projectRoot: '/work/a' });
  // All four changes start before any is awaited. Each gets the record as the one before left it,
  // so the checkpoint, the tasks and the marks end up side by side. The last call takes away the
  // archivedAt that the third one set, which is why it is missing from the expected record.
  await Promise.all([
    store.updateSessionMetadata('s', (now) => store.appendCheckpoint(now, checkpoint(1))),
    store.updateSessionMetadata('s', (now) => ({ ...now, tasks: [{ id: 't', content: 'Do', status: 'pending' }] })),
    store.updateSessionRowFields('s', { title: 'x'.repeat(300), unreadSince: 'now', archivedAt: 'now' }),
    store.updateSessionRowFields('s', { archivedAt: null }),
  ]);
  const { title, ...metadata } = store.loadSessionMetadata('s')!;
  // The title was given with 300 characters and is stored with 200.
  assert.equal(title?.length, 200);
  assert.deepEqual(metadata, {
    sessionKind: 'main',
    projectRoot: '/work/a',
    checkpoints: [checkpoint(1)],
    tasks: [{ id: 't', content: 'Do', status: 'pending' }],
    unreadSince: 'now',
  });

  writeFileSync(file('s.meta.json'), '{"title": "Half');
  assert.equal(store.loadSessionMetadata('s'), null);
  // The damaged record loads as null, but a change must not start from nothing: it would replace
  // the file with a record that holds little more than the title.
  await assert.rejects(store.updateSessionRowFields('s', { title: 'New' }), { code: 'SESSION_METADATA_INVALID' });
  assert.equal(readFileSync(file('s.meta.json'), 'utf8'), '{"title": "Half');
  // Counting and detaching fail too, instead of passing over a record whose project cannot be
  // known.
  assert.throws(() => store.countSessionsInProject('/work/a'), { code: 'SESSION_METADATA_INVALID' });
  await assert.rejects(store.detachSessionsFromProject('/work/a'), { code: 'SESSION_METADATA_INVALID' });
});

test('a removed project stays away from every later save, until the user adds it again', async (t) => {
  const { store } = openStore(t);
  const inProject = { sessionKind: 'main', projectRoot: '/work/a', projectName: 'A' } as const;
  await store.saveSessionMetadata('one', inProject);
  await store.saveSessionMetadata('two', { ...inProject, projectRoot: '/work/b' });
  // The root was saved without the trailing slash, and both spellings mean the same project.
  assert.equal(store.countSessionsInProject('/work/a/'), 1);

  // This save is not awaited, so the detach below overlaps it. The detach still answers 1, and
  // 'three' ends up without its project.
  const begunBefore = store.saveSessionMetadata('three', inProject);
  assert.equal(await store.detachSessionsFromProject('/work/a'), 1);
  await begunBefore;
  // The late save still carries the project. The store drops projectRoot and projectName from it
  // but keeps the new title.
  await store.saveSessionMetadata('one', { ...inProject, title: 'Late' });
  assert.deepEqual(store.loadSessionMetadata('one'), { sessionKind: 'main', title: 'Late' });
  assert.deepEqual(store.loadSessionMetadata('three'), { sessionKind: 'main' });
  assert.equal(store.loadSessionMetadata('two')?.projectRoot, '/work/b');

  // Only after this call does the same record keep its project again.
  store.reattachProjectRoot('/work/a');
  await store.saveSessionMetadata('one', inProject);
  assert.deepEqual(store.loadSessionMetadata('one'), inProject);
});

test('a session that worked for a peer ends with its project, whatever is saved later', async (t) => {
  // These rules accept every id, so the rejection at the end does not come from them.
  const wireBinding = { isValidHandlerId: () => true, isValidInternalOrigin: () => true };
  const store = new SessionStore({ home: temporaryHome(t), name: 'subagent', wireBinding });
  const working = {
    sessionKind: 'subagent',
    projectRoot: '/work/a',
    originSessionId: 'origin',
    a2aWireHandlerId: 'handler',
    a2aWireInternalOrigin: 'origin',
    sourceTools: ['read_file'],
    subAgentTaskState: 'TASK_STATE_INPUT_REQUIRED',
    subAgentSuspensionReason: 'question',
  } as const;
  await store.saveSessionMetadata('s', { ...working, sourceTools: [...working.sourceTools] });
  await store.detachSessionsFromProject('/work/a');
  // What should remain lacks the project and the reason for waiting, and the task goes from input
  // required to canceled.
  const { projectRoot: _root, subAgentSuspensionReason: _reason, ...ended } = working;
  const expected = { ...ended, subAgentTaskState: 'TASK_STATE_CANCELED' };
  assert.deepEqual(store.loadSessionMetadata('s'), expected);
  // A later save with other tools and the old state changes nothing: the ended record still names
  // read_file.
  await store.saveSessionMetadata('s', { ...working, sourceTools: ['shell'] });
  assert.deepEqual(store.loadSessionMetadata('s'), expected);
  // originSessionId is 'else' here while a2aWireInternalOrigin is still 'origin'.
  const wrongOrigin = { ...working, sourceTools: [], originSessionId: 'else' };
  await assert.rejects(store.saveSessionMetadata('x', wrongOrigin), /saveSessionMetadata: .*a2a-wire-binding-invalid/);
});

test('a rewind takes back the compactions behind it, and the summary only with the newest of them', async (t) => {
  const { store } = openStore(t);
  const checkpoints = [checkpoint(1), checkpoint(2), checkpoint(3)];
  await store.saveSessionMetadata('s', { checkpoints, summaryPreamble: 'Before' });
  for (const num of [1, 2, 3]) await store.saveCheckpointSnapshot('s', num, [user(`q${num}`)]);

  // The removed rows hold boundary 2 only. Compaction 3 is the newest and stays, so the preamble
  // stays with it, while checkpoint 2 and its snapshot go.
  await store.pruneCheckpointsDiscardedByRewind('s', [boundary(2), answer('a')]);
  assert.deepEqual(
    store.loadSessionMetadata('s')?.checkpoints?.map(({ compactNum }) => compactNum),
    [1, 3],
  );
  assert.equal(store.loadSessionMetadata('s')?.summaryPreamble, 'Before');
  assert.equal(store.loadCheckpointSnapshot('s', 2), null);

  await store.saveSession('s', [boundary(3), answer('a')]);
  // q3 was not among the saved rows. It is the last prompt in snapshot 3, the highest number left
  // of 1 and 3.
  assert.deepEqual(ids(store.loadSession('s')), ['b3', 'q3', 'a']); // the request that the conversation is about
  // Now the newest compaction is among the removed ones, so the preamble goes along with the last
  // checkpoints.
  await store.pruneCheckpointsDiscardedByRewind('s', [boundary(1), boundary(3)]);
  assert.deepEqual(store.loadSessionMetadata('s'), { sessionKind: 'main' });
});

test('a deleted session leaves nothing behind, and an id that is a path removes nothing', async (t) => {
  const { store } = openStore(t);
  const { folders } = store;
  await store.saveSessionMetadata('s', { title: 'Gone' });
  await store.saveCheckpointSnapshot('s', 1, [user('q')]);
  await store.beginTurnJournal('s', 1);
  store.endTurnJournal('s');
  mkdirSync(folders.diffCache('s'), { recursive: true });
  const save = store.saveSession('s', [user('q')]); // still under way
  // This id would lead out of its place to the sessions folder itself. The call resolves without
  // removing anything, which the last assertion confirms.
  await store.deleteSession('../sessions');
  // The delete is asked for while the save is pending, and the save must not bring the transcript
  // back.
  await store.deleteSession('s');
  await save;
  // These path functions are called without their object below, so they must not depend on `this`.
  const { transcript, metadata, folder, snapshotFolder, diffCache } = folders;
  for (const path of [transcript, metadata, folder, snapshotFolder, diffCache])
    assert.equal(existsSync(path('s')), false);
  assert.equal(existsSync(folders.sessions), true);
});
