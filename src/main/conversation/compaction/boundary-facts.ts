import type { ChatMessage } from '../../../shared/chat-message.ts';
import { callsTools, firstChars, rowText } from './history-rows.ts';
import type { ToolLedgerEntry } from './summary-document.ts';

declare module '../../../shared/chat-message.ts' {
  interface ChatMessageMeta {
    /** The row is to be remembered by its beginning when it is compacted. */
    lock?: true;
  }
}

// What a summary must not leave to the memory of the model that writes it.

const LEDGER_ENTRIES = 20;
const LEDGER_CHARS = 160;
const LOCKED_CHARS = 80;
const SKILL_CHARS = 200;
const SKILL_TOOLS = new Set<string | undefined>(['skill', 'skill_load']);

export function collectPinnedArtifacts(rows: readonly ChatMessage[]): string[] {
  return [...new Set(rows.flatMap((row) => [...pinnedBefore(row), ...pinnedBy(row)]))];
}

/** A row that stands for an earlier compaction hands on what that one pinned. */
function pinnedBefore({ meta }: ChatMessage): string[] {
  const pinned = meta?.compactBoundary ? meta.boundary?.pinnedArtifacts : undefined;
  return Array.isArray(pinned) ? pinned.filter((artifact) => typeof artifact === 'string') : [];
}

function pinnedBy(row: ChatMessage): string[] {
  const pinned: string[] = [];
  const text = rowText(row);
  if (row.role === 'tool_result' && SKILL_TOOLS.has(row.toolName)) {
    const name = firstChars(text.split('\n', 1)[0]!, SKILL_CHARS);
    if (name !== '') pinned.push(`skill:${name}`);
  }
  if (row.meta?.lock === true) {
    const owner = row.role === 'tool_result' ? `lock-tool:${row.toolName ?? '?'}` : `lock-${row.role}`;
    pinned.push(`${owner}:${firstChars(text, LOCKED_CHARS)}`);
  }
  return pinned;
}

export function collectToolLedger(rows: readonly ChatMessage[]): ToolLedgerEntry[] {
  const entries: ToolLedgerEntry[] = [];
  let round = 0;
  for (const row of rows) {
    if (callsTools(row)) round += 1;
    if (row.role !== 'tool_result') continue;
    entries.push({
      round,
      toolName: row.toolName ?? '?',
      isError: row.isError ?? false,
      resultSummary: firstChars(
        firstChars(row.content, 4 * LEDGER_CHARS)
          .replace(/\s+/g, ' ')
          .trim(),
        LEDGER_CHARS,
      ),
    });
  }
  return entries.slice(-LEDGER_ENTRIES);
}
