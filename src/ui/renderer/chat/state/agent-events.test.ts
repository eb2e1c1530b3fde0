/*
 * Feeds ChatAgentEvents from emitters that the tests fire by hand and checks the state that
 * results. Each test takes a new instance from start(), which watches the conversation s1, so
 * whatever names another session must leave no trace. Pushes show in the snapshot as soon as they
 * are fired, while the questions that were already open come through a promise that the test
 * settles when it wants.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { AgentSpawnFrame } from '../../../../shared/agent-spawn-frame.ts';
import type { AskUserQuestionRequest } from '../../../../shared/ask-user-question.ts';
import { Emitter } from '../../../../shared/event.ts';
import { ChatAgentEvents } from './agent-events.ts';

const question = (id: string, sessionId = 's1'): AskUserQuestionRequest => ({
  id,
  sessionId,
  questions: [],
  createdAt: 1,
});

/**
 * Passes no drawsSession, so the same test decides on questions, skills and sub-agents.
 */
function start(pending: Promise<unknown> = Promise.resolve([])) {
  const asked = new Emitter<AskUserQuestionRequest>();
  const ended = new Emitter<{ requestId: string }>();
  const spawned = new Emitter<AgentSpawnFrame>();
  const loaded = new Emitter<{ name: string; description: string; sessionId: string }>();
  const signal = mock.fn(() => true);
  const events = new ChatAgentEvents({ signal });
  const stop = events.watch(
    {
      onAskUserQuestion: asked.event,
      onAskUserQuestionTimeout: ended.event,
      onAgentSpawnEvent: spawned.event,
      onSkillLoaded: loaded.event,
      listPendingAskUserQuestions: () => pending,
    },
    { ownsSession: (id) => id === 's1' },
  );
  const ids = () => events.getSnapshot().askQuestions.map(({ id }) => id);
  return { events, asked, ended, spawned, loaded, signal, stop, ids };
}

test('questions of this conversation stand once, the older ones in front, until they end', async () => {
  const pending = Promise.withResolvers<unknown>();
  const { asked, ended, signal, ids, events } = start(pending.promise);
  // Pushed before the list arrives, so that b is known from both sides.
  asked.fire(question('b'));
  asked.fire(question('b'));
  asked.fire(question('x', 'another'));
  pending.resolve([question('a'), question('b'), question('y', 'another')]);
  // The watch attached its handler to this promise earlier than this await does, so the list has
  // been taken in when the test goes on.
  await pending.promise;
  assert.deepEqual(ids(), ['a', 'b']);
  // The signal goes out for each push, also for the repeated one that adds nothing; a question
  // from the list, such as a, gives none.
  assert.deepEqual(
    signal.mock.calls.map(({ arguments: given }) => given),
    [
      ['approvalNeeded', 'ask:b'],
      ['approvalNeeded', 'ask:b'],
    ],
  );
  // The reset keeps both questions, so ending a afterwards leaves b alone.
  events.resetForNewSession();
  ended.fire({ requestId: 'a' });
  assert.deepEqual(ids(), ['b']);
});

test('an answer that comes after the end of the watch is ignored', async () => {
  const pending = Promise.withResolvers<unknown>();
  const { stop, ids } = start(pending.promise);
  stop();
  pending.resolve([question('a')]);
  await pending.promise;
  assert.deepEqual(ids(), []);
});

test('sub-agents are followed from whichever frame is the first', () => {
  const warn = mock.method(console, 'warn', () => {});
  const { events, spawned } = start();
  const frame = { spawnId: 'one', parentSessionId: 's1', childSessionId: 'c1' };
  spawned.fire({ ...frame, type: 'start', title: 'Read the docs', instructions: 'all' });
  spawned.fire({ ...frame, type: 'activity', toolCallCount: 3, entries: [{ kind: 'system', text: 'x' }] });
  // A start for a known spawn changes nothing, so the first title stays.
  spawned.fire({ ...frame, type: 'start', title: 'again' });
  // An error frame brings no count, so the 3 from the activity frame remains.
  spawned.fire({ ...frame, type: 'error', message: 'no key' });
  spawned.fire({ spawnId: 'two', parentSessionId: 's1', type: 'done', summary: 'ok' });
  // Another conversation is passed over silently, while the empty parent on the next line is worth
  // a warning.
  spawned.fire({ spawnId: 'three', parentSessionId: 'another', type: 'start' });
  spawned.fire({ spawnId: 'four', parentSessionId: '', type: 'start' });
  // Spawn one is known live, so its stored title is ignored; five is new and takes its status from
  // the stored task state.
  events.restoreSubAgentSpawns([
    { spawnId: 'one', childSessionId: 'c1', title: 'old', modifiedAt: '' },
    { spawnId: 'five', childSessionId: 'c5', title: '', modifiedAt: '', taskState: 'TASK_STATE_FAILED' },
  ]);
  const seen = events
    .getSnapshot()
    .subAgentSpawns.map(({ spawnId, title, status, toolCallCount }) => [spawnId, title, status, toolCallCount]);
  assert.deepEqual(seen, [
    ['one', 'Read the docs', 'error', 3],
    ['two', '(sub-agent)', 'done', 0],
    ['five', '(sub-agent)', 'error', 0],
  ]);
  assert.deepEqual(
    warn.mock.calls.map(({ arguments: given }) => given),
    [['[qor] agent-spawn frame names no conversation; dropped', 'four']],
  );
  warn.mock.restore();
});

test('the last ten skills are known, the newest last', () => {
  const { events, loaded } = start();
  // Eleven skills against a limit of ten: skill-0 falls out. Loading skill-3 again moves it to the
  // end without pushing out another.
  for (let at = 0; at <= 10; at += 1) loaded.fire({ name: `skill-${at}`, description: '', sessionId: 's1' });
  loaded.fire({ name: 'skill-3', description: 'new', sessionId: 's1' });
  const names = events.getSnapshot().loadedSkills.map(({ name }) => name);
  assert.deepEqual([names.length, names[0], names.at(-1)], [10, 'skill-1', 'skill-3']);
});
