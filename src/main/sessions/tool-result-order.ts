import type { ChatMessage, ToolResultMessage } from '../../shared/chat-message.ts';

export const isToolResult = (row: ChatMessage | undefined): row is ToolResultMessage => row?.role === 'tool_result';

/** The ids that the row calls by, in their order; nothing for a row that calls no tool. */
export function calledToolIds(row: ChatMessage | undefined): string[] | undefined {
  return row?.role === 'assistant' && row.toolCalls?.length ? row.toolCalls.map(({ id }) => id) : undefined;
}

/** Results are written as they come in; a model is shown them in the order of its calls. */
export function orderToolResultsByCall(rows: readonly ChatMessage[]): ChatMessage[] {
  const ordered: ChatMessage[] = [];
  for (let at = 0; at < rows.length;) {
    const row = rows[at]!;
    ordered.push(row);
    at += 1;
    const calls = calledToolIds(row);
    if (!calls) continue;
    const results: ToolResultMessage[] = [];
    for (let next = rows[at]; isToolResult(next); next = rows[(at += 1)]) results.push(next);
    const rank = ({ toolUseId }: ToolResultMessage) => calls.indexOf(toolUseId) + 1 || Infinity;
    ordered.push(...results.toSorted((a, b) => (rank(a) === rank(b) ? 0 : rank(a) - rank(b))));
  }
  return ordered;
}
