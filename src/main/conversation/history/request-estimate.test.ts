/*
 * Covers the steps around a request's size: estimating it beforehand, recognising a provider's
 * refusal for length, and deciding whether a shortened row may replace a stored one. The fixtures
 * are shared, with one large tool result serving both the estimates and the rewrite checks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage, ToolResultMessage } from '../../../shared/chat-message.ts';
import { isContextOverflowError } from './context-overflow.ts';
import { markOversizedToolResult, withToolResultMarks } from './request-compaction.ts';
import { projectRequestInputTokens } from './request-estimate.ts';
import { fingerprintRow, isAllowedRowRewrite } from './row-rewrite.ts';

const large: ToolResultMessage = { role: 'tool_result', toolUseId: 't1', content: 'a'.repeat(40_000) };
/**
 * A blank prompt and an empty tool list cost 0, so the total is that of the messages alone.
 */
const request = (messages: ChatMessage[]) => ({ systemPrompt: ' ', messages, toolSchemas: [] });

test('rows are measured as they will be sent', () => {
  const tokens = (messages: ChatMessage[], vendor = 'openai') =>
    projectRequestInputTokens(request(messages), { vendor }).totalTokens;
  // At about four characters a token, 40,000 letters make 10,000 before the JSON around them is
  // added.
  assert.ok(tokens([large]) > 10_000);
  assert.ok(tokens([markOversizedToolResult(large)]) < 1_000, 'as a stub');

  const thinkingBlocks = [{ thinking: 'b'.repeat(4_000), signature: 's' }];
  const reasoned: ChatMessage = { role: 'assistant', content: 'x', thought: 'b'.repeat(4_000), thinkingBlocks };
  assert.ok(tokens([reasoned]) < 100, 'others are not sent the reasoning');
  // The signed block of 4,000 characters is worth about 1,000 tokens, and only this vendor is
  // charged for it.
  assert.ok(tokens([reasoned], 'claude') > 1_000);
});

test("the provider's own projection wins only when it adds up", () => {
  // The parts add up, 1 + 2 + 3 = 6. A total of 7 is rejected below, and the host's own estimate
  // of an empty request, 0, takes over, as it does after a throw.
  const own = { totalTokens: 6, systemPromptTokens: 1, messageTokens: 2, toolSchemaTokens: 3 };
  const project = (answer: () => unknown) =>
    projectRequestInputTokens(request([]), { vendor: 'openai', projectRequestInput: answer }).totalTokens;
  assert.equal(
    project(() => own),
    6,
  );
  assert.equal(
    project(() => ({ ...own, totalTokens: 7 })),
    0,
  );
  assert.equal(
    project(() => {
      throw new Error('no');
    }),
    0,
  );
});

// The third value has no message, so its error text is searched. The fifth is recognised by its
// code alone, and the file size case has the right verb but no mention of a token.
for (const [value, expected] of [
  [new Error('prompt is too long: 240132 tokens > 200000 maximum'), true],
  ["This model's maximum context length is 128000 tokens", true],
  [{ type: 'error', error: 'The input token count (2000000) exceeds the maximum' }, true],
  [{ message: 'Request exceeds the maximum number of TOKENS' }, true],
  [Object.assign(new Error('Bad request'), { code: 'context_length_exceeded' }), true],
  ['File exceeds the maximum size', false],
  [new Error('429 too many requests'), false],
  [undefined, false],
] as const) {
  // The message of an Error is not enumerable, so stringifying the Error itself would leave it out
  // of the test name.
  test(`${JSON.stringify(value instanceof Error ? value.message : value)} is ${expected ? 'an' : 'no'} overflow`, () => {
    assert.equal(isContextOverflowError(value), expected);
  });
}

test('a stored row may be shortened by the host, not changed', () => {
  const before = { ...large, image: { data: 'AAAA', mimeType: 'image/png' } };
  const allowed = (after: ChatMessage, mode: 'metadata-only' | 'stale-tool-result-truncation') =>
    isAllowedRowRewrite(fingerprintRow(before), fingerprintRow(after), mode);
  // Made by the same function that the check uses to work out the expected row, so the two agree
  // on everything but a foreign change.
  const stale = withToolResultMarks(before, { dropImage: true, compactedAt: '2026-01-01T00:00:00Z' });

  assert.ok(allowed({ ...before }, 'metadata-only'));
  assert.ok(allowed({ ...before, meta: { createdAt: 1 } }, 'metadata-only'));
  assert.ok(!allowed(stale, 'metadata-only'), 'an image is not metadata');
  assert.ok(allowed(stale, 'stale-tool-result-truncation'));
  // The expected row is derived from the stored one and keeps its text, so any other content fails
  // even beside a valid mark.
  assert.ok(!allowed({ ...stale, content: 'rewritten' }, 'stale-tool-result-truncation'));
});
