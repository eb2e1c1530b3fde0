/*
 * Keeps the web surface guard informed of the cards in the lane: each direct child is registered
 * as an overlay region, and released when it leaves or the lane unmounts. The children are
 * observed in the DOM, so a card that comes or goes without a render of the lane is followed too.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { webSurfaceGuard } from '../hooks/web-surface-guard.ts';
import { forwardWheel } from './wheel-forwarding.ts';

// Cards that float over the right side of a chat. The chat below them still takes clicks, and scrolls under the wheel.
export function FloatingRightLane({ children }: { children?: ReactNode }) {
  const lane = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = lane.current!;
    const releases = new Map<Element, () => void>();
    const follow = () => {
      const present = new Set(element.children);
      for (const [child, release] of releases) {
        if (present.has(child)) continue;
        release();
        releases.delete(child);
      }
      for (const child of present) {
        if (!releases.has(child)) releases.set(child, webSurfaceGuard.registerOverlayRegion(child));
      }
    };
    // The observer reports later changes only, so the children present at mount need this first
    // run.
    follow();
    const observer = new MutationObserver(follow);
    observer.observe(element, { childList: true });
    const wheel = (event: WheelEvent) => forwardWheel(event, element);
    // Passive, so the handler cannot cancel the event.
    element.addEventListener('wheel', wheel, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('wheel', wheel);
      for (const release of releases.values()) release();
    };
  }, []);
  return (
    <div
      ref={lane}
      data-testid="floating-right-lane"
      className="pointer-events-none absolute inset-y-0 right-0 z-20 flex max-w-full flex-col items-end gap-2 overflow-y-auto p-3 *:pointer-events-auto"
    >
      {children}
    </div>
  );
}
