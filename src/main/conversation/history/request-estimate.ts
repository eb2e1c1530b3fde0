/*
 * Estimates the input tokens of a request, split into system prompt, messages and tool schemas. A
 * projection from the provider is preferred if it is consistent; otherwise each row is brought
 * into the form for the given vendor, serialised and counted. The rows in memory are not changed,
 * since every adjustment is made on a copy.
 */
import type { ChatMessage, ThinkingBlock } from '../../../shared/chat-message.ts';
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import type { InputProjectionRequest, RequestInputProjection } from '../../models/provider.ts';
import { estimateMultimodalTokenOverhead, serializeMessageForEstimation } from './token-estimate.ts';
import { buildCompactedToolResultStub, buildToolResultStub } from './tool-result-stub.ts';

// What a request will cost at the provider, guessed before it is sent. The rows are measured as the provider
// will see them, stubs included, not as they lie in memory.
export function projectRequestInputTokens(
  request: InputProjectionRequest,
  options: { vendor: string; projectRequestInput?: (request: InputProjectionRequest) => unknown },
): RequestInputProjection {
  const own = providerProjection(request, options.projectRequestInput);
  if (own) return own;

  // A prompt of nothing but white space counts as 0 and is not charged for its JSON wrapper
  // either.
  const systemPromptTokens = request.systemPrompt.trim()
    ? estimateTokens(JSON.stringify({ role: 'system', content: request.systemPrompt }))
    : 0;
  let messageTokens = 0;
  for (const row of request.messages) messageTokens += estimateRowTokens(row, options.vendor);
  const toolSchemaTokens = request.toolSchemas.length
    ? estimateTokens(JSON.stringify({ tools: request.toolSchemas }))
    : 0;
  return {
    totalTokens: systemPromptTokens + messageTokens + toolSchemaTokens,
    systemPromptTokens,
    messageTokens,
    toolSchemaTokens,
  };
}

function providerProjection(
  request: InputProjectionRequest,
  project: ((request: InputProjectionRequest) => unknown) | undefined,
): RequestInputProjection | undefined {
  try {
    // The answer is not awaited, so a promise would fail isProjection and lead to the host's
    // estimate.
    const answer = project?.(request);
    return isProjection(answer) ? answer : undefined;
  } catch {
    return undefined; // the host's own estimate will do
  }
}

function isProjection(value: unknown): value is RequestInputProjection {
  if (typeof value !== 'object' || value === null) return false;
  const { totalTokens, systemPromptTokens, messageTokens, toolSchemaTokens } = value as RequestInputProjection;
  const parts = [systemPromptTokens, messageTokens, toolSchemaTokens];
  // The total needs no check of its own type, because strict equality with the sum of three valid
  // counts settles it: 1, 2 and 3 pass with 6 and fail with 7.
  return (
    parts.every((count) => Number.isSafeInteger(count) && count >= 0) &&
    totalTokens === systemPromptTokens + messageTokens + toolSchemaTokens
  );
}

function estimateRowTokens(row: ChatMessage, vendor: string): number {
  const text = estimateTokens(serializeRowForRequestEstimate(row, vendor));
  // Content in parts may hold attachments, whose cost is added to that of the serialised text. A
  // plain string is already counted in full.
  return row.role === 'user' && typeof row.content !== 'string'
    ? text + estimateMultimodalTokenOverhead(row.content)
    : text;
}

export function serializeRowForRequestEstimate(row: ChatMessage, vendor: string): string {
  return serializeMessageForEstimation(asSent(row, vendor));
}

function asSent(row: ChatMessage, vendor: string): ChatMessage {
  if (row.role === 'user') return row;
  if (row.role === 'assistant') {
    const { thought: _hostOnly, ...rest } = row;
    // Set even when nothing is kept, so that the empty list replaces the row's own blocks from the
    // spread.
    return { ...rest, thinkingBlocks: keptThinkingBlocks(row.thinkingBlocks, vendor) };
  }
  const { truncated, compactedAt, serializedStub } = row.meta ?? {};
  // Comes first because the content is already a stub; building another would describe the stub's
  // length instead of the output's.
  if (serializedStub) return row;
  // Takes precedence over compactedAt: a row with both marks is measured with the longer stub,
  // which is built from the text itself.
  if (truncated) {
    return { ...row, content: buildToolResultStub(row.toolUseId, row.toolName, truncated, row.content) };
  }
  return compactedAt ? { ...row, content: buildCompactedToolResultStub(row.toolName, row.content.length) } : row;
}

/** Only the Claude protocol takes reasoning back, and only with its signature. */
export function keptThinkingBlocks(blocks: readonly ThinkingBlock[] | undefined, protocol: string): ThinkingBlock[] {
  // Any other protocol gets an empty list, and so does a row without blocks, so callers never have
  // to handle undefined.
  return protocol === 'claude' ? (blocks ?? []).filter((block) => block.signature) : [];
}
