/*
 * Runs whole children through the runner against a scripted model server, from the spawn to the
 * stored conversation. The fixture supplies the runner, the server, the session store and a parent
 * id, and each test changes the script or the stored metadata to bring a child into the state it
 * needs. Covered are normal work, waiting and resuming, stopping, deletion, failure, and the loss
 * of a folder. Tests that stop a child wait for a lifecycle hook first, so that there is a run to
 * stop.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachLogTarget } from '../../logging/logger.ts';
import { childAliveSessions } from './child-alive-sessions.ts';
import { MAX_BUDGET_RESUMES } from './child-sessions.ts';
import type { SubAgentActivity, SubAgentTurnResult } from './contracts.ts';
import { calls, startRunner, toolRecord } from './sub-agents.fixture.ts';

// Some tests provoke warnings, such as the watcher that throws; they are swallowed here.
attachLogTarget({ write: () => {} });

const look = async () => ({ content: 'forty-two' });

test('a child works on its own, with what it was given, and leaves its conversation behind', async (t) => {
  // Filled by the tool itself, to show at which depth the child calls it.
  const depths: unknown[] = [];
  const { runner, server, children, parentId, spec, loop } = await startRunner(
    t,
    [calls('look'), { text: 'It is 42.' }],
    {
      tools: {
        look: async (_use, options) => {
          depths.push(options.spawnDepth);
          return { content: 'forty-two' };
        },
      },
      others: [
        toolRecord('agent_spawn'),
        toolRecord('agent_send', { modelVisible: false }),
        toolRecord('read_tool_result_chunk'),
      ],
    },
  );
  const seen: SubAgentActivity[] = [];
  const heard: string[] = [];
  const result = await runner.spawn(spec({ spawnId: 's1', profileMode: 'research', originToolUseId: 'call-1' }), {
    onLinked: () => heard.push('linked'),
    onReady: () => heard.push('ready'),
    onActivity: (activity) => void seen.push(activity),
    onTerminal: () => heard.push('terminal'),
  });

  const { childSessionId } = result;
  // The script has two replies, a call of `look` and a text, which makes one tool call in two
  // turns.
  assert.deepEqual([result.ok, result.summary, result.toolCallCount, result.turnCount], [true, 'It is 42.', 1, 2]);
  // The order matters: the child is linked before it is ready, and the terminal hook comes last.
  assert.deepEqual([heard, depths], [['linked', 'ready', 'terminal'], [1]]);
  assert.equal(seen.at(-1)!.entries.length > 1, true);
  const { messages, tools } = server.requests[0]!.body as {
    messages: { content: string }[];
    tools: { function: { name: string } }[];
  };
  // `agent_spawn` was registered but is not offered to the child, while `agent_send` is, although
  // it is marked as not visible to the model. Sorting keeps the order of registration out of the
  // test.
  assert.deepEqual(tools.map((tool) => tool.function.name).toSorted(), [
    'agent_send',
    'look',
    'read_tool_result_chunk',
  ]);
  // `JSON.stringify` escapes line breaks, so the dot can reach from the preamble to the
  // instructions behind it.
  assert.match(JSON.stringify(messages), /qor-agent-mode-posture.*Find the answer\./);

  assert.equal(loop.getHistory().length, 0);
  // The two rounds were added to a count that started at zero, and the end was stored before
  // `spawn` resolved.
  const stored = children.loadSessionMetadata(childSessionId)!;
  assert.deepEqual(
    [stored.sessionKind, stored.originSessionId, stored.subAgentTaskState, stored.cumulativeRounds],
    ['subagent', parentId, 'TASK_STATE_COMPLETED', 2],
  );
  const transcript = runner.getPersistedTranscript({ childSessionId, originSessionId: parentId });
  assert.deepEqual(transcript.ok && [transcript.title, transcript.spawnId, transcript.originToolUseId], [
    'Look it up',
    's1',
    'call-1',
  ]);
  assert.deepEqual(transcript.ok && transcript.messages.map(({ role }) => role), [
    'user',
    'assistant',
    'tool_result',
    'assistant',
  ]);
  // The transcript is given out for the right origin alone; the status lookup below follows the
  // same rule.
  assert.equal(runner.getPersistedTranscript({ childSessionId, originSessionId: 'other' }).ok, false);
  assert.deepEqual(runner.listSubAgentSessionParents(), [{ originSessionId: parentId }]);
  assert.deepEqual(runner.listPersistedSpawnsForOrigin(parentId), [
    { title: 'Look it up', childSessionId, taskState: 'TASK_STATE_COMPLETED' },
  ]);
  assert.equal(runner.getRunStatus('s1', parentId)?.status, 'done');
  assert.equal(runner.getRunStatus('s1', 'other'), undefined);
  assert.equal(runner.listRunStatuses(parentId).length, 1);
});

test('a child whose budget is spent waits, goes on when it is told to, and not without end', async (t) => {
  const { runner, server, children, parentId, spec } = await startRunner(t, calls('look'), { tools: { look } });
  // The single round goes into the tool call, so no round is left for an answer. The result is
  // `ok` but incomplete, and carries the child's own id to resume by.
  const first = await runner.spawn(spec({ maxRounds: 1 }));
  const { childSessionId } = first;
  assert.deepEqual(
    [first.ok, first.incomplete, first.suspension?.reason, first.suspension?.resumeId],
    [true, true, 'budget', childSessionId],
  );
  assert.equal(runner.getRunStatus(childSessionId, parentId)?.status, 'waiting');

  server.setScript({ text: 'Done.' });
  // Both calls are made before either is awaited. The first enters its run at once, so the second
  // finds the child in flight and is refused.
  const [second, refused] = await Promise.all([
    runner.resumeWithPolicy(childSessionId, 'Go on', 'Look it up', {}, parentId),
    runner.resumeWithPolicy(childSessionId, 'Go on', 'Look it up', {}, parentId, 's2'),
  ]);
  assert.deepEqual([second.ok, second.summary], [true, 'Done.']);
  assert.equal(refused.error, 'sub-agent resume: a resume for this session is already in flight');
  // The refused attempt has a run of its own under s2. The id of the child still leads to the
  // resume that worked.
  assert.equal(runner.getRunStatus('s2', parentId)?.status, 'error');
  assert.equal(runner.getRunStatus(childSessionId, parentId)?.status, 'done');
  // The last request still holds the first instructions, so the child went on with its stored
  // conversation and not with the new text alone.
  assert.equal(JSON.stringify(server.requests.at(-1)!.body).includes('Find the answer.'), true);
  assert.match((await runner.resumeWithPolicy(childSessionId, 'More', 't', {}, parentId)).error!, /does not wait/);

  // Puts the finished child back into waiting with its budget resumes used up, which spares the
  // test from resuming it that many times.
  await children.updateSessionMetadata(childSessionId, (now) => ({
    ...now,
    subAgentTaskState: 'TASK_STATE_INPUT_REQUIRED',
    subAgentSuspensionReason: 'budget',
    subAgentSuspensionPrompt: 'More?',
    budgetResumeCount: MAX_BUDGET_RESUMES,
  }));
  assert.equal(runner.isResumeExhausted(childSessionId), true);
  assert.match((await runner.resumeWithPolicy(childSessionId, 'More', 't', {}, parentId)).error!, /too often/);
  // The origin is compared before the resumes are, so a stranger does not learn that this child is
  // exhausted.
  assert.match((await runner.resumeWithPolicy(childSessionId, 'More', 't', {}, 'other')).error!, /no such sub-agent/);
});

test('a child that had no tools has none when it goes on', async (t) => {
  const { runner, server, children, parentId, spec } = await startRunner(t, { text: 'Hm.' }, { tools: { look } });
  // `look` exists here, so the scope is what keeps it from the child. The scope is stored as an
  // empty tool list, and the resume has to read that as none.
  const { childSessionId } = await runner.spawn(spec({ toolScope: { kind: 'deny-all' } }));
  await children.updateSessionMetadata(childSessionId, (now) => ({
    ...now,
    subAgentTaskState: 'TASK_STATE_INPUT_REQUIRED',
    subAgentSuspensionReason: 'budget',
    subAgentSuspensionPrompt: 'More?',
  }));
  await runner.resumeWithPolicy(childSessionId, 'Go on', 't', {}, parentId);
  // One request from the spawn and one from the resume, both without tools.
  assert.deepEqual(
    server.requests.map(({ body }) => body.tools),
    [undefined, undefined],
  );
});

test('a running child can be stopped by its parent alone, and once', async (t) => {
  // The reply begins and then nothing more comes, so the child is still at work when it is
  // stopped.
  const { runner, parentId, spec } = await startRunner(t, { text: 'I beg', ending: 'silence' });
  const linked = Promise.withResolvers<string>();
  // Either hook may deliver the id first; resolving a promise again has no effect.
  const run = runner.spawn(spec({ background: true }), {
    onActivity: ({ childSessionId }) => linked.resolve(childSessionId),
    onReady: () => {},
    onLinked: ({ childSessionId }) => linked.resolve(childSessionId),
  });
  const id = await linked.promise;
  assert.equal(childAliveSessions.has(parentId), true);
  assert.deepEqual([...runner.getSessionActivitySnapshot()], [[id, { running: true, attention: false }]]);
  assert.equal(runner.liveOriginSessionId(id), parentId);
  // A foreign origin gets the message of an unknown run, and the child works on.
  assert.deepEqual(runner.interruptRun(id, 'other'), { ok: false, message: `sub-agent run not found: ${id}` });
  // The snapshot says interrupted at once, before the promise of the run has settled.
  const stopped = runner.interruptRun(id, parentId);
  assert.deepEqual([stopped.ok, stopped.run?.status], [true, 'interrupted']);
  const result = await run;
  assert.deepEqual([result.ok, result.stopReason], [false, 'interrupted']);
  // The run can still be found after its end, and the second stop changes nothing in it.
  const again = runner.interruptRun(id, parentId);
  assert.deepEqual(
    [again.message, again.run?.taskState],
    [`sub-agent run is not running: ${id}`, 'TASK_STATE_CANCELED'],
  );
  // The parent counts as having a live child until the run has settled; this has to be undone even
  // after an interruption.
  assert.equal(childAliveSessions.has(parentId), false);
});

test('a child at work ends before its conversation is deleted', async (t) => {
  const { runner, children, spec } = await startRunner(t, { text: 'Half', ending: 'silence' });
  const ready = Promise.withResolvers<void>();
  const run = runner.spawn(spec(), { onReady: ready.resolve });
  await ready.promise;
  const [open] = runner.openConversations();
  // Awaited before the deletion, so the child does not go on writing to a session that is being
  // removed.
  await open!.abandonSession();
  await children.deleteSession(open!.loop.getSessionId());
  const { childSessionId } = await run;
  // Settling skips the store when the metadata file is gone, so the deleted session does not come
  // back.
  assert.equal(children.hasSessionTranscript(childSessionId) || children.hasSessionMetadataFile(childSessionId), false);
});

test('a child that fails says why, and a parent that stops takes its child along', async (t) => {
  const { runner, server, spec } = await startRunner(t, { status: 401, message: 'no key' });
  const errors: string[] = [];
  let heard: SubAgentTurnResult | undefined;
  const failed = await runner.spawn(spec(), {
    onError: (message) => errors.push(message),
    // The throw is caught where the run is finalized. `spawn` must still resolve, with the same
    // result that the watcher was given.
    onTerminal: (result) => {
      heard = result;
      throw new Error('a watcher that breaks');
    },
  });
  assert.deepEqual([failed.ok, errors.length, heard], [false, 1, failed]);
  assert.equal(failed.error, errors[0]);

  server.setScript({ text: 'Half', ending: 'silence' });
  const stop = new AbortController();
  // The parent's signal fires as soon as the child is ready, and the child ends as interrupted
  // instead of waiting for the silent reply.
  const run = runner.spawn(spec(), { onReady: () => stop.abort(new Error('stopped')) }, { abortSignal: stop.signal });
  assert.equal((await run).stopReason, 'interrupted');
});

test('a child that waits for an approval shows it, and stays in its folder when that is taken away', async (t) => {
  const { runner, parentId, spec } = await startRunner(
    t,
    { text: 'Half', ending: 'silence' },
    {
      deps: {
        approvalGate: {
          requestAndWait: async () => ({ choice: 'deny', requestId: '' }),
          // An approval is reported as pending for whichever session is asked about, so the
          // running child is listed as waiting.
          pendingSessionApproval: () => ({ toolName: 'bash' }),
        },
        // There is a default project to fall back on, yet the child must end with its folder and
        // not move there.
        getDefaultProject: () => ({ projectRoot: '/home/me/default' }),
      },
    },
  );
  const ready = Promise.withResolvers<void>();
  const run = runner.spawn(spec({ projectRoot: '/work/a' }), { onActivity: () => {}, onReady: ready.resolve });
  await ready.promise;
  const [shown] = runner.listRunStatuses(parentId);
  assert.deepEqual(
    [shown!.status, shown!.taskState, shown!.pendingApproval],
    ['waiting', 'TASK_STATE_INPUT_REQUIRED', { toolName: 'bash' }],
  );
  // Counting changes nothing, so it can be asked before the withdrawal. This child has no wire
  // binding; its own loop says whether the turn would be aborted.
  assert.equal(runner.countTurnsAbortedByWorkspaceRootRemoval('/work/a'), 1);
  assert.equal(runner.countTurnsAbortedByWorkspaceRootRemoval('/work/b'), 0);
  // One child was visited, and the session and turn directories it lost add up to one.
  assert.deepEqual(runner.revokeWorkspaceRoot('/work/a'), { activeChildrenVisited: 1, liveScopesRevoked: 1 });
  assert.equal((await run).stopReason, 'interrupted');
});
