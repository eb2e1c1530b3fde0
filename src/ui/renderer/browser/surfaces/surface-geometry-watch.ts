/*
 * Decides when the pages have to be measured again. Resizes, scrolling, finished animations,
 * layout changes and a timer all lead to schedule, which gathers them into one animation frame and
 * one pass over the placements. Changes of tabs, slots or overlays first renew the set of observed
 * elements. The returned function undoes all of it.
 */
import type { webSurfaceGuard } from '../../hooks/web-surface-guard.ts';
import type { PaneLayout } from '../../shell/panes/pane-layout.ts';
import type { BrowserTabRegistry } from '../tabs/browser-tab-registry.ts';
import type { SurfacePlacements } from './surface-placements.ts';

interface GeometryNeeds {
  registry: BrowserTabRegistry;
  layout: Pick<PaneLayout, 'subscribe'>;
  placements: SurfacePlacements;
  guard: typeof webSurfaceGuard;
}

const CHECK_MS = 1000;

/** Lays the pages anew, at most once for each frame, whenever something may have moved them. */
export function followGeometry({ registry, layout, placements, guard }: GeometryNeeds): () => void {
  let frame: number | undefined;
  const schedule = () => {
    if (placements.isEmpty) return; // a window without web pages measures nothing
    // The frame is forgotten before the pass runs, so a change that comes up during the pass can
    // still ask for another.
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      placements.syncSurfaceGeometry();
    });
  };

  const sizes = new ResizeObserver(schedule);
  let observed = new Set<Element>();
  const observe = () => {
    const slots = registry.getSurfaces().flatMap(({ tabId }) => registry.slot(tabId) ?? []);
    const next = new Set<Element>([document.documentElement, ...guard.overlayRegions, ...slots]);
    // Only differences are touched, because a newly observed element makes the observer report
    // once even without a resize.
    for (const element of observed.difference(next)) sizes.unobserve(element);
    for (const element of next.difference(observed)) sizes.observe(element);
    observed = next;
    schedule();
  };
  const stops = [
    registry.subscribe(observe),
    registry.onMoved(observe),
    guard.onChanged(observe),
    layout.subscribe(schedule),
  ];

  const life = new AbortController();
  const { signal } = life;
  for (const event of ['transitionend', 'animationend']) document.addEventListener(event, schedule, { signal });
  // Scroll events of elements do not bubble; capturing lets one listener hear every scrolling
  // pane.
  document.addEventListener('scroll', schedule, { signal, capture: true, passive: true });
  window.addEventListener('resize', schedule, { signal });
  // A pointer that moves with no button down cannot be dragging, so a release that was never seen
  // ends here.
  const noteButtons = ({ buttons }: PointerEvent) => buttons === 0 && guard.endPointerGestures();
  window.addEventListener('pointermove', noteButtons, { signal, capture: true });
  // Some things move a page and tell nobody.
  const check = setInterval(schedule, CHECK_MS);
  observe();
  return () => {
    life.abort();
    clearInterval(check);
    // Otherwise a frame already asked for would still make a pass after the stop.
    if (frame !== undefined) cancelAnimationFrame(frame);
    sizes.disconnect();
    for (const stop of stops) stop();
  };
}
