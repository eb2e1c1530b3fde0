import type { ChatMessage } from '../../../shared/chat-message.ts';
import { isPrompt } from '../../sessions/transcripts.ts';
import { callsTools, estimateRow, isBoundary } from './history-rows.ts';

// Where a history is cut. A tool call and its results never part: a provider refuses a history with one without the
// other.

export type PreserveUnit = 'user-turns' | 'tool-rounds';

export interface SplitOptions {
  /** How many tokens of the latest rows stay whatever they are. */
  tokens: number;
  /** How many of the latest turns or rounds stay whatever they take. */
  units: number;
  unit: PreserveUnit;
}

export interface HistorySplit {
  toCompact: ChatMessage[];
  /** What the running turn is about, taken from before the cut. */
  kept: ChatMessage[];
  /** Behind the cut, but not protected: the first to go when the result is still too long. */
  loose: ChatMessage[];
  protectedRows: ChatMessage[];
}

export function splitHistory(rows: readonly ChatMessage[], { tokens, units, unit }: SplitOptions): HistorySplit {
  const turnStart = rows.findLastIndex((row) => !isPrompt(row) && row.role !== 'tool_result' && !callsTools(row)) + 1;
  const protectedFrom = unit === 'user-turns' ? lastTurnsStart(rows, units) : lastRoundsStart(rows, turnStart, units);
  const cut = backToCall(rows, Math.min(protectedFrom, tailStart(rows, tokens)));

  const kept = new Set<ChatMessage>();
  if (unit === 'tool-rounds') {
    const said = rows.slice(turnStart, cut).filter(isPrompt);
    for (const row of [said.at(0), said.at(-1)]) if (row) kept.add(row); // the request, and the latest word on it
  }
  return {
    toCompact: rows.slice(0, cut).filter((row) => !kept.has(row)),
    kept: [...kept],
    loose: rows.slice(cut, protectedFrom),
    protectedRows: rows.slice(protectedFrom),
  };
}

/** A prompt that waits for its answer is no turn yet, and stays besides the others. */
function lastTurnsStart(rows: readonly ChatMessage[], units: number): number {
  const prompts = rows.flatMap((row, index) => (isPrompt(row) ? index : []));
  if (units <= 0 || prompts.length === 0) return rows.length;
  const isWaiting = prompts.at(-1) === rows.length - 1;
  return prompts[Math.max(0, prompts.length - units - (isWaiting ? 1 : 0))]!;
}

/** Rounds of earlier turns don't count: they would hold on to everything that was said since. */
function lastRoundsStart(rows: readonly ChatMessage[], turnStart: number, units: number): number {
  const rounds = rows.flatMap((row, index) => (index >= turnStart && callsTools(row) ? index : []));
  return units <= 0 ? rows.length : (rounds[Math.max(0, rounds.length - units)] ?? rows.length);
}

function tailStart(rows: readonly ChatMessage[], tokens: number): number {
  let start = rows.length;
  let sum = 0;
  while (start > 0) {
    sum += estimateRow(rows[start - 1]!);
    if (sum > tokens) break;
    start -= 1;
  }
  return start;
}

function backToCall(rows: readonly ChatMessage[], cut: number): number {
  while (cut > 0 && rows[cut]?.role === 'tool_result') cut -= 1;
  return cut;
}

/**
 * How many of the loose rows to give up when half of what was preserved should go: whole rounds, never the latest
 * prompt.
 */
export function forcedDropCount({ kept, loose, protectedRows }: HistorySplit): number {
  const half = Math.ceil((kept.length + loose.length + protectedRows.length) / 2);
  let count = Math.min(half, loose.length);
  while (loose[count]?.role === 'tool_result') count += 1;
  const latestPrompt = protectedRows.some(isPrompt) ? -1 : loose.findLastIndex(isPrompt);
  return latestPrompt === -1 ? count : Math.min(count, latestPrompt);
}

export const holdsOnlyBoundaries = (rows: readonly ChatMessage[]): boolean => rows.every(isBoundary);
