/*
 * Checks that plan usage gets tables of its own and that empty sections explain themselves.
 */
import { cleanup, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { UsageBreakdown } from './usage-breakdown.tsx';

afterEach(cleanup);

const plans = {
  perRuntime: [{ provider: 'codex', totalTokens: 1_234_567 }],
  perModel: [{ provider: 'codex', model: 'm1', totalTokens: 5 }],
};

test('tokens of a plan stand in tables of their own', () => {
  render(<UsageBreakdown summary={{ subscription: plans as never }} monthLabel="May" />);
  // The text of a table runs together without gaps, header first, so only the end is matched: the
  // name followed directly by the grouped number.
  assert.match(screen.getByTestId('insights-subscription-provider-usage').textContent, /codex1,234,567$/);
  assert.match(screen.getByTestId('insights-subscription-model-usage').textContent, /codex\/m15$/);
  assert.equal(screen.queryByTestId('insights-api-provider-usage'), null);
  assert.equal(screen.queryByText('No usage yet.'), null);
});

// The first case sets both flags: loading takes precedence over an error.
for (const [props, text] of [
  [{ loading: true, error: true }, 'Reading the usage…'],
  [{ error: true }, 'The usage could not be read.'],
  [{}, 'No usage yet.'],
] as const) {
  test(`without rows both sections say: ${text}`, () => {
    render(<UsageBreakdown monthLabel="May" {...props} />);
    // Two, because the provider section and the model section each show the text.
    assert.equal(screen.getAllByText(text).length, 2);
  });
}
