import { memo, useLayoutEffect, useRef } from 'react';
import { LazyPart, useLazyPart } from './lazy-part.ts';

const formulas = new LazyPart(async () => (await import('./formula-renderer.ts')).drawFormula);

// Drawn once for each formula: the paragraph around it may still be growing.
export const Formula = memo(function Formula({ source, display }: { source: string; display: boolean }) {
  const draw = useLazyPart(formulas);
  const place = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    place.current!.textContent = source; // stays when it cannot be drawn
    draw?.(source, place.current!, display);
  }, [draw, source, display]);
  return (
    <span
      ref={place}
      role="math"
      aria-label={source}
      className={display ? 'block overflow-x-auto overflow-y-hidden' : undefined}
    />
  );
});
