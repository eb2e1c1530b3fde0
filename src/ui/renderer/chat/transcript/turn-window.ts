import { useCallback, useEffect, useState } from 'react';
import type { ReadingPosition } from './reading-position.ts';

// A long conversation is mounted from its end. More turns follow when the reader comes within two screens of the first
// one; a jump mounts what lies around its target.
const FIRST_TURNS = 12;
const MORE_TURNS = 8;
const MAX_TURNS_AT_END = 40;

interface Range {
  first: number;
  /** Absent while the end is mounted, which then grows with the conversation. */
  end?: number;
}

export interface TurnWindow {
  first: number;
  end: number;
  showAround: (turn: number) => void;
  /** For an element before the first turn, and one behind the last. */
  topEdge: (element: Element | null) => (() => void) | undefined;
  bottomEdge: (element: Element | null) => (() => void) | undefined;
}

const atEnd = (count: number): Range => ({ first: Math.max(0, count - FIRST_TURNS) });

export function useTurnWindow(count: number, position: ReadingPosition | undefined): TurnWindow {
  const [range, setRange] = useState(() => atEnd(count));
  const [seenCount, setSeenCount] = useState(count);
  const { first, end = count } = range;
  if (count !== seenCount) {
    setSeenCount(count);
    const isReplaced = first >= count || count - seenCount > MORE_TURNS;
    const isLong = count - first > MAX_TURNS_AT_END && (position?.getSnapshot().atEnd ?? false);
    if (range.end === undefined && (isReplaced || isLong)) setRange(atEnd(count));
  }

  const showEarlier = useCallback(() => {
    position?.leaveTop();
    setRange((last) => ({ ...last, first: Math.max(0, last.first - MORE_TURNS) }));
  }, [position]);
  const showLater = useCallback(() => {
    setRange((last) => {
      if (last.end === undefined) return last;
      const next = last.end + MORE_TURNS;
      return next >= count ? { first: last.first } : { first: last.first, end: next };
    });
  }, [count]);
  const showEnd = useCallback(() => {
    setRange((last) => (last.end === undefined ? last : atEnd(count)));
  }, [count]);

  const hasMoreBelow = end < count;
  useEffect(() => position?.setMoreBelow(hasMoreBelow), [position, hasMoreBelow]);
  useEffect(() => position?.onEndWanted(showEnd), [position, showEnd]);

  return {
    first: Math.min(first, count),
    end: Math.min(end, count),
    showAround: (turn) => {
      if (turn >= first && turn < end) return;
      const last = turn + MORE_TURNS;
      setRange({ first: Math.max(0, turn - MORE_TURNS / 2), ...(last < count && { end: last }) });
    },
    topEdge: useNearEdge(first, showEarlier),
    bottomEdge: useNearEdge(end, showLater),
  };
}

/** Tells when the edge comes near, and again for as long as it is near after the edge has moved. */
function useNearEdge(position: number, onNear: () => void) {
  return useCallback(
    (element: Element | null) => {
      if (!element) return undefined;
      const options = { scrollMargin: '200% 0px' }; // of whatever scrolls around it
      const observer = new IntersectionObserver((entries) => {
        if (entries.at(-1)!.isIntersecting) onNear();
      }, options);
      observer.observe(element);
      return () => observer.disconnect();
    },
    [position, onNear], // oxlint-disable-line react/exhaustive-deps
  );
}
