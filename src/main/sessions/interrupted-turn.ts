/*
 * Closes a conversation whose turn stopped midway, using the saved rows and the turn's journal
 * record. It first completes the last round of tool calls, then adds the streamed partial answer,
 * and finally makes sure that an assistant row stands at the end. Ids come from fixed seeds and
 * times from the record, never from the clock.
 */
import type { AssistantMessage, ChatMessage, ToolResultMessage } from '../../shared/chat-message.ts';
import { calledToolIds, isToolResult } from './tool-result-order.ts';
import type { TurnJournalRecord } from './turn-journal-record.ts';

interface RepairTexts {
  toolResultUnknown: string;
}

/**
 * Makes a whole conversation of one that a crash cut short: each call has its result, what was streamed is kept, and the
 * answer says that it was interrupted. The same rows and record always give the same rows.
 */
export function repairInterruptedTurn(
  rows: readonly ChatMessage[],
  { startedAt, partial }: TurnJournalRecord,
  messageIdFor: (seed: string) => string,
  { toolResultUnknown }: RepairTexts,
): ChatMessage[] {
  const repaired = closeToolRound(rows, (toolUseId, toolName) => ({
    role: 'tool_result',
    toolUseId,
    ...(toolName && { toolName }),
    content: toolResultUnknown,
    isError: true,
    meta: {
      messageId: messageIdFor(`interrupted-tool:${toolUseId}`),
      createdAt: startedAt,
      toolDisplay: { cancelled: true },
    },
  }));

  // A saved row with the partial's id wins, so the same answer is not added twice.
  const isKnown = rows.some((row) => row.meta?.messageId === partial?.messageId);
  if (partial && !isKnown && `${partial.content}${partial.thought ?? ''}`.trim() !== '') {
    const { messageId, content, thought, updatedAt } = partial;
    repaired.push(interrupted(messageId, updatedAt, content, thought));
  }
  const last = repaired.at(-1);
  // Rows that end with a user message and have no usable partial get an empty interrupted answer;
  // an empty conversation stays empty.
  if (last && last.role !== 'assistant') repaired.push(interrupted(messageIdFor(`host-exit:${startedAt}`), startedAt));
  return repaired;
}

function closeToolRound(
  rows: readonly ChatMessage[],
  unknownResult: (toolUseId: string, toolName: string) => ToolResultMessage,
): ChatMessage[] {
  // Only tool results may follow the row found here, so only the last round can be open.
  const callAt = rows.findLastIndex((row) => !isToolResult(row));
  const call = rows[callAt];
  if (!calledToolIds(call)) return [...rows];
  const results = new Map(
    rows
      .slice(callAt + 1)
      .filter(isToolResult)
      .map((row) => [row.toolUseId, row]),
  );
  const { toolCalls = [] } = call as AssistantMessage;
  // Results follow the order of the calls: for calls a and b with only b saved, the rows become
  // the call, an unknown result for a, then b. Results that answer none of these calls are left
  // out.
  return [...rows.slice(0, callAt + 1), ...toolCalls.map(({ id, name }) => results.get(id) ?? unknownResult(id, name))];
}

const interrupted = (messageId: string, createdAt: number, content = '', thought?: string): AssistantMessage => ({
  role: 'assistant',
  content,
  ...(thought && { thought }),
  meta: { messageId, createdAt, interrupted: true, interruptedBy: 'host-exit' },
});
