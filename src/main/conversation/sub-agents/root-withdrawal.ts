/*
 * Takes a project folder away from the children at work, or counts beforehand how many turns that
 * would end. Both functions start from the active children in the shared state. The withdrawal
 * first cancels the children whose wire task is bound to the folder, then has the loop of each
 * child revoke it. Failures are gathered on the way and thrown as one error at the end.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { projectRootEquals, projectRootKey } from '../../../shared/project-names.ts';
import { createLogger } from '../../logging/logger.ts';
import type { RootRevocationOptions } from '../contracts.ts';
import type { ActiveChild } from './contracts.ts';
import type { SubAgentState } from './sub-agent-state.ts';

const log = createLogger('sub-agents');

export interface RootWithdrawal extends RootRevocationOptions {
  globalScopeWasAuthorized?: boolean;
}

/** A peer's task is bound to one folder, and ends with it. */
const isBoundTo = ({ wireBinding, loop }: ActiveChild, root: string) =>
  wireBinding !== undefined && projectRootEquals(loop.getSessionProjectRoot(), root);

/**
 * Between two turns a run can still hold its `abort`, and then it counts as work too.
 */
const isAtWork = ({ trackedRuns }: SubAgentState, { childSessionId, loop }: ActiveChild) =>
  loop.hasActiveTurn() || trackedRuns.get(childSessionId)?.abort !== undefined;

export function countTurnsAbortedByWorkspaceRootRemoval(
  state: SubAgentState,
  root: string,
  options?: RootWithdrawal,
): number {
  if (projectRootKey(root) === undefined) return 0;
  const isEnded = (child: ActiveChild) =>
    isAtWork(state, child) && (isBoundTo(child, root) || child.loop.wouldWorkspaceRootRemovalAbortTurn(root, options));
  return [...state.activeChildren.values()].filter(isEnded).length;
}

/** Every child is visited, whatever becomes of the others. */
export function revokeWorkspaceRoot(
  state: SubAgentState,
  root: string,
  options?: RootWithdrawal,
): { activeChildrenVisited: number; liveScopesRevoked: number } {
  if (projectRootKey(root) === undefined) return { activeChildrenVisited: 0, liveScopesRevoked: 0 };
  // A copy, so the visits and the returned count do not shift when a cancelled child leaves the
  // map.
  const children = [...state.activeChildren.values()];
  const failures: unknown[] = [];
  const attempt = (failure: string, work: () => void) => {
    try {
      work();
    } catch (err) {
      failures.push(err);
      log.warn({ err }, failure);
    }
  };
  // Cancelling comes first: the run then says why it ended before its loop loses the folder.
  for (const child of children.filter((each) => isBoundTo(each, root))) {
    attempt('sub-agent wire task cancellation during workspace removal failed', () => cancel(state, child));
  }
  let liveScopesRevoked = 0;
  for (const { loop } of children) {
    attempt('sub-agent workspace scope revocation failed', () => {
      const { sessionDirectoriesRemoved, turnDirectoriesRemoved } = loop.revokeWorkspaceRoot(root, options);
      liveScopesRevoked += sessionDirectoriesRemoved + turnDirectoriesRemoved;
    });
  }
  // Thrown after both loops, so one failing child does not keep the folder open for the others.
  if (failures.length > 0) {
    const error = new AggregateError(failures, 'sub-agent-workspace-root-revoke-failed');
    throw Object.assign(error, { code: 'SUBAGENT_WORKSPACE_ROOT_REVOKE_FAILED' });
  }
  return { activeChildrenVisited: children.length, liveScopesRevoked };
}

function cancel({ trackedRuns }: SubAgentState, { childSessionId, loop }: ActiveChild): void {
  const reason = new CodedError('workspace-root-removed', 'the folder of the task was removed');
  const run = trackedRuns.get(childSessionId);
  if (!run) return loop.abortCurrentTurn(reason);
  run.abort?.(reason);
  delete run.abort;
  // The end is decided here, before the child settles. `finalizeRun` then finds a terminal state
  // and keeps it, with its stop reason.
  trackedRuns.updateRun(run, { taskState: 'TASK_STATE_CANCELED', stopReason: 'interrupted', suspension: undefined });
}
