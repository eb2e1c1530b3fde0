/*
 * Pins the figures behind the token estimates: image cost by size, the charge for attachments, the
 * threshold for oversized tool results, and the exact text that is measured for an assistant row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  countLines,
  estimateImageTokens,
  estimateUserMessageTokens,
  serializeMessageForEstimation,
  trimOversizedToolResult,
} from './token-estimate.ts';

// The known sizes fit 85 tokens plus 170 for each tile of 512 pixels begun: 1920 by 1080 touches 4
// by 3 tiles, so 85 + 12 * 170 = 2125. The huge image costs less than its 20 by 20 tiles would,
// and invalid sizes cost the same as unknown ones.
for (const [name, size, tokens] of [
  ['unknown', {}, 765],
  ['small', { width: 100, height: 100 }, 255],
  ['one pixel over a tile', { width: 513, height: 512 }, 425],
  ['a screen', { width: 1920, height: 1080 }, 2125],
  ['huge', { width: 10_000, height: 10_000 }, 43_605],
  ['nonsense', { width: -5, height: Number.NaN }, 765],
] as const) {
  test(`an image of ${name} size costs ${tokens} tokens`, () => assert.equal(estimateImageTokens(size), tokens));
}

test('attachments are charged on top of their placeholder', () => {
  const image = { type: 'image', image: 'data:image/png;base64,AAAA', mimeType: 'image/png' } as const;
  const withImage = estimateUserMessageTokens([{ type: 'text', text: 'look' }, image]);
  // Subtracting the same message with the placeholder written out leaves just the charge for an
  // image of unknown size.
  assert.equal(withImage - estimateUserMessageTokens('look\n[image:image/png]'), 765);
});

test('a tool result is flagged above the threshold, and not scanned at all when it is enormous', () => {
  // Inverts the estimate for plain letters: 2,001 tokens take 2,000 * 4 = 8,000 characters.
  const ofTokens = (tokens: number) => 'a'.repeat((tokens - 1) * 4);
  assert.deepEqual(trimOversizedToolResult(ofTokens(2_000)), {});
  assert.equal(trimOversizedToolResult(ofTokens(2_001)).truncated?.originalTokens, 2_001);
  const enormous = trimOversizedToolResult('a'.repeat(50_000_001)).truncated;
  // The -1 marks a figure that was not determined, not a count.
  assert.deepEqual([enormous?.originalLines, enormous?.originalTokens], [-1, -1]);
  // A final line break opens one more line, so two lines that both end in a break count as three.
  assert.deepEqual(['', 'a', 'a\nb\n'].map(countLines), [0, 1, 3]);
});

test('only what a provider sees of a tool call is measured', () => {
  const call = { id: 't1', name: 'read_file', input: { path: 'a' }, source: 'builtin', pluginId: 'p' };
  const text = serializeMessageForEstimation({ role: 'assistant', content: '', toolCalls: [call] });
  // The whole string is compared, so the order of keys and the empty thought and thinkingBlocks
  // are fixed as well.
  assert.equal(
    text,
    '{"role":"assistant","content":"","thought":"","thinkingBlocks":[],"toolCalls":[{"id":"t1","name":"read_file","input":{"path":"a"}}]}',
  );
});
