// Channels of routines.
import type { ROUTINES } from '../../shared/ipc-channels.ts';

/** A result that the user has not seen yet. */
export interface PendingRoutineResult {
  routineId: string;
  firedAt: string;
  title: string;
  summary?: string;
  /** The conversation in which the routine ran. */
  routineSessionId?: string;
}

export interface RoutineFired extends Omit<PendingRoutineResult, 'routineId'> {
  id: string;
  trigger: string;
  execution: string;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [ROUTINES.pendingResults]: { args: []; answer: PendingRoutineResult[] };
    [ROUTINES.acknowledgeResult]: { args: [routineId: string, firedAt: string]; answer: unknown };
  }
  interface EventMap {
    [ROUTINES.runningStarted]: { routineId: string; firedAt: string; title: string };
    [ROUTINES.runningFinished]: string;
    [ROUTINES.fired]: RoutineFired;
    [ROUTINES.failed]: { routineId: string; error: string };
  }
}
