/*
 * Answers the page's question about what waits for the user, across plans, proposals and routines.
 * The handler checks the filter, resolves the project, and has `listAll` read both stores and turn
 * their records into items of one shape. Only then is the list narrowed to the project, because
 * the total is counted over everything. `scopeOf` ties plans to projects that are authorized here,
 * and plans of other projects are left out.
 */
import type { WorkApprovalItem, WorkApprovalScope } from '../../../contract/types/work-approvals.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { WORK_APPROVALS } from '../../../shared/ipc-channels.ts';
import { projectRootEquals } from '../../../shared/project-names.ts';
import {
  listAuthorizedWorkspaceProjects,
  resolveAuthorizedWorkspaceProject,
} from '../../workspace/authorized-projects.ts';
import type { Ipc } from '../handle.ts';
import {
  type FiledProposal,
  invalidRoutineItemOf,
  type KeptRoutine,
  type PlannedWorkItem,
  planItemOf,
  proposalItemOf,
  routineItemOf,
} from './work-approval-items.ts';

/**
 * The stores may answer directly or with a promise; `await` takes both.
 */
type Awaitable<T> = T | Promise<T>;

/** Either store may be missing in a host, which then says so instead of showing an empty list. */
export interface WorkApprovalsContext extends Pick<Ipc, 'handle'> {
  readonly workBoardStore?: {
    list(): Awaitable<{ status: 'ok'; items: readonly PlannedWorkItem[] } | { status: 'invalid' }>;
    listProposals(): Awaitable<{ status: 'ok'; proposals: readonly FiledProposal[] } | { status: 'invalid' }>;
  };
  readonly routinesStore?: {
    list(): Awaitable<readonly KeptRoutine[]>;
    listInvalid(): Awaitable<readonly { readonly id: string }[]>;
  };
}

type Source = 'proposal' | 'routine-attention' | 'plan';
/**
 * `as const` keeps `ok` as the literal `false`, so the failure stays a distinct type beside the
 * list of items.
 */
const unavailable = (source: Source) => ({ ok: false, error: 'work-approvals-source-unavailable', source }) as const;

export function registerWorkApprovalsIpc(context: WorkApprovalsContext): void {
  context.handle(WORK_APPROVALS.list, {}, async (_sender, filter: unknown) => {
    const wanted = readFilter(filter);
    if (!wanted) return { ok: false, error: 'invalid-input' };
    // With all projects wanted, `project` is null on purpose, which is why the next line has to
    // ask for `isAll` again before it refuses.
    const { project } = wanted.isAll ? { project: null } : resolveAuthorizedWorkspaceProject(wanted.projectRoot);
    if (!wanted.isAll && !project) return { ok: false, error: 'project-not-allowed' };

    const items = await listAll(context);
    // A list has no `ok` property, so this tells the failure object from the items.
    if ('ok' in items) return items;
    // `items` follows the filter and `total` does not. Take a pending plan and a replanning one in
    // project A, and a routine: a request for project B lists just the routine, while the total is
    // 2, the pending plan and the routine. Items that belong to no project pass every filter.
    return {
      ok: true,
      items: items.filter(
        ({ scope }) =>
          !project || scope.type !== 'project' || projectRootEquals(scope.projectRoot, project.projectRoot),
      ),
      // A plan that is being made anew waits for the agent.
      total: items.filter((item) => item.kind !== 'plan' || item.phase === 'pending').length,
      projects: listAuthorizedWorkspaceProjects().map(({ projectRoot, projectName, isDefault }) => ({
        projectRoot,
        projectName,
        isDefault: isDefault === true,
      })),
    };
  });
}

/**
 * Undefined means that the filter is malformed. No filter, null and an empty record all mean the
 * same: one project, with no root named.
 */
function readFilter(filter: unknown): { isAll: boolean; projectRoot?: string } | undefined {
  if (filter === undefined || filter === null) return { isAll: false };
  if (!isRecord(filter)) return undefined;
  const [key, ...others] = Object.keys(filter);
  // The two keys exclude each other, so a filter with both is refused rather than one of them
  // winning.
  if (others.length > 0) return undefined;
  if (key === undefined) return { isAll: false };
  // `allProjects: false` is refused too and does not fall back to a single project.
  if (key === 'allProjects') return filter.allProjects === true ? { isAll: true } : undefined;
  const { projectRoot } = filter;
  return key === 'projectRoot' && typeof projectRoot === 'string' ? { isAll: false, projectRoot } : undefined;
}

async function listAll({
  workBoardStore: board,
  routinesStore: routines,
}: WorkApprovalsContext): Promise<WorkApprovalItem[] | ReturnType<typeof unavailable>> {
  // Both stores are checked before either is read. One source that is missing or invalid fails the
  // whole request, since a shorter list would look as if nothing else waited.
  if (!board) return unavailable('proposal');
  if (!routines) return unavailable('routine-attention');
  const filed = await board.listProposals();
  if (filed.status !== 'ok') return unavailable('proposal');
  const [kept, invalid] = [await routines.list(), await routines.listInvalid()];
  const planned = await board.list();
  if (planned.status !== 'ok') return unavailable('plan');
  // The order is by source: plans, proposals, routines, then invalid routines. Nothing is sorted
  // by time here. `?? []` makes `flatMap` drop the records that do not wait.
  return [
    ...planned.items.flatMap((item) => planItemOf(item, scopeOf) ?? []),
    ...filed.proposals.map(proposalItemOf),
    ...kept.flatMap((routine) => routineItemOf(routine) ?? []),
    ...invalid.map(invalidRoutineItemOf),
  ];
}

/**
 * No root means that the plan belongs to no project, which is a scope of its own. Undefined means
 * that the root is not authorized, and `planItemOf` then drops the plan.
 */
function scopeOf(projectRoot: string | undefined): WorkApprovalScope | undefined {
  if (projectRoot === undefined) return { type: 'unscoped' };
  const { project } = resolveAuthorizedWorkspaceProject(projectRoot);
  // The root comes from the resolved project and not from the record, so the later filter compares
  // two roots of the same origin.
  return project ? { type: 'project', projectRoot: project.projectRoot, projectName: project.projectName } : undefined;
}
