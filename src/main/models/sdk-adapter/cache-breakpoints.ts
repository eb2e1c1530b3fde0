import type { ModelMessage } from 'ai';

// The Claude protocol reuses what it has read up to a marked place. It looks for an earlier marked place only so many
// blocks back, so after a long round the previous one is marked again.
export const CACHE_CONTROL = { anthropic: { cacheControl: { type: 'ephemeral' } } } as const;
const LOOKBACK_BLOCKS = 20;

const blocksOf = ({ content }: ModelMessage) => (typeof content === 'string' ? 1 : content.length);
const isPrefixEnd = ({ role }: ModelMessage) => role === 'user' || role === 'tool';

/** `requestOnlyParts`: how many parts at the end of the last message will not be there next time. */
export function placeCacheBreakpoints(
  messages: ModelMessage[],
  trailing: ModelMessage[] = [],
  requestOnlyParts = 0,
): ModelMessage[] {
  const end = messages.findLastIndex(isPrefixEnd);
  if (end === -1) return [...messages, ...trailing];
  const passing = end === messages.length - 1 ? requestOnlyParts : 0;
  const lasting = blocksOf(messages[end]!) - passing;

  const marked = [...messages];
  marked[end] = passing > 0 && lasting > 0 ? withMarkedPart(messages[end]!, lasting - 1) : withMark(messages[end]!);

  const answer = messages.findLastIndex((message, index) => index < end && message.role === 'assistant');
  const earlier = messages.findLastIndex((message, index) => index < answer && isPrefixEnd(message));
  if (earlier !== -1) {
    const between = messages.slice(earlier + 1, end).reduce((sum, message) => sum + blocksOf(message), 0);
    const added = between + (passing > 0 && lasting > 0 ? lasting : blocksOf(messages[end]!));
    if (added >= LOOKBACK_BLOCKS) marked[earlier] = withMark(messages[earlier]!);
  }
  return [...marked, ...trailing];
}

const withMark = <T extends { providerOptions?: ModelMessage['providerOptions'] }>(target: T): T => ({
  ...target,
  providerOptions: {
    ...target.providerOptions,
    anthropic: { ...target.providerOptions?.anthropic, ...CACHE_CONTROL.anthropic },
  },
});

function withMarkedPart(message: ModelMessage, index: number): ModelMessage {
  const content = [...(message.content as object[])];
  content[index] = withMark(content[index]!);
  return { ...message, content } as ModelMessage;
}
