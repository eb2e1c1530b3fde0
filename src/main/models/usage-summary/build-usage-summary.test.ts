/*
 * Checks how audit rows become a summary: the periods they fall in, the prices they get, the
 * ranking of conversations and the separate count for subscriptions. The catalog is installed
 * once, before any test runs, with the same model and prices for two providers. A default turn has
 * one million input tokens at a price of 1 per million, so a cost of 3 simply means three such
 * turns.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import { buildUsageSummary } from './build-usage-summary.ts';
import { turnModelUsages, type TurnAuditRow } from './turn-model-usages.ts';

const models = { m: { id: 'm', limits: {}, cost: { input: 1, output: 2 } } };
installModelCatalog({ providers: { openai: { models }, anthropic: { models } } } as unknown as ModelCatalog);

// A Wednesday: the week began on Monday the 13th.
const now = new Date(2026, 6, 15, 12).getTime();
/**
 * Months count from zero, so the default 6 is July and 5 is June.
 */
const at = (day: number, month = 6) => new Date(2026, month, day, 12).toISOString();

/**
 * Fields given in "more" replace the defaults whole; a new tokenUsage is not merged with the old
 * one.
 */
const turn = (more: Partial<TurnAuditRow>): TurnAuditRow => ({
  type: 'turn',
  timestamp: at(15),
  sessionId: 's',
  route: 'openai/m',
  tokenUsage: { inputTokens: 1_000_000, outputTokens: 0 },
  ...more,
});

test('usage counts for the day, the week and the month that it fell in', () => {
  // Today has the 15th alone. The week has the 13th, 15th and 16th, since a later day still falls
  // within it, and the month adds the 12th and the 1st. June 30 counts for the vendor and begins
  // the trend, which makes 6; "soon" is no date and counts nowhere.
  const rows = [at(15), at(13), at(12), at(1), at(30, 5), at(16), 'soon'].map((timestamp) => turn({ timestamp }));
  const summary = buildUsageSummary(rows, now);
  assert.deepEqual([summary.today.cost, summary.thisWeek.cost, summary.thisMonth.cost], [1, 3, 5]);
  assert.deepEqual(summary.trend.map(({ date }) => date).at(0), '2026-06-30');
  assert.equal(summary.perVendor[0]?.cost, 6);
});

// Each case gives the fields that differ from the default turn, then the cost, the number of turns
// without a known cost, and vendor and model joined by a slash. In the last case the list by model
// replaces the turn's own million tokens: were they still counted, the cost would be 1 and not 0.
for (const [name, row, cost, unknownCostTurns, vendor] of [
  ['today’s prices where none were recorded', {}, 1, 0, 'openai/m'],
  [
    'the prices of the turn',
    { modelSettings: { pricing: { source: 'user', rates: { inputPer1M: 5, outputPer1M: 0 } } } },
    5,
    0,
    'openai/m',
  ],
  ['no price where none was known then', { modelSettings: { pricing: { source: 'unknown' } } }, 0, 1, 'openai/m'],
  ['no price for a vendor that nobody knows', { route: 'old/m/1' }, 0, 1, 'unknown/old/m/1'],
  ['an empty list by model', { usageByModel: [] }, 1, 0, 'openai/m'],
  [
    'each model of a turn',
    { usageByModel: [{ vendorProvider: 'openai', vendorModel: '', tokenUsage: { inputTokens: 7 } }] },
    0,
    1,
    'openai/unknown',
  ],
] as const) {
  test(`a turn is summed up with ${name}`, () => {
    const { today, perModel } = buildUsageSummary([turn(row as Partial<TurnAuditRow>)], now);
    assert.deepEqual(
      [today.cost, today.unknownCostTurns, `${perModel[0]?.vendor}/${perModel[0]?.model}`],
      [cost, unknownCostTurns, vendor],
    );
  });
}

test('Claude’s input is taken as the writer left it', () => {
  // Cache reads come on top of the input and are not taken out of it: 2000 + 0 + 8000 = 10,000.
  const tokenUsage = { inputTokens: 2000, outputTokens: 0, cacheReadTokens: 8000 };
  const row = turn({ route: 'claude/m', tokenUsage });
  assert.equal(turnModelUsages(row)[0]?.tokenUsage.inputTokens, 2000);
  assert.equal(buildUsageSummary([row], now).today.totalTokens, 10_000);
});

test('the five dearest conversations are named, equal ones by their tokens', () => {
  const session = (sessionId: string, inputTokens: number, outputTokens = 0) =>
    turn({ sessionId, input: `first of ${sessionId}`, tokenUsage: { inputTokens, outputTokens } });
  // Sessions a and c cost the same, 1000 × 1 and 500 × 2 per million, so a goes first with its
  // 1000 tokens against 500. Session b is the cheapest and falls off the list of five.
  const rows = [
    session('a', 1000),
    session('b', 2),
    session('c', 0, 500),
    session('d', 5000),
    session('e', 4000),
    session('f', 3000),
  ];
  // The extra turn belongs to d, which shows that turns of one session are added up under one
  // entry.
  const { topConversations } = buildUsageSummary([...rows, session('d', 1)], now);
  assert.deepEqual(
    topConversations.map(({ sessionId }) => sessionId),
    ['d', 'e', 'f', 'a', 'c'],
  );
  assert.deepEqual([topConversations[0]?.turns, topConversations[0]?.firstInput], [2, 'first of d']);
});

test('tokens of a subscription are counted apart and cost nothing', () => {
  const usage = {
    provider: 'codex',
    model: 'x',
    source: 'local-estimate',
    billable: false,
    inputTokens: 3,
    outputTokens: 4,
    totalTokens: 7,
  };
  // The second entry differs in being billable and is left out of the subscription count: the
  // total stays 7 and not 14, the output 4 and not 8.
  const row = turn({ tokenUsage: undefined, subscriptionUsage: [usage, { ...usage, billable: true }] });
  const { today, subscription } = buildUsageSummary([row], now);
  assert.equal(today.totalTokens, 0);
  assert.deepEqual([subscription.today.totalTokens, subscription.sources['local-estimate'].outputTokens], [7, 4]);
  assert.equal(subscription.perRuntime[0]?.provider, 'codex');
});
