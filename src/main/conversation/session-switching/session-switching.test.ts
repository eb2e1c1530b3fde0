/*
 * Drives a conversation over a real session store in a temporary home and checks what a change of
 * session keeps, drops or refuses: leaving and resuming, loading, routine runs, branching and
 * revoking a folder. The model answers 'Yes.' to whatever is said, so histories can be compared by
 * their texts alone. Where a case needs checkpoints, snapshots or broken rows, it writes them into
 * the store directly and then goes through the loop. The last group hands bare rows to
 * contextTokensOf and needs no store.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import type { ConversationLoopDeps } from '../contracts.ts';
import { startConversation } from '../conversation.fixture.ts';
import { contextTokensOf } from './context-tokens.ts';

/**
 * The text doubles as the message id, so texts within one session should differ.
 */
const user = (content: string): ChatMessage => ({ role: 'user', content, meta: { messageId: content } });
const texts = (rows: ChatMessage[] | null) => rows?.map(({ content }) => content);

async function open(t: TestContext, deps: Partial<ConversationLoopDeps> = {}) {
  const store = new SessionStore({ home: temporaryHome(t) });
  const chat = await startConversation({ text: 'Yes.' }, { memoryManager: { sessions: store }, ...deps });
  // Tied to the test and not to this scope, because the conversation has to outlive the helper.
  t.after(() => chat[Symbol.asyncDispose]());
  return { store, loop: chat.loop, say: (input: string) => chat.say(input) };
}

test('a session is found again as it was left, and what belonged to it alone does not follow the user', async (t) => {
  const ended: unknown[] = [];
  const scriptHookManager = {
    runUserPromptSubmit: async () => ({ decision: 'allow' as const }),
    runLifecycleEvent: (event: string, sessionId: string, _origin: string, details: { reason?: unknown }) =>
      event === 'SessionEnd' && ended.push([sessionId, details.reason]),
  };
  const { store, loop, say } = await open(t, { scriptHookManager });
  for (const question of ['One?', 'Two?', 'Three?']) await say(question);
  const first = loop.getSessionId();
  // The loop has compacted nothing itself, so the 5 seen after resuming can only come from these
  // stored checkpoints.
  await store.updateSessionMetadata(first, (now) => ({ ...now, checkpoints: [checkpoint(2), checkpoint(5)] }));
  loop.sessionActivatedPluginIds.add('p');

  await loop.newConversation('main', { projectRoot: '/work/a' });
  assert.equal(loop.sessionActivatedPluginIds.size, 0);
  assert.equal(loop.getSessionProjectRoot(), '/work/a');
  assert.notEqual(loop.getSessionId(), first);

  const resumed = await loop.resumeSession(first);
  assert.equal(resumed.ok, true);
  assert.equal(loop.cumulativeUsage.inputTokens > 0, true);
  assert.deepEqual(texts(loop.history.getMessages()), ['One?', 'Yes.', 'Two?', 'Yes.', 'Three?', 'Yes.']);
  // The root is null again because /work/a belonged to the session in between.
  assert.deepEqual([loop.compactNum, loop.getSessionProjectRoot()], [5, null]);
  // The session in between had no turn and was left without a SessionEnd.
  assert.deepEqual(ended, [[first, 'new-conversation']]);
});

test('a session that cannot be had leaves the conversation where it is', async (t) => {
  const { store, loop, say } = await open(t, { sessionHeldElsewhere: (id) => id === 'held' });
  await store.saveSession('held', [user('Mine')]);
  await say('Hi');
  const { sessionId, sessionEpoch } = loop;
  // An id that is a path, one that is stored but held elsewhere and one that is not stored are all
  // answered with false, not with an error.
  for (const id of ['../held', 'held', 'unknown']) assert.equal(await loop.loadSession(id), false);
  // A refusal must not count as a change of session, so the epoch stays too and no load target is
  // left behind.
  assert.deepEqual([loop.sessionId, loop.sessionEpoch, loop.sessionLoadTarget], [sessionId, sessionEpoch, null]);
  assert.deepEqual(texts(loop.history.getMessages()), ['Hi', 'Yes.']);
});

test('a tool call without its result is taken out when a session is loaded, on disk too', async (t) => {
  const { store, loop } = await open(t);
  const toolCalls = [{ id: 't', name: 'read_file', input: {} }];
  await store.saveSession('s', [user('Go'), { role: 'assistant', content: 'I look.', toolCalls }, user('Well?')]);
  await loop.loadSession('s');
  await store.whenSaved('s');
  // Waiting for the save first lets the same checks run on the rows in memory and on those read
  // back from the disk.
  for (const rows of [loop.history.getMessages(), store.loadSession('s')!]) {
    assert.deepEqual(texts(rows), ['Go', 'I look.', 'Well?']);
    // The key itself has to be gone, not just emptied, while the text of the row stays.
    assert.equal('toolCalls' in rows[1]!, false);
  }
});

test('the run of a routine is listed before its first turn', async (t) => {
  const { store, loop } = await open(t);
  const sessionId = await loop.startRoutineConversation('r1', 'Morning', '2026-01-01T06:00:00.000Z');
  assert.equal(loop.getSessionId(), sessionId);
  // Nothing has been said yet, so the entry, its title and its routine come from the start alone.
  const [entry] = store.listSessionsPage({ kind: 'routine' });
  assert.deepEqual([entry?.id, entry?.title, entry?.routineId], [sessionId, 'Morning', 'r1']);
});

