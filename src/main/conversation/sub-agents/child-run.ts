/*
 * Runs one child from its start to its settled result. `startChildRun` registers the run and
 * returns its promise; `runChild` builds the conversation, fetches waiting messages, stores the
 * link to the parent, runs the turn and hands the outcome to `settleChild`. The maps `inFlight`
 * and `activeChildren` in the shared state make the child findable by its session id. Lifecycle
 * callbacks are told on the way: linked, then ready, then the end.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { SessionMetadata } from '../../../shared/session-rows.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { TurnRunOptions } from '../contracts.ts';
import {
  currentInvocationAuthority,
  type InvocationAuthority,
  runWithInvocationAuthority,
} from '../invocation-authority.ts';
import { registerRunningTurn } from '../turn/running-turns.ts';
import { childAliveSessions } from './child-alive-sessions.ts';
import { buildChild, type BuiltChild, type ChildPlan } from './child-conversation.ts';
import { runChildTurn } from './child-turn.ts';
import type { SubAgentLifecycle, SubAgentRun, SubAgentRunOptions, SubAgentTurnResult } from './contracts.ts';
import { callLifecycle } from './lifecycle.ts';
import { settleChild } from './settle-child.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { failedResult } from './turn-result.ts';
import type { WaitingMessages } from './waiting-messages.ts';

const log = createLogger('sub-agents');

type Built = Extract<BuiltChild, { ok: true }>;

export interface ChildJob extends ChildPlan {
  spawnId?: string;
  /** For hooks. */
  agentType?: string;
  /** What the child is told, once it is known how it works. */
  input: (built: Built) => string;
  /** What the disk says of the child from now on. */
  metadata: (built: Built, current: SessionMetadata) => SessionMetadata;
  /** What waited for the child while it did not run. */
  waiting?: () => Promise<WaitingMessages | undefined>;
}

/** Starts the run of a child, new or stored. The promise never fails: what goes wrong is in the result. */
export function startChildRun(
  state: SubAgentState,
  job: ChildJob,
  lifecycle: SubAgentLifecycle,
  options: SubAgentRunOptions,
): Promise<SubAgentTurnResult> {
  const { childSessionId, originSessionId, spawnId, title, background, wireBinding } = job;
  // One controller for this run: the tracked run, a shutdown and the stop between two rounds all
  // abort through it.
  const stop = new AbortController();
  const abort = (reason: Error) => stop.abort(reason);
  const run = state.trackedRuns.trackRun({
    childSessionId,
    originSessionId,
    spawnId,
    title,
    abort,
    onTerminal: (result) => callLifecycle('on-terminal', () => lifecycle.onTerminal?.(result)),
  });
  // Only such a child holds back the undoing of its parent's turns. A child in the foreground, one
  // with a wire binding or one whose origin is no safe session id takes no hold.
  const outlivesTurn = background && !wireBinding && isSafeSessionId(originSessionId);
  const releaseCheckpointChild = outlivesTurn ? childAliveSessions.hold(originSessionId) : undefined;
  const authority = currentInvocationAuthority();
  // What is withheld from the caller's session is withheld from the child as well, before the
  // child takes its first step.
  if (authority?.withholdSessionAuthority) state.deps.withholdSessionAuthority?.(childSessionId);

  const promise = runWithInvocationAuthority(childAuthority(authority), () =>
    runChild(state, job, run, stop, lifecycle, options),
  ).finally(() => {
    releaseCheckpointChild?.();
    // A later run of the same child may have taken the entry by now, so it goes only if it is
    // still this run's own.
    if (state.inFlight.get(childSessionId)?.run === run) state.inFlight.delete(childSessionId);
  });
  // Still in time although the promise exists already: the `finally` above runs in a later
  // microtask at the earliest, so it finds this entry. The release is shared with whoever reads
  // the entry; a second call does nothing.
  state.inFlight.set(childSessionId, { run, promise, ...(releaseCheckpointChild && { releaseCheckpointChild }) });
  registerRunningTurn({ abort, settled: promise }); // a shutdown waits for what the end of the run still stores
  return promise;
}

/** A remote controller speaks for the conversation that it controls, not for those that this one starts. */
const childAuthority = (authority: InvocationAuthority = {}): InvocationAuthority => ({
  ...authority,
  allowExternalHooks: authority.allowExternalHooks ?? true,
  remoteControllerAuthority: undefined,
});

