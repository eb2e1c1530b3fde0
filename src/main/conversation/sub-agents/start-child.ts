/*
 * Prepares the two ways into `startChildRun`: a new child under a fresh session id, and a stored
 * child that goes on after waiting. Each hands over its input and its metadata as functions, to be
 * called once the run is being built. What a spawn writes to the metadata, such as tools, model
 * and mode, is what a later resume reads back. A resume has to pass several tests first, and a
 * refused one still leaves a settled run behind.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import type { SessionMetadata } from '../../../shared/session-rows.ts';
import { createSessionId } from '../../sessions/session-folders.ts';
import { startChildRun } from './child-run.ts';
import { childTitle, cleanText } from './clean-text.ts';
import type {
  SubAgentLifecycle,
  SubAgentRunOptions,
  SubAgentSpawnSpec,
  SubAgentTurnResult,
  ToolScope,
} from './contracts.ts';
import { callLifecycle } from './lifecycle.ts';
import { buildModePreamble } from './modes.ts';
import { withState } from './settle-child.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { failedResult } from './turn-result.ts';
import { waitingFor } from './waiting-messages.ts';

const UNTITLED = 'sub-agent';

export function spawnChild(
  state: SubAgentState,
  spec: SubAgentSpawnSpec,
  lifecycle: SubAgentLifecycle = {},
  options: SubAgentRunOptions = {},
): Promise<SubAgentTurnResult> {
  const { originSessionId, spawnId, originToolUseId, profileModel, profileMode, instructions } = spec;
  const { projectRoot, projectName, background = false, maxRounds, toolScope, agentType, parentAuthoredTask } = spec;
  const { wireBinding } = options;
  const title = childTitle(spec.title) || UNTITLED;
  return startChildRun(
    state,
    {
      childSessionId: createSessionId(),
      originSessionId,
      title,
      toolScope,
      project: projectRoot ? definedFields({ projectRoot, projectName }) : undefined,
      isStored: false,
      background,
      wireBinding,
      maxRounds,
      profileModel,
      profileMode,
      agentType,
      parentAuthoredTask,
      spawnId,
      // An empty preamble or empty instructions are left out, so no stray blank lines remain.
      input: ({ mode }) => [buildModePreamble(mode), instructions].filter(Boolean).join('\n\n'),
      // Stores the scope that was granted, not the one asked for. Anything but an exact list is
      // stored as an empty one, which a resume reads as no tools.
      metadata: ({ child, grantedScope }) =>
        definedFields<SessionMetadata>({
          sessionKind: 'subagent',
          ...child.loop.getSessionProjectContext(),
          originSessionId,
          subAgentTitle: title,
          spawnId,
          originToolUseId,
          sourceTools: grantedScope.kind === 'exactly' ? [...grantedScope.names] : [],
          profileModel,
          profileMode,
          a2aWireHandlerId: wireBinding?.handlerId,
          a2aWireInternalOrigin: wireBinding?.internalOriginSessionId,
          subAgentTaskState: 'TASK_STATE_SUBMITTED',
        }),
    },
    lifecycle,
    options,
  );
}

const ALREADY_RESUMED = 'sub-agent resume: a resume for this session is already in flight';

/** Goes on with a child that waits. It keeps its tools, its model and its way of working. */
export async function resumeWithPolicy(
  state: SubAgentState,
  childSessionId: string,
  text: string,
  title: string,
  lifecycle: SubAgentLifecycle = {},
  originSessionId?: string,
  spawnId?: string,
  isWireBound = false,
  options: SubAgentRunOptions & { background?: boolean } = {},
): Promise<SubAgentTurnResult> {
  // The refusal is tracked and finalized like a real run, so the spawn id has a status to ask for
  // and `onTerminal` fires. It reaches the caller as a failed result, not as a rejection.
  const refuse = (error: string, holdsChild: boolean): SubAgentTurnResult => {
    const result = failedResult(childSessionId, error);
    const { trackedRuns } = state;
    const run = trackedRuns.trackRun({
      childSessionId,
      originSessionId,
      spawnId,
      title: childTitle(title) || UNTITLED,
      taskState: 'TASK_STATE_INPUT_REQUIRED',
      onTerminal: (ended) => callLifecycle('on-terminal', () => lifecycle.onTerminal?.(ended)),
      holdsChild,
    });
    trackedRuns.finalizeRun(run, result);
    callLifecycle('on-error', () => lifecycle.onError?.(error));
    return result;
  };
  // Tested before the stored session is loaded, since a child that is already going on would
  // otherwise be judged by metadata that may be changing.
  if (state.inFlight.has(childSessionId)) return refuse(ALREADY_RESUMED, false);
  const child = state.sessions.load(childSessionId);
  // A missing child and a child of another conversation get the same answer. The origin is
  // compared when the caller gives one.
  if (!child || (originSessionId !== undefined && child.originSessionId !== originSessionId)) {
    return refuse('sub-agent resume: this conversation has no such sub-agent', false);
  }
  if (!state.sessions.isResumable(childSessionId)) {
    // A child that still asks for input and yet cannot be resumed has used up its resumes; in any
    // other state it was not waiting.
    const isSpent = child.subAgentTaskState === 'TASK_STATE_INPUT_REQUIRED';
    return refuse(`sub-agent resume: ${isSpent ? 'it was resumed too often' : 'it does not wait for input'}`, false);
  }

  const { projectRoot, projectName, sourceTools = [], profileModel, profileMode, subAgentSuspensionReason } = child;
  // `background` is taken out here because it belongs to the description of the child, not to the
  // run options passed on. Unless given, it follows `isWireBound`.
  const { background = isWireBound, ...runOptions } = options;
  // An empty list must become `deny-all`: a child that was started without tools would otherwise
  // gain some by waiting.
  const toolScope: ToolScope = sourceTools.length > 0 ? { kind: 'exactly', names: sourceTools } : { kind: 'deny-all' };
  // Nothing is awaited before the run is entered, so no second resume can pass the test above.
  return startChildRun(
    state,
    {
      childSessionId,
      originSessionId: child.originSessionId,
      title: childTitle(title) || UNTITLED,
      toolScope,
      project: projectRoot ? definedFields({ projectRoot, projectName }) : undefined,
      isStored: true,
      background,
      wireBinding: runOptions.wireBinding,
      profileModel,
      profileMode,
      parentAuthoredTask: text,
      spawnId,
      input: () => cleanText(text),
      waiting: () => waitingFor(state, childSessionId, child.originSessionId),
      // The stored suspension is cleared and the counters go up. A child that waited over its
      // budget with `resumeCount` 2 and `budgetResumeCount` 1 gets 3 and 2, while
      // `questionAnswerCount` stays; after a question it is the other way round.
      metadata: (_built, current) => ({
        ...withState(current, 'TASK_STATE_WORKING'),
        ...(spawnId && { spawnId }),
        resumeCount: (current.resumeCount ?? 0) + 1,
        ...(subAgentSuspensionReason === 'question'
          ? { questionAnswerCount: (current.questionAnswerCount ?? 0) + 1 }
          : { budgetResumeCount: (current.budgetResumeCount ?? 0) + 1 }),
      }),
    },
    lifecycle,
    runOptions,
  );
}
