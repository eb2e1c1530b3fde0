/*
 * Checks the token arithmetic behind the context display as plain functions, without rendering the
 * hook. One test covers which transcript entry supplies the reported count; a table then runs
 * budgetOf once per row and compares the fields that the row names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TranscriptEntry } from '../../../../shared/transcript-entries.ts';
import { budgetOf, reportedTokens } from './context-budget.ts';

test('the newest report counts, whoever made it', () => {
  const summary = { kind: 'turn_summary', tokensIn: 900 } as TranscriptEntry;
  const compacted: TranscriptEntry = { kind: 'context_usage', tokensIn: 120, source: 'compact-estimate' };
  const text: TranscriptEntry = { kind: 'system', text: 'x' };
  // The scan goes backwards: no entries give 0, a system text is skipped to reach the summary's
  // 900, and the later compaction's 120 wins over that 900.
  assert.deepEqual([[], [summary, text], [summary, compacted, text]].map(reportedTokens), [0, 900, 120]);
});

/**
 * The rate cases expect a limit of 200,000 for this name, so the lookup has to cope with capitals
 * and a suffix.
 */
const mini = { llmVendor: 'openai', llmModel: 'GPT-5.4-Mini-2026' };
const cases: [string, number, Parameters<typeof budgetOf>[1], Partial<ReturnType<typeof budgetOf>>][] = [
  ['a known window', 80_000, { contextWindow: 200_000 }, { contextBudget: 160_000, contextOverflowPct: 0.5 }],
  ['an input cap', 0, { contextWindow: 200_000, inputLimit: 100_000 }, { contextBudget: 100_000 }],
  ['no window', 50, { contextWindow: Number.NaN }, { contextBudget: 0, contextOverflowPct: 0, usedTokens: 50 }],
  ['a draft', 100, { contextWindow: 200_000, draftTokenEstimate: 10.2 }, { usedTokens: 111 }],
  ['a strange draft', 100, { contextWindow: 200_000, draftTokenEstimate: Infinity }, { usedTokens: 100 }],
  [
    'a rate below the window',
    100_000,
    { contextWindow: 1_000_000, ...mini },
    { effectiveBudget: 200_000, tpmPct: 0.5 },
  ],
  ['a full rate', 200_000, { contextWindow: 200_000, ...mini }, { effectiveBudget: 160_000, isTpmOverflow: true }],
  [
    'no known rate',
    1,
    { contextWindow: 200_000, llmVendor: 'anthropic', llmModel: 'gpt-5.4-mini' },
    { tpmLimit: undefined, effectiveBudget: 160_000 },
  ],
];
for (const [name, reported, input, expected] of cases) {
  test(`the budget of a context: ${name}`, () => {
    const budget = budgetOf(reported, input);
    // Fields that a row leaves out are not checked, so a new field in the budget needs its own
    // expectation here.
    for (const [field, value] of Object.entries(expected))
      assert.equal(budget[field as keyof typeof budget], value, field);
  });
}