async function runChild(
  state: SubAgentState,
  job: ChildJob,
  run: SubAgentRun,
  stop: AbortController,
  lifecycle: SubAgentLifecycle,
  options: SubAgentRunOptions,
): Promise<SubAgentTurnResult> {
  const { childSessionId } = job;
  // Either the caller or this run's own controller can stop the child.
  const signal = options.abortSignal ? AbortSignal.any([stop.signal, options.abortSignal]) : stop.signal;
  let endedFor: 'question' | 'time' | undefined;
  // If the run is already being stopped, that reason stands and `endedFor` stays unset. Otherwise
  // the reason is noted before the abort, so that whoever reacts to the signal can already read
  // it.
  const built = await buildChild(state, job, (why) => {
    if (signal.aborted) return;
    endedFor = why;
    stop.abort(new Error('the sub-agent stops between two rounds'));
  });
  const fail = (message: string): SubAgentTurnResult => {
    callLifecycle('on-error', () => lifecycle.onError?.(message));
    return failedResult(childSessionId, message);
  };
  // Nothing was entered into `activeChildren` yet, so there is no child to hand over.
  if (!built.ok) return settleChild(state, undefined, run, fail(built.error), job.isStored);

  const { child } = built;
  // Must come before the turn: the check after a tool round looks here for a waiting question.
  state.activeChildren.set(childSessionId, child);
  // Not awaited, so a slow hook does not hold up the child.
  const hook = (event: string, details: object = {}) =>
    void child.loop.fireLifecycleEvent(
      event,
      { agentId: childSessionId, agentType: job.agentType ?? '', ...details },
      job.originSessionId,
    );
  let result: SubAgentTurnResult;
  let isLinked = false;
  try {
    const waiting = await job.waiting?.(); // those of other children are there only as long as it waits
    await link(state, job, built, run, options);
    // Stays false if the waiting messages or the link fail, which the last line needs to know.
    isLinked = true;
    callLifecycle('on-linked', () => lifecycle.onLinked?.({ childSessionId }));
    callLifecycle('on-ready', () => lifecycle.onReady?.());
    state.trackedRuns.updateRun(run, { taskState: 'TASK_STATE_WORKING' });
    hook('SubagentStart');
    result = await runChildTurn(child, run, state.trackedRuns, lifecycle, {
      input: job.input(built),
      options: turnOptions(waiting, built, options),
      signal,
      // A function and not a value, because the reason is set only while the turn runs.
      endedFor: () => endedFor,
      onGuidanceApplied: waiting?.acknowledge,
    });
    // Sent only when the turn gave a result; an exception goes to `onError` through `fail`
    // instead.
    hook('SubagentStop', { stopReason: result.stopReason });
  } catch (error) {
    result = fail(errorMessageOf(error));
  }
  // The last argument is true only for a stored child that failed before its link was complete.
  // For a new child it is false in either case.
  return settleChild(state, child, run, result, job.isStored && !isLinked);
}

function turnOptions(
  waiting: WaitingMessages | undefined,
  { maxRounds }: Built,
  options: SubAgentRunOptions,
): TurnRunOptions {
  // The caller's prefix wins; that of the waiting messages steps in only when the caller gave
  // none.
  const { approvalReasonPrefix = waiting?.approvalReasonPrefix } = options;
  return definedFields<TurnRunOptions>({
    inputOrigin: 'agent-message',
    maxRounds,
    approvalReasonPrefix,
    initialGuidance: waiting?.guidance,
  });
}

/** Puts on disk whose child this is. A peer's task exists only with that; a parent of our own can do without. */
async function link(
  state: SubAgentState,
  job: ChildJob,
  built: Built,
  run: SubAgentRun,
  { onDurablyLinked }: SubAgentRunOptions,
): Promise<void> {
  const { childSessionId, isStored, wireBinding } = job;
  try {
    await state.sessions.store.updateSessionMetadata(childSessionId, (current) => job.metadata(built, current));
  } catch (error) {
    log.warn('sub-agent metadata could not be stored for %s: %s', childSessionId, errorMessageOf(error));
    // A new child without a wire binding goes on, with its run marked. A stored or wire-bound one
    // ends here, and `runChild` turns the exception into a failed result.
    if (isStored || wireBinding) throw new Error('sub-agent session could not be stored');
    run.initialMetadataFailed = true;
  }
  // Awaited before the turn starts, so a failure here ends the run without the model being asked.
  await onDurablyLinked?.({ childSessionId });
}
