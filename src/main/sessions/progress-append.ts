import type { ChatMessage } from '../../shared/chat-message.ts';
import { calledToolIds, isToolResult } from './tool-result-order.ts';

/**
 * The rows to append to a transcript that holds the rows of `written`, or null when it must be written anew. Results of
 * one round are written as they come in and put in the order of their calls later: that alone is no reason to rewrite.
 */
export function computeProgressAppend(
  written: readonly string[],
  current: readonly string[],
  rows: readonly ChatMessage[],
): ChatMessage[] | null {
  if (written.length <= current.length && written.every((id, index) => id === current[index])) {
    return rows.slice(written.length);
  }

  const headLength = rows.findLastIndex((row) => !isToolResult(row)) + 1;
  const calls = calledToolIds(rows[headLength - 1]);
  if (!calls || written.length < headLength) return null;
  if (current.slice(0, headLength).some((id, index) => id !== written[index])) return null;

  const writtenTail = written.slice(headLength);
  const currentTail = current.slice(headLength);
  if (new Set(current).size !== current.length || new Set(writtenTail).size !== writtenTail.length) return null;
  if (!writtenTail.every((id) => currentTail.includes(id))) return null;

  const tail = rows.slice(headLength).filter(isToolResult);
  const answered = new Set(tail.map(({ toolUseId }) => toolUseId));
  if (answered.size !== tail.length || tail.some(({ toolUseId }) => !calls.includes(toolUseId))) return null;
  return tail.filter((_, index) => !writtenTail.includes(currentTail[index]!));
}
