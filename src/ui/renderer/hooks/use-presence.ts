import { useCallback, useEffect, useState } from 'react';
import { useReducedMotion } from './reduced-motion.ts';

const CLOSING_MS = 300; // as long as --motion-layout

// Keeps a panel mounted while it slides out, and lets it slide in from its closed state.
export function usePresence(open: boolean) {
  const still = useReducedMotion();
  const [shown, setShown] = useState(false);

  useEffect(() => {
    if (still) return undefined;
    if (!open) {
      const timer = setTimeout(() => setShown(false), CLOSING_MS);
      return () => clearTimeout(timer);
    }
    // The first frame paints the closed state; the change in the second one is what moves.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setShown(true));
    });
    return () => cancelAnimationFrame(frame);
  }, [open, still]);

  const settleClosed = useCallback(() => setShown(false), []);
  return { present: open || (shown && !still), expanded: open && (shown || still), settleClosed };
}
