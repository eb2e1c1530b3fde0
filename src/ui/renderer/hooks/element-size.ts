/*
 * Two hooks report the size of an element and share `observeSize` for later changes. Both return
 * the previous state object when nothing has changed, so that React can skip the render.
 */
import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { DOCK_ENTER_WIDTH, DOCK_EXIT_WIDTH } from '../../../shared/shell-geometry.ts';

export interface ElementSize {
  width: number;
  height: number;
}

export function useElementSize(ref: RefObject<HTMLElement | null>): ElementSize {
  const [size, setSize] = useState<ElementSize>({ width: 0, height: 0 });
  // A layout effect replaces the initial 0 by 0 before the browser paints.
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return undefined;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = element;
      setSize((last) => (last.width === width && last.height === height ? last : { width, height }));
    };
    // Where `ResizeObserver` is absent, this is the one reading the hook gets.
    measure();
    return observeSize(element, measure);
  }, [ref]);
  return size;
}

export interface NarrowWidth {
  isNarrow: boolean;
  width: number;
}

const DOCK_THRESHOLDS = { enter: DOCK_ENTER_WIDTH, exit: DOCK_EXIT_WIDTH };

// A narrower layout ends later than it begins, so that a pane at the border does not flicker between the two.
export function useNarrowWidth(element: Element | null | undefined, thresholds = DOCK_THRESHOLDS): NarrowWidth {
  // The effect depends on the two numbers, so a caller may pass a new but equal `thresholds`
  // object without causing a new subscription.
  const { enter, exit } = thresholds;
  const [narrow, setNarrow] = useState<NarrowWidth>({ isNarrow: false, width: Infinity });
  useEffect(() => {
    if (!element) return undefined;
    return observeSize(element, (entry) => {
      const width = entry.contentBoxSize?.[0]?.inlineSize ?? entry.contentRect?.width ?? Infinity;
      setNarrow((last) => {
        // With enter 600 and exit 650, a width of 620 keeps the present state: narrow stays narrow
        // (620 < 650), and wide stays wide (620 is not < 600).
        const isNarrow = last.isNarrow ? width < exit : width < enter;
        return last.isNarrow === isNarrow && last.width === width ? last : { isNarrow, width };
      });
    });
  }, [element, enter, exit]);
  return narrow;
}

function observeSize(element: Element, onResize: (entry: ResizeObserverEntry) => void): (() => void) | undefined {
  if (typeof ResizeObserver === 'undefined') return undefined;
  const observer = new ResizeObserver((entries) => onResize(entries.at(-1)!));
  observer.observe(element);
  return () => observer.disconnect();
}