/**
 * The fixed count of 2 is what makes a snapshot of one row too short and one of three rows longer
 * than needed in the branch case.
 */
const checkpoint = (compactNum: number) =>
  ({
    id: `c${compactNum}`,
    triggeredAt: '2026-01-01T00:00:00.000Z',
    trigger: 'manual',
    ctxUsageAtTrigger: 0.5,
    summary: `Summary ${compactNum}`,
    messageCountAtTrigger: 2,
    compactNum,
  }) as const;

test('a branch begins where the conversation was compacted, with its summary in front once', async (t) => {
  const { store, loop, say } = await open(t);
  await say('Hi');
  const { sessionId } = loop;
  // Both checkpoints are recorded without a snapshot, so the refusals can be met in turn: an
  // unknown number, a missing snapshot, a short one.
  await store.updateSessionMetadata(sessionId, (now) => ({ ...now, checkpoints: [checkpoint(1), checkpoint(2)] }));
  await assert.rejects(loop.branchFromCheckpoint(7), /Checkpoint #7 not found/);
  await assert.rejects(loop.branchFromCheckpoint(1), /no snapshot found for checkpoint #1/);
  await store.saveCheckpointSnapshot(sessionId, 1, [user('A')]);
  await assert.rejects(loop.branchFromCheckpoint(1), /snapshot length 1 < checkpoint messageCountAtTrigger 2/);
  // Only the session itself is listed: the three refusals created none.
  assert.equal(store.listSessions().length, 1);

  await store.saveCheckpointSnapshot(sessionId, 2, [user('A'), user('B'), user('C')]);
  const branch = await loop.branchFromCheckpoint(2);
  // The last row kept is B, from the user, so the branch waits for an answer, while the loop is
  // still in the old session.
  assert.deepEqual([branch.lastMessageRole, branch.shouldAutoContinue, loop.sessionId], ['user', true, sessionId]);
  await loop.loadSession(branch.newSessionId);
  const [summary, ...rest] = texts(loop.history.getMessages())!;
  assert.match(JSON.stringify(summary), /^"<prior-context-summary[^>]*>\\nSummary 2\\n/);
  // C came after the count of 2 and is cut off.
  assert.deepEqual(rest, ['A', 'B']);
  assert.equal(store.loadSessionMetadata(branch.newSessionId)?.parentSessionId, sessionId);
});

test('a folder that leaves the workspace leaves the conversation, and its project gives way to the default one', async (t) => {
  const home = { projectRoot: '/home/me/default', projectName: 'Default' };
  const removed = new Set<string>();
  const { loop } = await open(t, {
    // The set is read at each call, so a project that was allowed when it was bound can be refused
    // later.
    authorizeProject: (projectRoot, projectName) =>
      removed.has(projectRoot) ? undefined : { projectRoot, projectName },
    getDefaultProject: () => home,
    isDefaultProjectRoot: (root) => root === home.projectRoot,
  });
  await loop.newConversation('main', { projectRoot: '/work/a', projectName: 'A' });
  // One folder lies in the project, one only shares the beginning of its name, and one lies
  // elsewhere.
  for (const path of ['/work/a/deep', '/work/ab', '/other']) loop.addSessionAdditionalDirectory(path);
  loop.addTurnAdditionalDirectory('/other/x');

  const nothing = { sessionDirectoriesRemoved: 0, turnDirectoriesRemoved: 0, projectRebound: false };
  // The trailing slash makes no difference: /other goes from the session's list and /other/x from
  // the turn's.
  assert.deepEqual(loop.revokeWorkspaceRoot('/other/'), {
    ...nothing,
    sessionDirectoriesRemoved: 1,
    turnDirectoriesRemoved: 1,
  });
  // The whole of /work is revoked, but each folder under it is covered by a kept root.
  assert.deepEqual(loop.revokeWorkspaceRoot('/work', { preserveRoots: ['/work/a', '/work/ab'] }), nothing);
  removed.add('/work/a');
  // /work/a, which the binding had put in the list, and /work/a/deep make the 2.
  assert.deepEqual(loop.revokeWorkspaceRoot('/work/a'), {
    ...nothing,
    sessionDirectoriesRemoved: 2,
    projectRebound: true,
  });
  assert.deepEqual(loop.getSessionProjectContext(), home);
  // The default project's root comes first, then the one folder that survived both removals.
  assert.deepEqual(loop.sessionAdditionalDirectories, [home.projectRoot, '/work/ab']);
  assert.equal(loop.projectWorkRevoked, false);
});

const reported = (tokensIn: number, createdAt: number) => ({ meta: { createdAt, turnSummary: { tokensIn } } });
const compacted = { meta: { createdAt: 2, checkpointMeta: { contextTokensAfter: 50 } } };

// In the first case neither the newest report of 400 nor the 100 from before the compaction may
// win.
for (const [name, rows, tokens] of [
  ['the first turn after a compaction', [reported(100, 1), compacted, reported(300, 3), reported(400, 4)], 300],
  ['the first turn of all', [reported(100, 1), reported(300, 3)], 100],
  ['the compaction when no turn followed', [reported(100, 1), compacted], 50],
  ['nothing', [{}], 0],
] as const) {
  test(`how full a loaded conversation is comes from ${name}`, () => {
    assert.equal(contextTokensOf(rows as unknown as ChatMessage[]), tokens);
  });
}
