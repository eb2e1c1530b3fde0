/*
 * Runs the task and goal tools against real session stores in a temporary directory, together with
 * the IPC handlers through which windows reach the same data. Tools and handlers share one store
 * instance for tasks and one for goals, so a change made on one side shows on the other. Each test
 * works on a session id of its own, because the stores live as long as the whole run.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import type { AgentTool } from '../agent-tool.ts';
import { registerSessionGoalIpc } from '../../ipc/session-goal/register-session-goal-ipc.ts';
import { registerSessionTasksIpc } from '../../ipc/session-tasks/register-session-tasks-ipc.ts';
import { openTestWindows } from '../../ipc/window-requests.fixture.ts';
import { goalsInMetadata, SessionGoalStore } from '../../sessions/session-goals.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import { createSessionGoalTool } from './session-goal-tool.ts';
import { createSessionTasksTool } from './session-tasks-tool.ts';
import { SessionTasksStore, tasksInMetadata } from './session-tasks.ts';

const home = mkdtempSync(join(tmpdir(), 'qor-session-work-'));
// Set once the imports have run but before any store is constructed; the hook below removes the
// directory at the end.
process.env.QOR_HOME = home;
after(() => rmSync(home, { recursive: true }));

/**
 * The order matters: a session that neither store knows goes to the first, which is why most tests
 * look for their data in `stores[0]`.
 */
const stores = [new SessionStore({ name: 'main' }), new SessionStore({ name: 'side-chat' })] as const;
const sessionTasksStore = new SessionTasksStore(tasksInMetadata(...stores));
const sessionGoalStore = new SessionGoalStore(goalsInMetadata(...stores));
const windows = openTestWindows();
registerSessionTasksIpc({ ...windows.context, sessionTasksStore });
registerSessionGoalIpc({ ...windows.context, sessionGoalStore });

/**
 * Calls a tool as a conversation would, with the session id in the metadata, and lays `isError`
 * beside the fields parsed from the JSON output.
 */
const callerOf =
  (tool: AgentTool) =>
  async (input: object, sessionId = 's') => {
    const { output, isError } = await tool.execute(input, { metadata: { sessionId } });
    return { isError, ...JSON.parse(output) };
  };
const tasks = callerOf(createSessionTasksTool(sessionTasksStore));
const goal = callerOf(createSessionGoalTool(sessionGoalStore));
/**
 * Pending tasks appear by text alone and others with their status behind, so one string checks
 * order, text and status together.
 */
const textsOf = ({ tasks: list }: { tasks: { text: string; status: string }[] }) =>
  list.map(({ text, status }) => (status === 'pending' ? text : `${text} (${status})`)).join(', ');

test('an agent keeps its list by the numbers of its tasks', async () => {
  // The rows build on each other, so their order counts: index 2 in the edit is "Read" only
  // because "Plan" was put in front of it before.
  for (const [input, list] of [
    [{ action: 'create', steps: 'Read, , Write ' }, 'Read, Write'],
    [{ action: 'add', steps: 'Plan', after: 0 }, 'Plan, Read, Write'],
    [{ action: 'add', steps: 'Test' }, 'Plan, Read, Write, Test'],
    [{ action: 'edit', index: 2, text: ' Look ', status: 'in_progress' }, 'Plan, Look (in_progress), Write, Test'],
    [{ action: 'complete', index: 1 }, 'Plan (completed), Look (in_progress), Write, Test'],
    [{ action: 'delete', index: 3 }, 'Plan (completed), Look (in_progress), Test'],
    [{ action: 'list' }, 'Plan (completed), Look (in_progress), Test'],
  ] as const) {
    assert.equal(textsOf(await tasks(input)), list);
  }
  // Taken from the saved metadata, not from the tool, so the comparison at the end shows that no
  // call in the second table has changed what is stored.
  const before = stores[0].loadSessionMetadata('s')!.tasks;
  for (const [input, message] of [
    [{ action: 'edit', index: 4, text: 'x' }, /4 is no position/],
    [{ action: 'add', steps: 'x', after: 4 }, /4 is no position/],
    [{ action: 'list', index: 2.5 }, /index must be an integer/],
    [{ action: 'edit', index: 1, text: ' ' }, /edit needs text and\/or status/],
    [{ action: 'edit', index: 1, status: 'completed' }, /use action=complete/],
    [{ action: 'create', steps: ' ,' }, /create needs steps/],
    [{ action: 'undo' }, /action must be one of/],
    [{ action: 'complete', index: 1 }, /task 1 is already completed/],
    [{ action: 'edit', index: 3, text: 'Test' }, /task 3 is already "Test" \(pending\)/],
  ] as const) {
    const answer = await tasks(input);
    assert.match(answer.error ?? answer.notice, message);
    // A refusal carries `error` and a notice does not count as one, so `isError` must be true
    // exactly where `notice` is absent.
    assert.equal(answer.isError, answer.notice === undefined);
  }
  assert.deepEqual(stores[0].loadSessionMetadata('s')!.tasks, before);
});

