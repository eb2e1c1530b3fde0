import { isTurnBoundary, type TranscriptEntries, type TranscriptEntry } from '../../../../shared/transcript-entries.ts';

/**
 * "final" is the answer of its turn, "intermediate" a step on the way there, "live" what nothing later in the turn
 * accounts for.
 */
export type EntryClass = 'final' | 'intermediate' | 'live';

export interface TranscriptClasses {
  lastTurnStartIdx: number;
  entryClassMap: ReadonlyMap<number, EntryClass>;
  finalTurnStartMap: ReadonlyMap<number, number>;
  entryTurnStartMap: ReadonlyMap<number, number>;
}

const isStep = ({ kind }: TranscriptEntry) =>
  kind === 'tool_group' || kind === 'reasoning' || kind === 'permission_review';

/** The classes of one turn, without a value for entries that have none. A live turn is the last one, still running. */
export function classifyTurn(turn: TranscriptEntries, isLive: boolean): (EntryClass | undefined)[] {
  const classes: (EntryClass | undefined)[] = turn.map(() => undefined);
  const firstStep = turn.findIndex((entry, at) => at > 0 && entry !== undefined && isStep(entry));
  let moreWork = false;
  let moreSteps = false;
  let summarised = false;
  for (let at = turn.length - 1; at >= 0; at -= 1) {
    const entry = turn[at];
    if (!entry) continue;
    if (entry.kind === 'assistant') {
      const stepsBefore = firstStep !== -1 && firstStep < at;
      if (entry.phase === 'work') classes[at] = 'intermediate';
      else if (!isLive && (entry.phase === 'final' || !moreWork)) classes[at] = 'final';
      else classes[at] = isLive || moreSteps || stepsBefore ? 'intermediate' : 'live';
      moreWork = true;
    } else if (isStep(entry)) {
      classes[at] = moreWork || isLive || summarised ? 'intermediate' : 'live';
      moreWork = moreSteps = true;
    } else if (entry.kind === 'turn_summary') {
      summarised = true;
    }
  }
  return classes;
}

export function classifyTranscriptEntries(entries: TranscriptEntries, streaming: boolean): TranscriptClasses {
  const lastTurnStartIdx = entries.findLastIndex((entry) => entry !== undefined && isTurnBoundary(entry));
  const entryClassMap = new Map<number, EntryClass>();
  const finalTurnStartMap = new Map<number, number>();
  const entryTurnStartMap = new Map<number, number>();
  for (const [start, end] of turnRanges(entries)) {
    const classes = classifyTurn(entries.slice(start, end), streaming && start === lastTurnStartIdx);
    for (const [at, entryClass] of classes.entries()) {
      if (!entryClass) continue;
      entryClassMap.set(start + at, entryClass);
      entryTurnStartMap.set(start + at, start);
      if (entryClass === 'final') finalTurnStartMap.set(start + at, start);
    }
  }
  return { lastTurnStartIdx, entryClassMap, finalTurnStartMap, entryTurnStartMap };
}

/** Where each turn begins and ends. What stands before the first message is a turn of its own. */
export function turnRanges(entries: TranscriptEntries): [start: number, end: number][] {
  const ranges: [number, number][] = [];
  let start = 0;
  for (let at = 1; at < entries.length; at += 1) {
    const entry = entries[at];
    if (!entry || !isTurnBoundary(entry)) continue;
    ranges.push([start, at]);
    start = at;
  }
  if (entries.length > 0) ranges.push([start, entries.length]);
  return ranges;
}
