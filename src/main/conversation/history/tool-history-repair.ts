import type { AssistantMessage, ChatMessage } from '../../../shared/chat-message.ts';

export interface ToolHistoryRepair {
  messages: ChatMessage[];
  removedMessages: number;
  removedToolCalls: number;
}

// A provider refuses a whole history for one tool call without its result. A result counts only in the run of
// results right behind the row that called: there every vendor looks for it, and nowhere else.
export function repairToolHistory(
  rows: readonly ChatMessage[],
  { preserveOpenToolTail = false }: { preserveOpenToolTail?: boolean } = {},
): ToolHistoryRepair {
  const repair: ToolHistoryRepair = { messages: [], removedMessages: 0, removedToolCalls: 0 };
  let waiting = new Set<string>();

  rows.forEach((row, index) => {
    if (row.role === 'tool_result') {
      if (waiting.delete(row.toolUseId)) repair.messages.push(row);
      else repair.removedMessages += 1;
      return;
    }
    waiting = new Set();
    if (row.role === 'user' || !row.toolCalls?.length) {
      repair.messages.push(row);
      return;
    }

    const answered = answeredBehind(rows, index);
    const openTail = preserveOpenToolTail && answered.reachesEnd;
    const toolCalls = row.toolCalls.filter(({ id }) => {
      if (waiting.has(id) || !(openTail || answered.ids.has(id))) return false;
      waiting.add(id);
      return true;
    });
    repair.removedToolCalls += row.toolCalls.length - toolCalls.length;
    const kept = toolCalls.length === row.toolCalls.length ? row : withToolCalls(row, toolCalls);
    if (kept) repair.messages.push(kept);
    else repair.removedMessages += 1;
  });
  return repair;
}

function answeredBehind(rows: readonly ChatMessage[], index: number): { ids: Set<string>; reachesEnd: boolean } {
  const ids = new Set<string>();
  for (let at = index + 1; at < rows.length; at += 1) {
    const row = rows[at]!;
    if (row.role !== 'tool_result') return { ids, reachesEnd: false };
    ids.add(row.toolUseId);
  }
  return { ids, reachesEnd: true };
}

function withToolCalls(
  row: AssistantMessage,
  toolCalls: NonNullable<AssistantMessage['toolCalls']>,
): AssistantMessage | undefined {
  if (toolCalls.length > 0) return { ...row, toolCalls };
  const { toolCalls: _unanswered, ...rest } = row;
  return row.content || row.thought || row.thinkingBlocks?.length ? rest : undefined;
}
