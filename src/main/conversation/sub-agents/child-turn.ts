/*
 * Runs one turn of a child's loop and turns its outcome, an answer or a thrown error, into a
 * single SubAgentTurnResult. Events from the loop go through the turn callbacks into a transcript.
 * Each notification takes a snapshot of that transcript, stores it in the run table and then hands
 * it to the lifecycle watcher. The tool and turn counters live on the run object, so activity
 * reports and the final result read the same numbers.
 */
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import type { TurnRunOptions } from '../contracts.ts';
import { SubAgentTranscriptAccumulator } from '../events/sub-agent-transcript.ts';
import type { ActiveChild, SubAgentLifecycle, SubAgentRun, SubAgentTurnResult } from './contracts.ts';
import { callLifecycle } from './lifecycle.ts';
import type { RunTable } from './run-table.ts';
import { buildTurnCallbacks, ReasoningEmitter } from './turn-callbacks.ts';
import { buildTurnResult, type TurnOutcome } from './turn-result.ts';

export interface ChildTurn {
  input: string;
  options: TurnRunOptions;
  signal: AbortSignal;
  /** Why the host ended the turn between two rounds, if it did. */
  endedFor: () => 'question' | 'time' | undefined;
  /** What waited for the child has reached it. */
  onGuidanceApplied?: () => void;
}

/** One turn of a child, watched: its run shows at any time how far it is. */
export async function runChildTurn(
  child: ActiveChild,
  run: SubAgentRun,
  runs: RunTable,
  lifecycle: SubAgentLifecycle,
  { input, options, signal, endedFor, onGuidanceApplied }: ChildTurn,
): Promise<SubAgentTurnResult> {
  const { childSessionId, loop } = child;
  const transcript = new SubAgentTranscriptAccumulator((text) => maskSensitiveData(text).masked);
  const notify = () => {
    const entries = transcript.snapshot();
    runs.updateRun(run, { entries });
    const { toolCallCount, turnCount } = run;
    callLifecycle('on-activity', () => lifecycle.onActivity?.({ childSessionId, entries, toolCallCount, turnCount }));
  };
  const reasoning = new ReasoningEmitter(notify);
  const callbacks = buildTurnCallbacks(
    {
      transcript,
      notify,
      // Counting adds to what the run already holds: a run that comes in with toolCallCount 3 and
      // ends two tools here reports 5.
      onToolEnd: () => void (run.toolCallCount += 1),
      onRound: () => void (run.turnCount += 1),
      onError: (message) => callLifecycle('on-error', () => lifecycle.onError?.(message)),
    },
    reasoning,
  );
  let outcome: Pick<TurnOutcome, 'turn' | 'failure'>;
  try {
    // The await must stay inside the try, or a rejected turn would skip the catch and no result
    // would be built.
    outcome = { turn: await loop.runTurn(input, { ...callbacks, onGuidanceApplied }, signal, options) };
  } catch (failure) {
    outcome = { failure };
  }
  reasoning.cancel();
  if (transcript.finish()) notify();
  const { toolCallCount, turnCount } = run;
  // endedFor and the question are read only now, because both can change while the turn runs.
  return buildTurnResult({
    ...outcome,
    childSessionId,
    toolCallCount,
    turnCount,
    entries: transcript.snapshot(),
    endedFor: endedFor(),
    question: child.questionWait?.prompt,
  });
}
