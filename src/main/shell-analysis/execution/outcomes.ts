/*
 * Models the ways a statement can end as a list of outcomes, each pairing a shell state with a
 * status and perhaps a jump. `afterEach` feeds the outcomes that carry no jump to the next
 * statement and merges the results, so the list grows only by states that really differ.
 */
import { WALK_LIMIT_REASONS, WALK_LIMITS } from '../limits.ts';
import { ShellAnalysisError } from '../shell-analysis-error.ts';
import type { ShellState } from './shell-state.ts';

// One way in which a statement may end. Where the text leaves open how it goes on, there are several.

export type Status = 'success' | 'failure' | 'unknown';

export interface Outcome {
  state: ShellState;
  status: Status;
  jump?: 'break' | 'continue' | 'return' | 'exit';
}

export const opposite = { success: 'failure', failure: 'success', unknown: 'unknown' } as const;

export const withoutJump = ({ state, status }: Outcome): Outcome => ({ state, status });

export function statusOf(outcomes: readonly Outcome[]): Status {
  // A jump counts as unknown, and so do mixed statuses or an empty list.
  const statuses = new Set(outcomes.map(({ status, jump }) => (jump ? 'unknown' : status)));
  return statuses.size === 1 ? [...statuses][0]! : 'unknown';
}

export const knownStatus = (name: string): Status =>
  name === 'true' || name === ':' ? 'success' : name === 'false' ? 'failure' : 'unknown';

export function mergeOutcomes(outcomes: readonly Outcome[]): Outcome[] {
  if (outcomes.length < 2) return [...outcomes];
  const merged = new Map<string, Outcome>();
  for (const outcome of outcomes) {
    const key = `${outcome.jump ?? ''} ${outcome.state.key()}`;
    const found = merged.get(key);
    // Copied because the status may be overwritten below, and the caller's outcome must stay as it
    // was. Success and failure with equal jump and state become one unknown outcome.
    if (!found) merged.set(key, { ...outcome });
    else if (found.status !== outcome.status) found.status = 'unknown';
  }
  if (merged.size > WALK_LIMITS.states) throw new ShellAnalysisError(WALK_LIMIT_REASONS.states);
  return [...merged.values()];
}

/** Runs a statement behind each outcome that reaches it. */
export function afterEach(outcomes: readonly Outcome[], next: (outcome: Outcome) => Outcome[]): Outcome[] {
  return mergeOutcomes(outcomes.flatMap((outcome) => (outcome.jump ? [outcome] : next(outcome))));
}
