import { useLayoutEffect, useMemo, useRef } from 'react';

type Callbacks = Record<string, ((...args: never[]) => unknown) | undefined>;

// The owner of a list makes new functions each time it is drawn. The rows get one set that stays, and always calls the
// latest; a function that is not given is not there either.
export function useSteadyCallbacks<T extends object>(given: T): T {
  const latest = useRef(given);
  useLayoutEffect(() => {
    latest.current = given;
  });
  const names = Object.entries(given)
    .flatMap(([name, callback]) => (callback ? [name] : []))
    .join();
  return useMemo(() => {
    const call =
      (name: string) =>
      (...args: never[]) =>
        (latest.current as Callbacks)[name]?.(...args);
    return Object.fromEntries(names.split(',').map((name) => [name, call(name)])) as T;
  }, [names]);
}
