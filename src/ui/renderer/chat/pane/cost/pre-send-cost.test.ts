/*
 * Checks the estimate and its level with round prices, so that the expected figures can be worked
 * out by hand. The helpers build a finished turn and run the estimate with a draft of 10 tokens
 * and an output limit of 1000, which a test can override.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelRates } from '../../../../../shared/models/pricing.ts';
import type { TranscriptEntry } from '../../../../../shared/transcript-entries.ts';
import { type CostInput, costLevel, estimateCost } from './pre-send-cost.ts';

const pricing: ModelRates = { source: 'user', rates: { inputPer1M: 1, outputPer1M: 10 } };
const turn = (tokensIn: number, tokensOut: number) =>
  ({ kind: 'turn_summary', tokensIn, tokensOut }) as TranscriptEntry;
const estimate = (entries: TranscriptEntry[], more: Partial<CostInput> = {}) =>
  estimateCost({ entries, draftTokens: 10, vendor: 'openai', pricing, maxOutputTokens: 1000, ...more });

test('before any turn the history is estimated, and only the input is expected', () => {
  const { inputTokens, expected, inputCost, outputTokens } = estimate([{ kind: 'user', text: 'x'.repeat(400) }]);
  assert.ok(inputTokens > 110);
  assert.deepEqual([outputTokens, expected], [1000, { tokens: 0, basis: 'none', total: inputCost }]);
});

test('the last reported input counts, and the mean of the last five answers', () => {
  // The last five answers are 100 four times and 1000 once: 1400 / 5 = 280. The oldest 100 falls
  // outside the window.
  const entries = [100, 100, 100, 100, 100, 1000].map((tokensOut) => turn(5000, tokensOut));
  const { inputTokens, expected } = estimate([...entries, { kind: 'user', text: 'more' }]);
  // 5010 is the reported 5000 plus the draft's 10.
  assert.deepEqual([inputTokens, expected.tokens, expected.basis], [5010, 280, 'recent-turns']);
  // The limit of 50 cuts the mean of 280.
  assert.equal(estimate(entries, { maxOutputTokens: 50 }).expected.tokens, 50);
});

// The answers have 0 tokens, so input alone decides: 5,010 tokens at 1 per million cost 0.00501,
// which is below 0.01.
for (const [tokensIn, level] of [
  [5_000, 'trivial'],
  [50_000, 'low'],
  [500_000, 'medium'],
  [5_000_000, 'high'],
] as const) {
  test(`a question of ${tokensIn} tokens is ${level}`, () =>
    assert.equal(costLevel(estimate([turn(tokensIn, 0)])), level));
}

test('an unknown price is no price', () => {
  const unknown = estimate([turn(9e6, 9)], { pricing: { source: 'unknown', catalogListsZero: 'openai/free' } });
  assert.deepEqual([unknown.total, unknown.catalogListsZero, costLevel(unknown)], [0, 'openai/free', 'muted']);
});
