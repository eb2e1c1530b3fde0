import type { TurnEvent, TurnEventSink } from '../../../shared/turn-event.ts';

/**
 * A window that hears "done" may send the next message at once. So the end of a turn is held back until the
 * conversation can take one.
 */
export function deferTurnCompletion(target: TurnEventSink) {
  let kept: TurnEvent | undefined;
  const publish = () => {
    const event = kept;
    kept = undefined;
    if (event) target(event);
  };
  return {
    sink(event: TurnEvent) {
      if (event.kind === 'turn.completed') kept = event;
      else target(event);
    },
    publish,
    publishAfterTurnSettles(subscribe: (settled: () => void) => () => void) {
      let hasSettled = false;
      let unsubscribe: (() => void) | undefined;
      unsubscribe = subscribe(() => {
        if (hasSettled) return;
        hasSettled = true;
        unsubscribe?.();
        publish();
      });
      if (hasSettled) unsubscribe();
    },
  };
}
