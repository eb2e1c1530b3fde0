import type {
  AssistantMessage,
  ChatMessage,
  ChatToolCall,
  ToolResultTruncation,
  UserMessage,
  WireToolCall,
} from '../../../shared/chat-message.ts';
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import { serializeUserContentForEstimation } from '../../../shared/user-message-tokens.ts';

export * from '../../../shared/user-message-tokens.ts';

// What whole messages cost, without a tokenizer: each is estimated by one fixed JSON form of it, and images and
// files by a flat charge. Every budget of the engine rests on the same figures.

/** A tool result above this many estimated tokens reaches a model only as a stub. */
export const OVERSIZED_TOOL_RESULT_TOKENS = 2_000;
const SCAN_CAP_CHARS = 50_000_000;

/** User content as a person would read it, with attachments named in brackets. */
export function userContentText(content: UserMessage['content']): string {
  if (typeof content === 'string') return content;
  return content
    .map((part) => {
      if (part.type === 'text') return part.text;
      return part.type === 'image' ? `[image:${part.mimeType || 'image'}]` : `[file:${part.mimeType}]`;
    })
    .join('\n');
}

export function serializeMessageForEstimation(message: ChatMessage): string {
  switch (message.role) {
    case 'user':
      return serializeUserContentForEstimation(message.content);
    case 'assistant':
      return serializeAssistant(message);
    case 'tool_result':
      return JSON.stringify({
        role: 'tool_result',
        toolUseId: message.toolUseId,
        toolName: message.toolName ?? '',
        content: message.content,
        isError: message.isError ?? false,
      });
  }
}

function serializeAssistant({ content, thought, thinkingBlocks, toolCalls }: Omit<AssistantMessage, 'role'>): string {
  return JSON.stringify({
    role: 'assistant',
    content,
    thought: thought ?? '',
    thinkingBlocks: thinkingBlocks ?? [],
    toolCalls: (toolCalls ?? []).map(projectToolCallForWire),
  });
}

/** The owner fields of a tool call are the host's; only these three ever reach a provider. */
export function projectToolCallForWire({ id, name, input }: ChatToolCall): WireToolCall {
  return { id, name, input };
}

/** Only measures: the caller keeps the text and stores what was found beside it. */
export function trimOversizedToolResult(text: string): { truncated?: ToolResultTruncation } {
  const trimmedAt = () => new Date().toISOString();
  if (text.length > SCAN_CAP_CHARS) {
    return { truncated: { originalLines: -1, originalTokens: -1, originalBytes: text.length, trimmedAt: trimmedAt() } };
  }
  const originalTokens = estimateTokens(text);
  if (originalTokens <= OVERSIZED_TOOL_RESULT_TOKENS) return {};
  return {
    truncated: { originalLines: countLines(text), originalTokens, originalBytes: text.length, trimmedAt: trimmedAt() },
  };
}

export function countLines(text: string): number {
  if (text === '') return 0;
  let lines = 1;
  for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) lines += 1;
  return lines;
}
