/*
 * Holds the state of a search through a transcript and derives its matches as indexes into the
 * entries. The query becomes a matcher, findMatches keeps the entries that contain it and are
 * shown at the current level, and the hook steps through that list. Matches are derived anew when
 * entries, query or level change, so the position is checked against them in each drawing.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import { escapeRegExp } from '../../../../shared/escape-regexp.ts';
import type { TranscriptEntries, TranscriptEntry } from '../../../../shared/transcript-entries.ts';
import { matchesShortcut } from '../../hooks/shortcut-store.ts';
import { classifyTranscriptEntries, type TranscriptClasses } from './transcript-classes.ts';
import { isAssistantShown, isReasoningShown, type ProcessingDisplayLevel } from './turn-parts.ts';

export interface TranscriptSearchOptions {
  processingDisplayLevel?: ProcessingDisplayLevel;
  streaming?: boolean;
  /** Whether this conversation is the one that the shortcut means. */
  listensForShortcut?: boolean;
}

export type TranscriptSearch = ReturnType<typeof useTranscriptSearch>;

/**
 * One shared list, so that matches keeps its identity while there is no query and the set made
 * from it is not rebuilt.
 */
const nothing: readonly number[] = [];

export function useTranscriptSearch(entries: TranscriptEntries, options: TranscriptSearchOptions = {}) {
  const { processingDisplayLevel: level = 'full', streaming = false, listensForShortcut = true } = options;
  const [open, setOpen] = useState(false);
  const [query, setQuery] = useState('');
  const [caseSensitive, setCaseSensitive] = useState(false);
  const [wishedIdx, setMatchIdx] = useState(0);

  const contains = useMemo(() => textMatcher(query, caseSensitive), [query, caseSensitive]);
  const matches = useMemo(
    () => (contains ? findMatches(entries, contains, level, streaming) : nothing),
    [entries, contains, level, streaming],
  );
  const matchSet = useMemo(() => new Set(matches), [matches]);
  // The list can shrink under the wished position. Position 4 with 3 matches left falls back to 0,
  // without touching the state.
  const matchIdx = wishedIdx < matches.length ? wishedIdx : 0;

  const openOverlay = useCallback(() => setOpen(true), []);
  const closeOverlay = useCallback(() => {
    setOpen(false);
    setQuery('');
  }, []);
  useEffect(() => {
    if (!listensForShortcut) return undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.isComposing || !matchesShortcut('app.search', event)) return;
      event.preventDefault();
      openOverlay();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [listensForShortcut, openOverlay]);

  // Adding the count keeps the remainder from going negative: one step back from 0 among 5 matches
  // is (0 - 1 + 5) % 5 = 4. Zero matches would make it NaN, hence the check.
  const stepBy = (step: number) => {
    const count = matches.length;
    setMatchIdx(count === 0 ? 0 : (matchIdx + step + count) % count);
  };
  return {
    open,
    query,
    caseSensitive,
    matches,
    matchSet,
    matchIdx,
    highlight: open ? query : '',
    changeQuery: (text: string) => {
      setQuery(text);
      setMatchIdx(0);
    },
    toggleCase: () => setCaseSensitive((on) => !on),
    openOverlay,
    closeOverlay,
    toggleOverlay: () => (open ? closeOverlay() : openOverlay()),
    nextMatch: () => stepBy(1),
    prevMatch: () => stepBy(-1),
    // Out of range positions go to the nearest end, so 9 among 2 matches becomes 1. Without
    // matches the bar is not opened.
    jumpToMatch: (match: number) => {
      if (matches.length === 0) return setMatchIdx(0);
      setMatchIdx(Math.min(Math.max(match, 0), matches.length - 1));
      openOverlay();
    },
  };
}

type Matcher = (entry: TranscriptEntry & { text: string }) => boolean;

/** Remembers its answers by record: while an answer streams, only that answer is looked through again. */
function textMatcher(query: string, caseSensitive: boolean): Matcher | undefined {
  if (query === '') return undefined;
  // There is no "g" flag: with it, test would remember where it stopped and could miss a match in
  // the next entry.
  const pattern = new RegExp(escapeRegExp(query), caseSensitive ? 'u' : 'iu');
  // The record itself is the key, so a changed text is noticed when it comes in a new record, not
  // when a record is altered in place.
  const answers = new WeakMap<object, boolean>();
  return (entry) => {
    const known = answers.get(entry);
    if (known !== undefined) return known;
    const found = pattern.test(entry.text);
    answers.set(entry, found);
    return found;
  };
}

function findMatches(
  entries: TranscriptEntries,
  contains: Matcher,
  level: ProcessingDisplayLevel,
  streaming: boolean,
): number[] {
  // The classes need the whole conversation, because what an entry is depends on what follows it
  // in its turn.
  const classes = classifyTranscriptEntries(entries, streaming);
  return entries.flatMap((entry, idx) => {
    if (entry.kind !== 'user' && entry.kind !== 'assistant' && entry.kind !== 'reasoning') return [];
    return contains(entry) && isShown(entry, idx, classes, level, streaming) ? [idx] : [];
  });
}

function isShown(
  entry: TranscriptEntry,
  idx: number,
  { entryClassMap, entryTurnStartMap, lastTurnStartIdx }: TranscriptClasses,
  level: ProcessingDisplayLevel,
  streaming: boolean,
): boolean {
  const entryClass = entryClassMap.get(idx);
  // True for a step of the last turn while that turn still runs. Below it hides thoughts alone;
  // answers are decided by level and class.
  const isRunningStep = streaming && entryClass === 'intermediate' && entryTurnStartMap.get(idx) === lastTurnStartIdx;
  if (entry.kind === 'reasoning') return isReasoningShown(level) && !isRunningStep;
  return entry.kind !== 'assistant' || isAssistantShown(entry, entryClass, level);
}
