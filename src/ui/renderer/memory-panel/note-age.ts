import type { MemoryNote, MemoryNoteSummary } from '../../../contract/types/memory.ts';

const DAY_MS = 86_400_000;
const IDLE_DAYS = 30;

/** Whole days since a note was last of use, counted from the nearest time that is known. */
export function idleDays(note: MemoryNote, summary: MemoryNoteSummary | undefined, now = Date.now()): number {
  const since = summary?.lastUsedAt ?? summary?.createdAt ?? note.createdAt ?? note.updatedAt;
  const elapsed = now - Date.parse(since);
  return elapsed > 0 ? Math.floor(elapsed / DAY_MS) : 0; // also for a time that is none
}

/** Only notes of the application are counted: it does not know when other files are used. */
export const isIdle = (note: MemoryNote, days: number): boolean => note.id !== undefined && days >= IDLE_DAYS;