test('windows see the list, and what the user clears in the middle of a change is gone with it', async () => {
  const { sessionTasks } = CHANNELS;
  // Not awaited on purpose: the user's clear is asked for while this change is still under way and
  // has to queue behind it.
  const added = tasks({ action: 'create', steps: 'One' }, 'w');
  assert.deepEqual(await windows.ask(sessionTasks.clear, 'w'), { ok: true });
  // The agent still gets the result of its own change, a list with "One", although the list is
  // empty by the time this is read.
  assert.equal(textsOf(await added), 'One');
  assert.deepEqual(await windows.ask(sessionTasks.list, 'w'), []);
  assert.equal(stores[0].loadSessionMetadata('w')!.tasks, undefined);
  // The second window has heard both changes in their order, first one task and then none.
  const changes = windows.second.heard.filter(({ payload }: any) => payload.sessionId === 'w');
  assert.deepEqual(
    changes.map(({ payload }: any) => payload.items.length),
    [1, 0],
  );
  // Without a session id a list request gives an empty list, whereas a clear with an unfit id is
  // answered with an error.
  assert.deepEqual(await windows.askRaw(sessionTasks.list, [undefined]), []);
  assert.deepEqual(await windows.askRaw(sessionTasks.clear, ['../x']), { ok: false, error: 'session-id-required' });
});

test('tasks and goals lie with the session that they belong to', async () => {
  // Saves the session in the second store first, so that the lookup finds it there and does not
  // fall back to the first.
  await stores[1].updateSessionMetadata('side', () => ({ title: 'Aside' }));
  await tasks({ action: 'create', steps: 'One' }, 'side');
  await goal({ goal: 'Ship' }, 'side');
  const { title, tasks: list, goal: saved } = stores[1].loadSessionMetadata('side')!;
  // The title is still there, so saving tasks and a goal has left the other metadata in place.
  assert.deepEqual([title, list!.length, saved!.text], ['Aside', 1, 'Ship']);
  assert.equal(stores[0].loadSessionMetadata('side'), null);
});

test('an agent sets and steers the goal, and the user can hold it', async () => {
  const { sessionGoal } = CHANNELS;
  assert.deepEqual(await windows.ask(sessionGoal.pause, 'g'), { ok: false, error: 'no-session-goal' });
  assert.equal((await goal({ status: 'pause' }, 'g')).isError, true);
  // Text and status in one call work where the status alone was refused just before, because the
  // text is set first.
  assert.equal((await goal({ goal: 'Ship', status: 'pause' }, 'g')).goal.status, 'paused');
  assert.equal((await goal({ status: 'pause' }, 'g')).notice, 'the goal is already paused');
  // The goal is paused at this point; the same text without a status is a notice all the same and
  // does not set it running.
  assert.equal((await goal({ goal: 'Ship' }, 'g')).notice, 'the goal is already "Ship"');
  assert.match((await goal({ status: 'stop' }, 'g')).error, /status must be one of complete, pause, resume/);
  assert.match((await goal({}, 'g')).error, /needs goal/);

  await windows.ask(sessionGoal.resume, 'g');
  const { ceiling } = (await windows.ask(sessionGoal.get, 'g')) as { ceiling: number };
  // Uses up the rounds, so that the goal stands at its ceiling while its status is still running.
  for (let round = 0; round < ceiling; round += 1) await sessionGoalStore.recordRevival('g');
  // At the ceiling a resume is no notice but a real change, which raises the ceiling. The next
  // resume finds rounds left and therefore gets the notice.
  assert.ok((await goal({ status: 'resume' }, 'g')).goal.ceiling > ceiling);
  assert.equal((await goal({ status: 'resume' }, 'g')).notice, 'the goal is already running');
  await windows.ask(sessionGoal.clear, 'g');
  assert.equal(await windows.ask(sessionGoal.get, 'g'), null);
});
