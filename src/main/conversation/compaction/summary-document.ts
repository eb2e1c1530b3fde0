/*
 * Reads a model's reply into sections, and writes a stored boundary out as text again. Both
 * directions go by SUMMARY_HEADINGS, so a change there alters what is recognised as well as what
 * is written. A reply that lacks a heading, or has nothing under it, is also kept whole as raw,
 * and rendering then returns that text alone.
 */
import type { ChatMessage } from '../../../shared/chat-message.ts';

// The summary that takes the place of a part of a conversation: how the model's reply is read, and how it is written down.

export const SUMMARY_HEADINGS = [
  'User Goals and Instructions',
  'Decisions and Constraints',
  'Work Done',
  'Files and Resources',
  'Open Problems',
  'Next Steps',
] as const;

export interface StructuredSummary {
  templateVersion: 1;
  sections: Record<string, string>;
  /** The whole reply, when it did not follow the headings. */
  raw?: string;
}

export interface ToolLedgerEntry {
  round: number;
  toolName: string;
  isError: boolean;
  resultSummary: string;
}

/** Stored with the row that stands for the compacted part. */
export interface StructuredCompactBoundary {
  templateVersion: 1;
  structuredSummary: StructuredSummary;
  recentVerbatim: ChatMessage[];
  pinnedArtifacts: string[];
  toolBoundaryLedger: ToolLedgerEntry[];
  createdAt: string;
  compactNum: number;
}

export function parseSummary(reply: string): StructuredSummary {
  const found: { heading: string; lines: string[] }[] = [];
  let open: string[] | undefined;
  for (const line of reply.split('\n')) {
    if (!line.startsWith('## ')) {
      open?.push(line);
      continue;
    }
    // Spaces at the end are forgiven, but wording and case must match: "## Work done" is not a
    // known heading.
    const heading = SUMMARY_HEADINGS.find((known) => known === line.slice(3).trimEnd());
    // An unknown heading closes the open section, so its lines are skipped until a known one
    // follows. Lines before the first known heading are skipped too.
    open = heading && [];
    if (heading && open) found.push({ heading, lines: open });
  }
  const sections: Record<string, string> = {};
  for (const { heading, lines } of found) {
    const text = lines.join('\n').trim();
    // An empty section is not stored and so makes the reply incomplete, which is why the prompt
    // asks for "None". When a heading comes twice, the later text that isn't empty wins.
    if (text !== '') sections[heading] = text;
  }
  const isComplete = SUMMARY_HEADINGS.every((heading) => heading in sections);
  return { templateVersion: 1, sections, ...(!isComplete && { raw: reply }) };
}

export function renderCompactSummary(boundary: StructuredCompactBoundary): string {
  const { structuredSummary, toolBoundaryLedger, pinnedArtifacts, compactNum, createdAt } = boundary;
  const { sections, raw } = structuredSummary;
  // The title, ledger and artifacts are left out in this case.
  if (raw) return raw;
  const lines = [`# Compact #${compactNum} (${createdAt})`, ''];
  for (const heading of SUMMARY_HEADINGS) {
    const text = sections[heading];
    if (text) lines.push(`## ${heading}`, text, '');
  }
  if (toolBoundaryLedger.length > 0) {
    const entries = toolBoundaryLedger.map(
      ({ round, toolName, isError, resultSummary }) =>
        `- round ${round}: ${toolName}${isError ? ' [error]' : ''} → ${resultSummary}`,
    );
    lines.push('## Recent Tool Activity Ledger', ...entries, '');
  }
  if (pinnedArtifacts.length > 0) {
    lines.push('## Pinned Artifacts', ...pinnedArtifacts.map((artifact) => `- ${artifact}`), '');
  }
  return lines.join('\n').trimEnd();
}
