/*
 * Passes routine events to a page and lets it fetch and acknowledge results that are still
 * pending. It keeps no list of its own, so what is pending is known only by asking the host.
 */
import type { PayloadOf } from '../contract/channel-map.ts';
import { ROUTINES } from '../shared/ipc-channels.ts';
import type { Channels } from './channels.ts';

type Handler<C> = (payload: PayloadOf<C>) => void;

/** What routines did, and which of their results the user has seen. */
export const routinesSurface = ({ invoke, subscribe }: Channels) => ({
  listPendingRoutineResults: () => invoke(ROUTINES.pendingResults),
  // Both values are needed: the id names the routine, and firedAt tells one of its runs from
  // another.
  acknowledgeRoutineResult: (routineId: string, firedAt: string) =>
    invoke(ROUTINES.acknowledgeResult, routineId, firedAt),
  // Started, finished, fired and failed each have their own channel, so a page that wants them all
  // subscribes four times.
  onRoutineRunningStarted: (handler: Handler<typeof ROUTINES.runningStarted>) =>
    subscribe(ROUTINES.runningStarted, handler),
  onRoutineRunningFinished: (handler: Handler<typeof ROUTINES.runningFinished>) =>
    subscribe(ROUTINES.runningFinished, handler),
  onRoutineFired: (handler: Handler<typeof ROUTINES.fired>) => subscribe(ROUTINES.fired, handler),
  onRoutineFailed: (handler: Handler<typeof ROUTINES.failed>) => subscribe(ROUTINES.failed, handler),
});
