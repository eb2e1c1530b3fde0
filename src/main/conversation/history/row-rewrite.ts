import { canonicalStringify } from '../../../shared/canonical-json.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { withToolResultMarks } from './request-compaction.ts';

// A transcript on disk is appended to, not rewritten, except where the host itself shortened a row. This tells
// such a change from one that would lose a conversation.
export interface RowFingerprint {
  row: ChatMessage;
  full: string;
  bare: string;
}

export type RowRewriteMode = 'metadata-only' | 'stale-tool-result-truncation';

export function fingerprintRow(row: ChatMessage): RowFingerprint {
  const { meta: _meta, ...bare } = row;
  return { row, full: canonical(row), bare: canonical(bare) };
}

/** Through JSON first: a member that is absent and one that is undefined are stored alike. */
const canonical = (value: unknown) => canonicalStringify(JSON.parse(JSON.stringify(value)));

export function isAllowedRowRewrite(before: RowFingerprint, after: RowFingerprint, mode: RowRewriteMode): boolean {
  if (before.full === after.full) return true;
  if (mode === 'metadata-only') return before.bare === after.bare;

  if (before.row.role !== 'tool_result' || after.row.role !== 'tool_result') return false;
  const compactedAt: unknown = after.row.meta?.compactedAt;
  if (compactedAt !== undefined && typeof compactedAt !== 'string') return false;
  const expected = withToolResultMarks(before.row, {
    dropImage: !after.row.image,
    compactedAt: compactedAt === before.row.meta?.compactedAt ? undefined : compactedAt,
  });
  return canonical(expected) === after.full;
}
