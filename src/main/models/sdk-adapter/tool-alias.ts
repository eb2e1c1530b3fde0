import type { ChatMessage } from '../../../shared/chat-message.ts';
import type { ProviderStreamEvent } from '../provider.ts';

// Models like to call the host's "tool_search" by a name that carries the product's, and markdown-minded ones escape
// its underscores. The host, its history and the user see the one real name.
const HOST_NAME = 'tool_search';
const ALIAS = 'qor_tool_search';
const VARIANTS = [ALIAS, 'qor\\_tool_search', 'qor_tool\\_search', 'qor\\_tool\\_search'];
const LONGEST_VARIANT = Math.max(...VARIANTS.map((variant) => variant.length));
const IN_TEXT = /(?<![A-Za-z0-9_])qor\\?_tool\\?_search(?![A-Za-z0-9_])/gi;
const WORD_END = /[A-Za-z0-9_]$/;

export const normalizeProviderToolAliasName = (name: string) => (name === ALIAS ? HOST_NAME : name);
export const normalizeProviderToolAliasText = (text: string) => text.replace(IN_TEXT, HOST_NAME);

export function normalizeHistoryAliases(rows: ChatMessage[]): ChatMessage[] {
  return rows.map((row): ChatMessage => {
    if (row.role === 'user') return row;
    const content = normalizeProviderToolAliasText(row.content);
    if (row.role === 'tool_result') {
      return {
        ...row,
        content,
        ...(row.toolName !== undefined && { toolName: normalizeProviderToolAliasName(row.toolName) }),
      };
    }
    const toolCalls = row.toolCalls?.map((call) => ({ ...call, name: normalizeProviderToolAliasName(call.name) }));
    return { ...row, content, ...(toolCalls && { toolCalls }) };
  });
}

type DeltaKind = 'text_delta' | 'reasoning_delta';

/** Text passes at once, except a tail that the next delta could turn into the alias. */
export async function* bufferDeltaText(
  events: AsyncIterable<ProviderStreamEvent>,
): AsyncGenerator<ProviderStreamEvent> {
  let kind: DeltaKind = 'text_delta';
  let buffer = '';
  let behindWord = false;

  const flushBufferedText = (end: number): ProviderStreamEvent | undefined => {
    const piece = buffer.slice(0, end);
    if (piece === '') return undefined;
    buffer = buffer.slice(end);
    // The alias counts only as a word of its own, also when the word in front of it has already gone out.
    const text = behindWord
      ? normalizeProviderToolAliasText(`_${piece}`).slice(1)
      : normalizeProviderToolAliasText(piece);
    behindWord = WORD_END.test(piece);
    return { type: kind, text };
  };
  const flushActive = () => flushBufferedText(buffer.length);

  for await (const event of events) {
    if (event.type === 'text_delta' || event.type === 'reasoning_delta') {
      if (event.type !== kind) {
        const rest = flushActive();
        if (rest) yield rest;
        kind = event.type;
        behindWord = false;
      }
      buffer += event.text;
      const ready = flushBufferedText(settledLength(buffer, behindWord));
      if (ready) yield ready;
      continue;
    }
    const rest = flushActive();
    if (rest) yield rest;
    behindWord = false;
    yield event.type === 'tool_call' ? { ...event, name: normalizeProviderToolAliasName(event.name) } : event;
  }
  const rest = flushActive();
  if (rest) yield rest;
}

/** Up to where no later delta can change the text. */
function settledLength(text: string, behindWord: boolean): number {
  const from = Math.max(0, text.length - LONGEST_VARIANT);
  for (let at = from; at < text.length; at += 1) {
    const code = text.charCodeAt(at) | 0x20;
    if (code !== 0x71 /* q */) continue;
    if (at === 0 ? behindWord : WORD_END.test(text[at - 1]!)) continue;
    const tail = text.slice(at).toLowerCase();
    if (VARIANTS.some((variant) => variant.startsWith(tail))) return at;
  }
  return text.length;
}
