/*
 * Drives the sub-agent tools the way a calling agent would and checks the JSON that comes back.
 * The helper startTools starts a runner from the fixture, builds the tools on top of it and
 * collects the spawn frames they emit. Its call function runs a tool by name and parses the
 * output, so a test can compare the tool's answer, the frames and the stored child session with
 * each other. The model's replies come from a script, which a test may replace between two calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentSpawnFrame } from '../../../../shared/agent-spawn-frame.ts';
import { attachLogTarget } from '../../../logging/logger.ts';
import { AgentProfileStore } from '../../prompt/agent-profile-store.ts';
import { calls, startRunner } from '../sub-agents.fixture.ts';
import type { AgentToolContext } from '../../../tools/agent-tool.ts';
import { createAgentTools } from './agent-tools.ts';
import { subAgentResultText } from './result-text.ts';

attachLogTarget({ write: () => {} });

/**
 * The fields of several tools' answers in one type. An answer carries just some of them, and the
 * cast after JSON.parse checks nothing, so a field that a tool does not send reads as undefined.
 */
interface Answer {
  childSessionId: string;
  spawnId: string;
  title: string;
  status: string;
  result: string;
  error: string;
  run: { summary: string; status: string };
  existingSubAgents: object[];
}

async function startTools(...args: Parameters<typeof startRunner>) {
  const started = await startRunner(...args);
  const frames: AgentSpawnFrame[] = [];
  // A background spawn answers before its child ends, so a test needs something else to wait on.
  // The first done frame settles this promise, and a later one would change nothing.
  const ended = Promise.withResolvers<AgentSpawnFrame>();
  const needs = {
    getRunner: () => started.runner,
    emit: (frame: AgentSpawnFrame) => {
      frames.push(frame);
      if (frame.type === 'done') ended.resolve(frame);
    },
    agentProfileStore: new AgentProfileStore(),
  };
  const tools = new Map(createAgentTools(needs).map((tool) => [tool.name, tool]));
  const call = async (name: string, input: object = {}, metadata: object = {}) => {
    // The given metadata is spread last and so wins over the defaults: { spawnDepth: 1 } turns the
    // same call into one made by a sub-agent.
    const context: AgentToolContext = { metadata: { sessionId: started.parentId, spawnDepth: 0, ...metadata } };
    const { output, isError } = await tools.get(name)!.execute(input, context);
    return { isError, ...(JSON.parse(output) as Answer) };
  };
  return { ...started, frames, ended: ended.promise, needs, call };
}

test('an agent hands a task on, windows follow it, and a child that waits is found and continued', async (t) => {
  const look = async () => ({ content: 'x' });
  // The first scripted reply calls the look tool and the second is the answer, which is why the
  // last frame must count exactly one tool call.
  const { call, frames, server, runner, children, parentId } = await startTools(
    t,
    [calls('look'), { text: 'Found.' }],
    {
      tools: { look },
    },
  );
  const answer = await call('agent_spawn', { instructions: 'Find it', title: 'Search' }, { toolUseId: 'call-1' });
  const { childSessionId } = answer;
  assert.deepEqual([answer.isError, answer.result, answer.status], [false, 'Found.', 'done']);
  assert.deepEqual(
    [frames[0]!.type, frames[0]!.toolUseId, frames[1]!.childSessionId],
    ['start', 'call-1', childSessionId],
  );
  const last = frames.at(-1)!;
  assert.deepEqual([last.type, last.status, last.summary, last.toolCallCount], ['done', 'done', 'Found.', 1]);
  assert.equal(
    frames.every((frame) => frame.parentSessionId === parentId && frame.spawnId === answer.spawnId),
    true,
  );

  // The scripted child has finished normally, so the waiting state is written straight to its
  // metadata. The list and the resume below have to work from that.
  await children.updateSessionMetadata(childSessionId, (now) => ({
    ...now,
    subAgentTaskState: 'TASK_STATE_INPUT_REQUIRED',
    subAgentSuspensionReason: 'budget',
    subAgentSuspensionPrompt: 'More?',
  }));
  const { existingSubAgents } = await call('agent_list');
  assert.deepEqual(existingSubAgents, [
    { title: 'Search', resumeId: childSessionId, taskState: 'TASK_STATE_INPUT_REQUIRED', resumable: true },
  ]);
  server.setScript({ text: 'And more.' });
  const resumed = await call('agent_spawn', { instructions: 'Go on', resumeId: childSessionId });
  // The resuming call gives no title. 'Search' can come back only from what was kept of the first
  // run.
  assert.deepEqual([resumed.result, resumed.title, resumed.childSessionId], ['And more.', 'Search', childSessionId]);
  assert.equal((await call('agent_status', { id: childSessionId })).run.summary, 'And more.');
  // Going on reuses the same child, so the parent still has one run and not two.
  assert.equal(runner.listRunStatuses(parentId).length, 1);
});

