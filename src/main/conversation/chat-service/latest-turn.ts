import type { ChatMessage } from '../../../shared/chat-message.ts';

/** A turn is named by the message that began it. What joined it later stands in user rows too. */
export function latestTurnId(rows: readonly ChatMessage[]): string | undefined {
  const at = rows.findLastIndex((row, index) => row.role === 'user' && beginsTurn(rows, index));
  return rows[at]?.meta?.messageId;
}

function beginsTurn(rows: readonly ChatMessage[], index: number): boolean {
  const { compactBoundary, subAgentReport } = rows[index]!.meta ?? {};
  if (compactBoundary || subAgentReport) return false;
  const previous = rows.slice(0, index).findLast(({ role }) => role !== 'tool_result');
  if (previous?.role !== 'assistant') return true;
  const { turnSummary, interrupted, systemNotice } = previous.meta ?? {};
  return Boolean(turnSummary || interrupted || systemNotice);
}
