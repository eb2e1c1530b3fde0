/*
 * Turns an unknown value into chat messages, or into one error code with no messages at all. The
 * checks run from the outside in: the envelope, the number of rows, then each row by its role, and
 * the first failure ends the run. Accepted rows are built afresh from named fields, so keys such
 * as meta, thinkingBlocks and image may be present but are not carried over. User content that is
 * a list takes a longer path through toParts, where normalizeAttachments has the last word on each
 * part.
 */
import type { ChatMessage, ChatToolCall, UserContentPart } from '../../../shared/chat-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { normalizeAttachments } from '../../conversation/chat-service/attachments.ts';

// A file from anywhere becomes rows of a conversation. Nothing is repaired: what does not look like an export is refused,
// and of what does only the words are taken over, none of the host's own margins.

export type ImportValidation =
  | { ok: true; messages: ChatMessage[] }
  | {
      ok: false;
      messages: [];
      error: 'invalid-file-shape' | 'empty-messages' | 'too-many-messages' | 'invalid-message-shape';
    };

const MAX_MESSAGES = 20_000;
const MAX_PARTS = 100;
/**
 * Lower than MAX_PARTS, so a message of 60 text parts is refused although it has fewer than 100
 * parts.
 */
const MAX_TEXT_PARTS = 50;
const MAX_TEXT_CHARS = 2_000_000;

const refused = (error: Extract<ImportValidation, { ok: false }>['error']): ImportValidation => ({
  ok: false,
  messages: [],
  error,
});

export function validateChatImportFile(file: unknown): ImportValidation {
  const isExport =
    isRecord(file) &&
    typeof file['sessionId'] === 'string' &&
    typeof file['exportedAt'] === 'string' &&
    Array.isArray(file['messages']);
  if (!isExport) return refused('invalid-file-shape');
  const rows = file['messages'] as unknown[];
  if (rows.length === 0) return refused('empty-messages');
  // The limit itself is still allowed: 20,000 rows go on, 20,001 are refused before a single row
  // is looked at.
  if (rows.length > MAX_MESSAGES) return refused('too-many-messages');
  const messages: ChatMessage[] = [];
  for (const row of rows) {
    const message = toMessage(row);
    // One bad row refuses the whole file, and the rows already converted are thrown away, so a
    // caller never gets half a conversation.
    if (!message) return refused('invalid-message-shape');
    messages.push(message);
  }
  return { ok: true, messages };
}

type Fields = Record<string, unknown>;

/**
 * Tells only that no foreign key is there, not that the listed ones are: an empty record passes.
 * The presence and type of each field must therefore be checked separately.
 */
const hasOnly = (record: Fields, keys: readonly string[]) => Object.keys(record).every((key) => keys.includes(key));
const isText = (value: unknown): value is string => typeof value === 'string';
const isTextOrAbsent = (value: unknown): value is string | undefined => value === undefined || isText(value);

// The last key of each is what our own exports hold besides, and what no other model or host could use.
const KEYS = {
  user: ['role', 'content', 'meta'],
  assistant: ['role', 'content', 'thought', 'toolCalls', 'meta', 'thinkingBlocks'],
  tool_result: ['role', 'content', 'toolName', 'toolUseId', 'isError', 'meta', 'image'],
};

function toMessage(row: unknown): ChatMessage | undefined {
  if (!isRecord(row)) return undefined;
  switch (row['role']) {
    case 'user':
      return hasOnly(row, KEYS.user) ? toUserMessage(row['content']) : undefined;
    case 'assistant':
      return hasOnly(row, KEYS.assistant) ? toAssistantMessage(row) : undefined;
    case 'tool_result':
      return hasOnly(row, KEYS.tool_result) ? toToolResult(row) : undefined;
    default:
      return undefined;
  }
}

function toUserMessage(content: unknown): ChatMessage | undefined {
  if (isText(content)) return { role: 'user', content };
  const parts = toParts(content);
  return parts && { role: 'user', content: parts };
}

function toAssistantMessage({ content, thought, toolCalls }: Fields): ChatMessage | undefined {
  if (!isText(content) || !isTextOrAbsent(thought)) return undefined;
  if (toolCalls !== undefined && !(Array.isArray(toolCalls) && toolCalls.every(isToolCall))) return undefined;
  // Spreading false adds nothing, so an absent field stays absent instead of becoming a key that
  // holds undefined.
  return {
    role: 'assistant',
    content,
    ...(thought !== undefined && { thought }),
    ...(toolCalls !== undefined && { toolCalls: toolCalls as ChatToolCall[] }),
  };
}

function toToolResult({ content, toolUseId, toolName, isError }: Fields): ChatMessage | undefined {
  if (!isText(content) || !isText(toolUseId) || !isTextOrAbsent(toolName)) return undefined;
  if (isError !== undefined && typeof isError !== 'boolean') return undefined;
  return {
    role: 'tool_result',
    toolUseId,
    content,
    ...(toolName !== undefined && { toolName }),
    ...(isError !== undefined && { isError }),
  };
}

const CALL_KEYS = ['id', 'name', 'input', 'source', 'category', 'pluginId', 'mcpServerId'];
/**
 * The undefined entry makes the field optional. A null is not in the list and fails the call.
 */
const SOURCES: readonly unknown[] = [undefined, 'builtin', 'plugin', 'mcp'];
const CATEGORIES: readonly unknown[] = [undefined, 'read', 'write', 'shell', 'network', 'meta'];

const isToolCall = (call: unknown): call is ChatToolCall =>
  isRecord(call) &&
  hasOnly(call, CALL_KEYS) &&
  isText(call['id']) &&
  isText(call['name']) &&
  isRecord(call['input']) &&
  SOURCES.includes(call['source']) &&
  CATEGORIES.includes(call['category']) &&
  isTextOrAbsent(call['pluginId']) &&
  isTextOrAbsent(call['mcpServerId']);

const PART_KEYS: Readonly<Record<string, readonly string[]>> = {
  text: ['type', 'text'],
  image: ['type', 'image', 'mimeType', 'width', 'height', 'bytes'],
  file: ['type', 'data', 'mimeType'],
};

/** The rest of the rules is that of every attachment that a message may carry. */
function toParts(value: unknown): UserContentPart[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_PARTS) return undefined;
  // A type such as 'audio' has no key list and falls back to an empty one, so its own type key
  // already fails it.
  const isPart = (part: unknown) => isRecord(part) && hasOnly(part, PART_KEYS[String(part['type'])] ?? []);
  // Array.from turns holes into undefined, which isPart refuses; every on the raw array would skip
  // them.
  if (!Array.from(value).every(isPart)) return undefined;
  const parts = normalizeAttachments(value);
  const texts = parts.flatMap((part) => (part.type === 'text' ? part.text : []));
  const length = texts.reduce((sum, text) => sum + text.length, 0);
  // A part lost in normalizing refuses the message instead of shortening it: three parts in and
  // two out is not whole. The length is the sum over the text parts, in UTF-16 units.
  const isWhole = parts.length === value.length && texts.length <= MAX_TEXT_PARTS && length <= MAX_TEXT_CHARS;
  return isWhole ? parts : undefined;
}
