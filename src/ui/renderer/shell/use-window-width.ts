import { useCallback, useSyncExternalStore } from 'react';

/** Tells only when the window crosses the width, not at each pixel on the way. */
export function useWindowNarrowerThan(pixels: number): boolean {
  const query = `(width < ${pixels}px)`;
  const subscribe = useCallback(
    (onChange: () => void) => {
      const width = globalThis.matchMedia?.(query);
      width?.addEventListener('change', onChange);
      return () => width?.removeEventListener('change', onChange);
    },
    [query],
  );
  return useSyncExternalStore(subscribe, () => globalThis.matchMedia?.(query).matches ?? false);
}
