import { useEffect, useEffectEvent, useMemo, useRef } from 'react';

interface DebounceOptions {
  /** What waits when the component goes is done then, instead of forgotten. */
  flushOnUnmount?: boolean;
}

/** Runs the callback of the latest render, once nothing was scheduled for a while. */
export function useDebouncedCallback(callback: () => void, delayMs = 200, options: DebounceOptions = {}) {
  const { flushOnUnmount = false } = options;
  const latest = useRef(callback);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => void (latest.current = callback));

  const actions = useMemo(() => {
    const cancel = () => {
      clearTimeout(timer.current);
      timer.current = undefined;
    };
    const run = () => {
      cancel();
      latest.current();
    };
    return {
      schedule() {
        cancel();
        timer.current = setTimeout(run, delayMs);
      },
      cancel,
      flush() {
        if (timer.current !== undefined) run();
      },
    };
  }, [delayMs]);

  const leave = useEffectEvent(() => (flushOnUnmount ? actions.flush() : actions.cancel()));
  useEffect(() => () => leave(), []);
  return actions;
}
