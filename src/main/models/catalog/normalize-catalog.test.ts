/*
 * Runs published model data through picking and normalising and compares both the resulting model
 * and the notes made on the way. Each row of the table holds a name, the published model, the
 * expected result and then the expected notes; an expected result of undefined means that the
 * model was dropped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeCatalogProviders, pickUpstreamProviders } from './normalize-catalog.ts';

/**
 * Both steps run as one, so a member such as "knowledge", which the first step does not pick, is
 * gone before the second. A dropped model leaves its provider in place with no entry for m.
 */
function normalize(model: unknown) {
  const picked = pickUpstreamProviders({ openai: { models: { m: model } } }, ['openai']);
  const { providers, diagnostics } = normalizeCatalogProviders(picked, ['openai']);
  return { model: providers.openai?.models.m, notes: diagnostics.map(({ message }) => message) };
}

/**
 * Called without arguments it gives an empty list, which still counts as stated options; that is
 * enough to have a model without reasoning dropped.
 */
const reasons = (...reasoning_options: unknown[]) => ({ id: 'm', reasoning: true, reasoning_options });
const rate = { input: 1, output: 2 };

// Whatever follows the third element is gathered into the notes, so a row without any expects an
// empty list and an unexpected note fails it.
for (const [name, published, expected, ...notes] of [
  [
    'a whole model',
    {
      id: 'm',
      name: 'M',
      limit: { context: 9, output: 0 },
      modalities: { input: ['text', 1], output: ['text'] },
      tool_call: true,
      release_date: '2026-01',
      knowledge: 'x',
    },
    {
      id: 'm',
      name: 'M',
      limits: { context: 9 },
      modalities: { input: ['text'], output: ['text'] },
      toolCall: true,
      releaseDate: '2026-01',
    },
  ],
  [
    'a name that is the id',
    { id: 'm', name: 'm', status: 'odd' },
    { id: 'm', limits: {} },
    'unknown status "odd" dropped',
  ],
  ['no object', 7, undefined, 'model dropped: not an object'],
  ['another id', { id: 'n' }, undefined, 'model dropped: id does not match its key'],
  ['a limit that is text', { id: 'm', limit: '9' }, undefined, 'model dropped: limit is not an object'],
  [
    'levels with repeats and strangers',
    reasons(
      { type: 'toggle' },
      { type: 'effort', values: ['low', null, 'null', 'low', 'huge', 'high'] },
      { type: 'dial' },
    ),
    { id: 'm', limits: {}, reasoning: { supported: true, toggle: true, effort: ['low', 'high'] } },
    'reasoning_options[1].values: unknown effort "huge" dropped',
    'reasoning_options[2]: unknown control "dial" dropped',
  ],
  [
    'a budget',
    reasons({ type: 'budget_tokens', min: 0, max: 5 }),
    { id: 'm', limits: {}, reasoning: { supported: true, budgetTokens: { max: 5 } } },
  ],
  [
    'options without reasoning',
    { ...reasons(), reasoning: false },
    undefined,
    'model dropped: reasoning_options on a model without reasoning',
  ],
  ['options of a model that says nothing', { id: 'm', reasoning_options: [] }, { id: 'm', limits: {} }],
  [
    'a price above 200,000 tokens',
    { id: 'm', cost: { ...rate, cache_read: 0.1, context_over_200k: { input: 3 } } },
    { id: 'm', limits: {}, cost: { ...rate, cacheRead: 0.1, tiers: [{ afterInputTokens: 200_000, input: 3 }] } },
  ],
  [
    'tiers, which replace it',
    {
      id: 'm',
      cost: {
        ...rate,
        context_over_200k: { input: 3 },
        tiers: [
          { tier: { type: 'context', size: 50 }, input: 5 },
          { tier: { type: 'time', size: 1 }, input: 9 },
          { tier: { size: 20 }, output: 4 },
        ],
      },
    },
    {
      id: 'm',
      limits: {},
      cost: {
        ...rate,
        tiers: [
          { afterInputTokens: 20, output: 4 },
          { afterInputTokens: 50, input: 5 },
        ],
      },
    },
  ],
  [
    'a tier without a size',
    { id: 'm', cost: { tiers: [{ tier: {} }] } },
    undefined,
    'model dropped: cost.tiers[0].tier.size is missing',
  ],
] as const) {
  test(`published model data with ${name}`, () => {
    // The strict comparison tells a member set to undefined from one that is absent, so this also
    // checks that absent values are left out.
    assert.deepEqual(normalize(published), { model: expected, notes });
  });
}

test('a provider without models is reported, and a document that is none ends it all', () => {
  // An empty document is what picking yields when the provider is not published, so the gap is
  // reported here and not while picking.
  assert.deepEqual(normalizeCatalogProviders({}, ['openai']).diagnostics, [
    { provider: 'openai', message: 'provider is missing or has no models' },
  ]);
  assert.throws(() => pickUpstreamProviders([], ['openai']), /not an object/);
});
