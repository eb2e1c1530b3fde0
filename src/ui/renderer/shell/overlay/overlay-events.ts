/*
 * Turns the events of the window's api into overlay items and feeds them to the queue. Listeners
 * are attached first and what is pending is fetched afterwards, so nothing that fires in between
 * is lost; a routine result that arrives both ways is settled by the queue's rule for repeated
 * runs. The map of started runs is shared by the routine handlers: it decides the running mark and
 * supplies the card of a failed run.
 */
import type { PendingRoutineResult } from '../../../../contract/types/routines.ts';
import type { OverlayItem } from '../../../../shared/overlay-item.ts';
import type { QorApi } from '../../qor-api.ts';
import type { OverlayFireQueue } from './overlay-fire-queue.ts';

type RoutineApi = Pick<
  QorApi,
  | 'listPendingRoutineResults'
  | 'onRoutineRunningStarted'
  | 'onRoutineRunningFinished'
  | 'onRoutineFired'
  | 'onRoutineFailed'
>;

export interface OverlayEvents extends RoutineApi {
  onOverlayShow: (handler: (item: OverlayItem) => void) => () => void;
  onOverlayDismiss: (handler: (id: string) => void) => () => void;
  alerts: { listOpen: () => Promise<readonly OverlayItem[]> };
}

/**
 * The id is the same for each run of a routine, so a newer run's card keeps the expanded state of
 * the one it replaces.
 */
const routineItem = (result: PendingRoutineResult, running: boolean): OverlayItem => ({
  id: `routine:${result.routineId}`,
  source: { kind: 'routine', routineId: result.routineId, firedAt: result.firedAt },
  title: result.title,
  summary: result.summary ?? '',
  running,
  createdAt: result.firedAt,
  ...(result.routineSessionId && { routineSessionId: result.routineSessionId }),
});

/** Fills the queue for as long as the window lives, also with what fired before it listened. */
export function followOverlayEvents(api: OverlayEvents, queue: OverlayFireQueue): void {
  const running = new Map<string, PendingRoutineResult>();
  const ended = (routineId: string) => {
    running.delete(routineId);
    queue.setRunningRoutines(new Set(running.keys()));
  };
  api.onOverlayShow(queue.addFire);
  api.onOverlayDismiss(queue.dismiss);
  api.onRoutineRunningStarted((start) => {
    running.set(start.routineId, start);
    queue.addFire(routineItem(start, true));
  });
  // A result may arrive before the run is reported finished; it then shows as running until
  // `ended` clears the mark.
  api.onRoutineFired(({ id, ...fired }) => queue.addFire(routineItem({ routineId: id, ...fired }, running.has(id))));
  api.onRoutineRunningFinished(ended);
  api.onRoutineFailed(({ routineId, error }) => {
    // Read before `ended` deletes it; a failure without a known start makes no card.
    const start = running.get(routineId);
    ended(routineId);
    if (start) queue.addFire(routineItem({ ...start, summary: error }, false));
  });
  const missed = (what: string) => (error: unknown) =>
    console.warn(`[qor] ${what} from before the window opened are not shown:`, error);
  api
    .listPendingRoutineResults()
    .then(
      (results) => results.forEach((result) => queue.addFire(routineItem(result, running.has(result.routineId)))),
      missed('routine results'),
    );
  api.alerts.listOpen().then((items) => items.forEach(queue.addFire), missed('alerts'));
}
