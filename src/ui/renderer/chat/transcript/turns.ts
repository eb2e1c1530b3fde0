import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import { turnRanges } from './transcript-classes.ts';

export interface Turn {
  /** The place of its first entry in the conversation. */
  readonly start: number;
  readonly entries: TranscriptEntries;
}

// A long conversation is drawn turn by turn. A turn whose records are all the same stays the same object, so that a word
// added to the last answer costs the views of one turn.
export function deriveTurns(entries: TranscriptEntries, last: readonly Turn[] = []): readonly Turn[] {
  return turnRanges(entries).map(([start, end], index) => {
    const known = last[index];
    return known && isSame(known, entries, start, end) ? known : { start, entries: entries.slice(start, end) };
  });
}

/** Derives the turns of one conversation again and again, each time from those before. */
export function rememberTurns(): (entries: TranscriptEntries) => readonly Turn[] {
  let last: readonly Turn[] = [];
  return (entries) => (last = deriveTurns(entries, last));
}

function isSame(turn: Turn, entries: TranscriptEntries, start: number, end: number): boolean {
  if (turn.start !== start || turn.entries.length !== end - start) return false;
  return turn.entries.every((entry, at) => entry === entries[start + at]);
}
