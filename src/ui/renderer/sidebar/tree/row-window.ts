import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';

// A tree may be longer than anybody looks at. Only the rows in sight are drawn, and some around them.

/** Rows before `from` and from `to` on are out of sight. */
export interface RowRange {
  from: number;
  to: number;
}

/** The range moves in steps, so that scrolling draws anew only now and then. */
const STEP = 6;
const UNKNOWN_HEIGHT_REM = 60;

/** Where each row begins, and at last where the list ends. */
function rowOffsets(heights: readonly number[]): number[] {
  const offsets = [0];
  for (const height of heights) offsets.push(offsets.at(-1)! + height);
  return offsets;
}

function rangeInSight(offsets: readonly number[], top: number, height: number): RowRange {
  const first = offsets.findIndex((offset) => offset > top) - 1;
  const last = offsets.findIndex((offset) => offset >= top + height);
  const from = Math.max(0, Math.floor(first / STEP) * STEP - STEP);
  const to = last === -1 ? offsets.length - 1 : Math.ceil(last / STEP) * STEP + STEP;
  return { from: first < 0 ? 0 : from, to };
}

const remPx = () => Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 14;

export function useRowWindow(scroller: RefObject<HTMLElement | null>, heights: readonly number[]) {
  const offsets = useMemo(() => rowOffsets(heights), [heights]);
  const [sight, setSight] = useState({ top: 0, height: UNKNOWN_HEIGHT_REM });
  const scrolled = useRef(false);
  const range = useMemo(() => rangeInSight(offsets, sight.top, sight.height), [offsets, sight]);

  const look = useCallback(() => {
    const element = scroller.current;
    if (!element) return;
    scrolled.current = element.scrollTop > 0;
    const rem = remPx();
    const next = { top: element.scrollTop / rem, height: element.clientHeight / rem || UNKNOWN_HEIGHT_REM };
    setSight((before) => {
      const [old, now] = [before, next].map((each) => rangeInSight(offsets, each.top, each.height));
      return old!.from === now!.from && old!.to === now!.to ? before : next;
    });
  }, [scroller, offsets]);

  useLayoutEffect(() => {
    if (!scroller.current || typeof ResizeObserver === 'undefined') return undefined; // a page without layout
    const observer = new ResizeObserver(look);
    observer.observe(scroller.current);
    return () => observer.disconnect();
  }, [scroller, look]);

  const toStart = useCallback(() => {
    // Even to a place where it is already, scrolling makes the browser lay out the page at once.
    if (scrolled.current) scroller.current?.scrollTo({ top: 0 });
  }, [scroller]);

  return { range, offsets, look, toStart };
}