test('an agent goes on while its child works in the background, and can stop it', async (t) => {
  // The script sends part of an answer and then goes silent, which keeps the child at work until
  // it is interrupted.
  const { call, ended } = await startTools(t, { text: 'Half', ending: 'silence' });
  const { childSessionId, status } = await call('agent_spawn', { instructions: 'Wait', background: true });
  assert.equal(status, 'running');
  const stopped = await call('agent_interrupt', { id: childSessionId });
  assert.deepEqual([stopped.isError, stopped.run.status], [false, 'interrupted']);
  // The run has ended by now, so a second interrupt finds nothing to stop and must be an error.
  assert.equal((await call('agent_interrupt', { id: childSessionId })).isError, true);
  assert.equal((await ended).status, 'interrupted');
});

test('what an agent asks for in the wrong way or place is refused', async (t) => {
  const { call } = await startTools(t, { text: '' });
  const child = { spawnDepth: 1 };
  // A row holds the tool, its input, the metadata laid over the defaults and the exact error
  // expected. Empty metadata means a call from the top-level session at depth 0.
  for (const [name, input, metadata, error] of [
    ['agent_spawn', { instructions: 'x' }, child, 'agent_spawn cannot be invoked from a sub-agent'],
    ['agent_spawn', { instructions: ' ' }, {}, 'instructions is required'],
    ['agent_spawn', { instructions: 'x', agent: 'nobody' }, {}, 'agent profile not found: nobody'],
    ['agent_guide', { childSessionId: 'c', message: 'x' }, child, 'agent_guide cannot be invoked from a sub-agent'],
    ['agent_guide', { childSessionId: 'c', message: 'x', urgent: true }, {}, 'invalid-message'],
    ['agent_guide', { childSessionId: 'c', message: 'x' }, {}, 'unknown-recipient'],
    ['agent_status', { id: 'c' }, {}, 'sub-agent run not found: c'],
    ['agent_status', {}, { sessionId: '' }, 'agent_status requires a session id'],
    ['agent_interrupt', {}, {}, 'id is required'],
  ] as const) {
    const answer = await call(name, input, metadata);
    assert.deepEqual([answer.isError, answer.error], [true, error]);
  }
});

test('a host offers what it has the services for', async (t) => {
  const { needs } = await startTools(t, { text: '' });
  const { getRunner, emit, agentProfileStore } = needs;
  const names = (some: Parameters<typeof createAgentTools>[0]) => createAgentTools(some).map(({ name }) => name);
  // Without emit there is no spawning, and status, interrupt and guide go with it, although a
  // runner is there.
  assert.deepEqual(names({ getRunner, agentProfileStore }), ['agent_list']);
  assert.deepEqual(names({ getRunner, emit }), ['agent_spawn', 'agent_status', 'agent_interrupt', 'agent_guide']);
});

test('the text for a parent says what is asked of it', () => {
  // A summary of two spaces counts as nothing said, so the text falls back to one that names the
  // task state and the id to resume with.
  const result = { ok: true, summary: '  ' };
  assert.match(subAgentResultText(result, 'c'), /TASK_STATE_COMPLETED.*\bc\b/);
  // No prompt is given here, so the request at the end takes its general wording.
  const suspension = { reason: 'question', resumeId: 'c' } as const;
  assert.equal(
    subAgentResultText({ ...result, summary: 'Hm.', suspension }, 'c'),
    'Hm.\n\n[Input required: answer the sub-agent question]',
  );
});
