import type { ChatMessage, ToolResultMessage } from '../../../shared/chat-message.ts';
import { projectToolCallForWire } from './token-estimate.ts';
import { buildCompactedToolResultStub, buildToolResultStub } from './tool-result-stub.ts';

// Rows keep their full text in memory. What leaves for a provider has stubs in place of marked tool results and
// nothing of the host's own margin.

/** The same list when no tool result has a margin at all, which is the common case of a young conversation. */
export function applyToolResultStubs(rows: ChatMessage[]): ChatMessage[] {
  const first = rows.findIndex((row) => row.role === 'tool_result' && row.meta);
  if (first === -1) return rows;
  return rows.map((row, index) => (index < first || row.role !== 'tool_result' || !row.meta ? row : withoutMeta(row)));
}

function withoutMeta(row: ToolResultMessage): ToolResultMessage {
  const { meta = {}, ...rest } = row;
  const stub = meta.serializedStub ? undefined : stubOf(row, meta);
  if (stub === undefined) return rest;
  return { role: 'tool_result', toolUseId: row.toolUseId, toolName: row.toolName, isError: row.isError, content: stub };
}

function stubOf(row: ToolResultMessage, meta: NonNullable<ToolResultMessage['meta']>): string | undefined {
  if (meta.truncated || meta.outputArtifact || meta.outputArtifactUnavailable) {
    return buildToolResultStub(row.toolUseId, row.toolName, meta.truncated, row.content, meta);
  }
  return meta.compactedAt ? buildCompactedToolResultStub(row.toolName, row.content.length) : undefined;
}

export function projectHistoryForProvider(rows: ChatMessage[]): ChatMessage[] {
  return applyToolResultStubs(rows).map((row): ChatMessage => {
    switch (row.role) {
      case 'user':
        return { role: 'user', content: row.content };
      case 'assistant':
        return {
          role: 'assistant',
          content: row.content,
          ...(row.toolCalls?.length && { toolCalls: row.toolCalls.map(projectToolCallForWire) }),
        };
      case 'tool_result':
        return {
          role: 'tool_result',
          toolUseId: row.toolUseId,
          content: row.content,
          ...(row.toolName !== undefined && { toolName: row.toolName }),
          ...(row.isError !== undefined && { isError: row.isError }),
          ...(row.image && { image: row.image }),
        };
    }
  });
}
