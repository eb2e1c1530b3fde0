/*
 * Keeps the runs of children in memory, from their start to a while after their end, and shows
 * them as snapshots. One map leads from several ids to the same run object, so a change through
 * one id is seen through the others. A run is tracked, updated and at last finalized; its first
 * terminal state stays. Tracking a new run is also the moment when old settled ones are dropped.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { createLogger } from '../../logging/logger.ts';
import { cleanText } from './clean-text.ts';
import type { SubAgentRun, SubAgentRunSnapshot, SubAgentTurnResult } from './contracts.ts';
import { isTerminalTaskState, runStatusOf, subAgentResultTaskState, validSuspension } from './task-states.ts';

const log = createLogger('sub-agents');

/** Settled runs beyond it are forgotten; their conversations stay on disk. */
export const TRACKED_RUNS = 100;

export interface NewRun extends Pick<
  SubAgentRun,
  'childSessionId' | 'originSessionId' | 'spawnId' | 'title' | 'abort' | 'onTerminal'
> {
  taskState?: SubAgentRun['taskState'];
  /** False for a run that does not get the child: the one that has it stays reachable. */
  holdsChild?: boolean;
}

type PendingApproval = (childSessionId: string) => unknown;

// The runs that this host has seen, each under the session of its child and the id that its starter gave it.
export class RunTable {
  readonly #runs = new Map<string, SubAgentRun>();
  readonly #pendingApproval: PendingApproval;

  constructor(pendingApproval: PendingApproval = () => undefined) {
    this.#pendingApproval = pendingApproval;
  }

  get(id: string): SubAgentRun | undefined {
    return this.#runs.get(id);
  }

  all(): SubAgentRun[] {
    // A run can stand under several ids; the set counts it once, which the pruning limit relies
    // on.
    return [...new Set(this.#runs.values())];
  }

  ofOrigin(originSessionId: string): SubAgentRun[] {
    return this.all().filter((run) => run.originSessionId === originSessionId);
  }

  trackRun({ taskState = 'TASK_STATE_SUBMITTED', holdsChild = true, ...given }: NewRun): SubAgentRun {
    const now = new Date().toISOString();
    const run: SubAgentRun = definedFields({
      ...given,
      status: 'running',
      taskState,
      startedAt: now,
      updatedAt: now,
      toolCallCount: 0,
      turnCount: 0,
      entries: [],
    });
    const { childSessionId, spawnId } = run;
    // A run that does not hold the child is reachable by its spawn id alone, and without one it is
    // not in the table at all.
    if (holdsChild) {
      // The ids of the child's earlier runs lead to what became of it.
      for (const [id, earlier] of this.#runs) if (earlier.childSessionId === childSessionId) this.#runs.set(id, run);
      this.#runs.set(childSessionId, run);
    }
    if (spawnId) this.#runs.set(spawnId, run);
    this.pruneTrackedRuns();
    return run;
  }

  pruneTrackedRuns(): void {
    const runs = this.all();
    // Runs at work and those with a parent delivery under way are not up for removal, so the table
    // can grow past the limit.
    const settled = runs
      .filter(({ status, ephemeralParentDelivery }) => status !== 'running' && !ephemeralParentDelivery)
      .toSorted((a, b) => (a.updatedAt < b.updatedAt ? -1 : 1));
    // With 102 runs the two oldest settled ones go. Below the limit the difference is negative,
    // and `slice` would count from the end and drop runs that may stay, hence the zero.
    const forgotten = new Set(settled.slice(0, Math.max(0, runs.length - TRACKED_RUNS)));
    for (const [id, run] of this.#runs) if (forgotten.has(run)) this.#runs.delete(id);
  }

  /** Whoever ended the run first has decided how it ended. */
  updateRun(run: SubAgentRun, { taskState = run.taskState, ...changes }: Partial<SubAgentRun>): void {
    const isDecided = isTerminalTaskState(run.taskState);
    // The other changes are merged even after the end, so late counts and entries still arrive;
    // state and status stay as decided.
    Object.assign(run, changes, { updatedAt: new Date().toISOString() });
    if (!isDecided) Object.assign(run, { taskState, status: runStatusOf(taskState) });
  }

  finalizeRun(run: SubAgentRun, result: SubAgentTurnResult): void {
    const requested = subAgentResultTaskState(result);
    // Read before `updateRun`, which may itself bring the run to its terminal state.
    const wasDecided = isTerminalTaskState(run.taskState);
    const { toolCallCount, turnCount, entries } = result;
    const { stopReason } = wasDecided ? run : result;
    this.updateRun(run, { taskState: requested, toolCallCount, turnCount, entries, stopReason });
    // A run that was stopped earlier waits for nothing, even if its result still carries a
    // question.
    run.suspension = wasDecided ? undefined : validSuspension(result.suspension);
    const isError = run.status === 'error';
    run.summary = isError ? undefined : cleanText(result.summary);
    run.error = isError ? cleanText(result.error ?? result.summary) : undefined;
    delete run.abort;
    run.terminalCommitClaimed = isTerminalTaskState(run.taskState);
    // False when the run had ended otherwise than this result says, such as a cancelled run whose
    // child then reports success.
    run.terminalReportPublished = run.taskState === requested;
    const { onTerminal } = run;
    // Removed before the call, so finalizing again does not notify twice. An observer that throws
    // is logged, and the run stays finalized.
    delete run.onTerminal;
    try {
      onTerminal?.(result);
    } catch (error) {
      log.warn('sub-agent completion observer failed: %s', errorMessageOf(error));
    }
  }

  snapshotRun(run: SubAgentRun): SubAgentRunSnapshot {
    const { spawnId, childSessionId, title, status, taskState, startedAt, updatedAt, toolCallCount, turnCount } = run;
    const { entries, summary, error, stopReason, suspension } = run;
    // An open approval turns a running run into a waiting one in the snapshot alone; the run
    // itself keeps its state.
    const pendingApproval = status === 'running' ? this.#pendingApproval(childSessionId) : undefined;
    return definedFields({
      spawnId,
      childSessionId,
      title,
      status: pendingApproval ? 'waiting' : status,
      taskState: pendingApproval ? 'TASK_STATE_INPUT_REQUIRED' : taskState,
      pendingApproval: pendingApproval || undefined,
      startedAt,
      updatedAt,
      toolCallCount,
      turnCount,
      entries,
      summary,
      error,
      stopReason,
      suspension,
    });
  }
}
