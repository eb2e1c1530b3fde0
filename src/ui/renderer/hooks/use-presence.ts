import { useCallback, useEffect, useState } from 'react';
import { useReducedMotion } from './reduced-motion.ts';

const CLOSING_MS = 300; // as long as --motion-layout

// Keeps a panel mounted while it slides out, and lets it slide in from its closed state.
export function usePresence(open: boolean) {
  const still = useReducedMotion();
  const [seen, setSeen] = useState<boolean>();
  const [present, setPresent] = useState(open);
  const [expanded, setExpanded] = useState(false);

  if (seen !== open) {
    setSeen(open);
    setExpanded(open && still);
    if (open || still) setPresent(open);
  }

  useEffect(() => {
    if (still) return undefined;
    if (!open) {
      const timer = setTimeout(() => setPresent(false), CLOSING_MS);
      return () => clearTimeout(timer);
    }
    // The first frame paints the closed state; the change in the second one is what moves.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setExpanded(true));
    });
    return () => cancelAnimationFrame(frame);
  }, [open, still]);

  const settleClosed = useCallback(() => setPresent(false), []);
  return { present, expanded, settleClosed };
}
