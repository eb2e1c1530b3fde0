/*
 * Checks the approvals list over its IPC channel, and the reader of a plan decision by direct
 * call. The helper builds test windows, registers the handlers over stub stores and sends one
 * request, so a case varies the filter or swaps a store. Cases differ in which stub rows come
 * back, and in which error stands for a refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { WORK_APPROVALS } from '../../../shared/ipc-channels.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { readPlanDecision } from './plan-decision.ts';
import { registerWorkApprovalsIpc, type WorkApprovalsContext } from './register-work-approvals-ipc.ts';
import type { PlannedWorkItem } from './work-approval-items.ts';

/**
 * The title carries a right-to-left override character, which the list must drop: the expected
 * title is plain 'Task 1'.
 */
const plan = (id: number, status: string, runStatus: string, more: Partial<PlannedWorkItem> = {}): PlannedWorkItem => ({
  id,
  title: `Task\u202e ${id}`,
  runId: 'run-1',
  runStatus,
  plan: '1. Look\n2. Write',
  planStale: true,
  projectRoot: process.cwd(),
  planApproval: {
    runId: 'run-1',
    planHash: 'a'.repeat(64),
    requestedAt: '2026-01-01T00:00:00.000Z',
    status,
    revision: 2,
    note: 'Shorter',
  },
  ...more,
});
const proposal = {
  id: 'p',
  title: 'Reply',
  summary: '',
  state: '',
  evidence: [],
  blockers: [],
  updatedAt: '2026-01-01',
} as never;
const routine = { id: 'r', title: 'Weekly', createdAt: '2026-01-01', needsAttention: { missingPluginIds: ['mail'] } };

async function ask(filter: unknown, stores: Partial<WorkApprovalsContext> = {}) {
  const { context, askRaw } = openTestWindows();
  // Plans 1 and 2 should be listed. Plan 3 is already approved, and plan 4 belongs to a folder
  // that is no open project, so it stays out even when all projects are asked for.
  const items = [
    plan(1, 'pending', 'awaiting_approval'),
    plan(2, 'changes_requested', 'planning'),
    plan(3, 'approved', 'executing'),
    plan(4, 'pending', 'awaiting_approval', { projectRoot: '/nobody/opened/this' }),
  ];
  // The overrides come last, so a case can pass workBoardStore as undefined to take the board
  // away.
  registerWorkApprovalsIpc({
    ...context,
    workBoardStore: {
      list: () => ({ status: 'ok', items }),
      listProposals: () => ({ status: 'ok', proposals: [proposal] }),
    },
    routinesStore: { list: () => [routine, { id: 'calm', createdAt: '2026-01-01' }], listInvalid: () => [{ id: 'x' }] },
    ...stores,
  });
  return (await askRaw(WORK_APPROVALS.list, [filter])) as Record<string, any>;
}

test('everything that waits for the user stands in one list', async (t) => {
  temporaryHome(t);
  const answer = await ask({ allProjects: true });
  assert.deepEqual(
    answer.items.map(({ key }: { key: string }) => key),
    ['plan:1', 'plan:2', 'proposal:p', 'routine:r', 'routine:x'],
  );
  const [pending, replanning] = answer.items;
  // Both plans have revision 2, yet the pending one is numbered 3 and the one being rewritten 4,
  // since that number is for the plan still to come. It is not stale either, although its fixture
  // says planStale.
  assert.deepEqual([pending.title, pending.planNumber, pending.stale], ['Task 1', 3, true]);
  assert.deepEqual([replanning.planNumber, replanning.stale, replanning.changeRequest], [4, false, 'Shorter']);
  assert.equal(answer.total, 4);
  assert.equal((await ask(undefined)).items.length, 5, 'the default project is this one');
});

// The foreign folder case has no board as well, which pins the order: the project is judged before
// the board is looked for.
for (const [name, filter, stores, error] of [
  ['an argument that is none', { allProjects: false }, {}, 'invalid-input'],
  ['a path that is none', { projectRoot: 5 }, {}, 'invalid-input'],
  ['a foreign folder', { projectRoot: '/etc' }, { workBoardStore: undefined }, 'project-not-allowed'],
  ['a host without a board', {}, { workBoardStore: undefined }, 'work-approvals-source-unavailable'],
] as const) {
  test(`the list refuses ${name}`, async (t) => {
    temporaryHome(t);
    assert.equal((await ask(filter, stores as object)).error, error);
  });
}

test('a decision names its run and its plan, and nothing else', () => {
  const decision = { runId: 'run-1', planHash: 'a'.repeat(64), decision: 'approve' };
  assert.deepEqual(readPlanDecision(decision), decision);
  // Each fragment spoils one field of a valid decision or adds an unknown one, so a refusal can
  // have no other cause.
  for (const wrong of [{ decision: 'approved' }, { planHash: 'a' }, { runId: '' }, { note: 5 }, { force: true }]) {
    assert.equal(readPlanDecision({ ...decision, ...wrong }), undefined);
  }
});
