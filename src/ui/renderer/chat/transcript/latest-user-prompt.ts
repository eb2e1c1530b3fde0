import { isTurnBoundary, type TranscriptEntries, type UserEntry } from '../../../../shared/transcript-entries.ts';

const LABEL_CHARS = 80;

/** What the user asked for in the turn that runs at that time, or nothing when somebody else started it. */
export function latestUserPromptLabel(entries: TranscriptEntries, at: number): string | undefined {
  for (const entry of entries.toReversed()) {
    if (!isTurnBoundary(entry)) continue;
    if (entry.kind === 'imported_trigger') {
      if (Date.parse(entry.importedAt) > at) continue;
      return undefined;
    }
    if (entry.resumesInterruptedTurn || cameLater(entry, at)) continue;
    if (entry.injectHint === 'sub-agent') return undefined;
    return entry.text.replace(/\s+/g, ' ').trim().slice(0, LABEL_CHARS) || undefined;
  }
  return undefined;
}

const cameLater = ({ injectHint, createdAt }: UserEntry, at: number) =>
  injectHint !== undefined && createdAt !== undefined && createdAt > at;
