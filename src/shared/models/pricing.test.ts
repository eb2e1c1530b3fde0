/*
 * Checks which price holds for a model and what a call then costs. A small catalogue is installed
 * once while the module loads, and the pricing tests below read it as shared state, so it has to
 * stand before them. The cases run from the user's overrides through the choice between endpoint
 * and catalogue to the cost itself, and end with price records read back from storage. Most cases
 * sit in tables whose last column is the expected result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installModelCatalog, type ModelCatalog } from './catalog.ts';
import { computeCost, normalizeAiSdkUsageForCost } from './cost.ts';
import {
  normalizePricingOverrides,
  parsePricingOverrideEnv,
  pricingOverridesSignature,
  resolvePricingOverrides,
} from './pricing-overrides.ts';
import { resolveModelPricing, type TokenRates } from './pricing.ts';
import { parseResolvedModelPricing } from './stored-pricing.ts';

/**
 * Three shapes of catalogue price: a full one with a tier, one that is zero throughout, and one
 * without an output price, which cannot be used as a price at all.
 */
const models = {
  paid: { id: 'paid', limits: {}, cost: { input: 2, output: 8, tiers: [{ afterInputTokens: 200_000, input: 4 }] } },
  free: { id: 'free', limits: {}, cost: { input: 0, output: 0 } },
  half: { id: 'half', limits: {}, cost: { input: 1 } },
};
installModelCatalog({ providers: { openai: { models } } } as unknown as ModelCatalog);

const price = (inputPer1M: number, outputPer1M: number) => ({ inputPer1M, outputPer1M });

test('a later override replaces the prices of an earlier one at its place, and bad members fall', () => {
  // The first entry loses its negative cache price but stays valid, and the third then replaces
  // it. The unknown member "note" is dropped, while the NaN price and the null each cost their
  // whole entry.
  const list = normalizePricingOverrides([
    { vendor: ' openai ', model: 'a', ...price(1, 1), cacheReadPer1M: -1 },
    { vendor: 'openai', model: 'b', ...price(2, 2) },
    { vendor: 'openai', model: 'a', ...price(3, 3), note: 'x' },
    { vendor: 'openai', model: 'c', ...price(Number.NaN, 3) },
    null,
  ]);
  assert.deepEqual(list, [
    { vendor: 'openai', model: 'a', ...price(3, 3) },
    { vendor: 'openai', model: 'b', ...price(2, 2) },
  ]);
  // The signature sorts its rows, so the reversed list must give the same text.
  assert.equal(pricingOverridesSignature(list), pricingOverridesSignature(list.toReversed()));
});

test('the environment replaces the list only when it yields an entry', () => {
  const setting = normalizePricingOverrides([{ vendor: 'openai', model: 'a', ...price(1, 1) }]);
  const forced = '{"vendor":"openai","model":"b","inputPer1M":1,"outputPer1M":1}';
  // Text that is not JSON yields no entries, so the very same setting array comes back, not a
  // copy.
  assert.equal(resolvePricingOverrides(setting, { QOR_PRICING_OVERRIDE: '{oops' }), setting);
  assert.equal(resolvePricingOverrides(setting, { QOR_PRICING_OVERRIDE: forced })[0]?.model, 'b');
  assert.deepEqual(parsePricingOverrideEnv(`[${forced}]`), parsePricingOverrideEnv(forced));
});

/**
 * For a million tokens these are 3 and 15. The reasoning price of 0 is left out of the rates.
 */
const reported = { prompt: '0.000003', completion: '1.5e-5', internalReasoning: '0' };

// The last column holds the source and the input price: 2 can only come from the catalogue and 3
// only from the endpoint. On the official endpoint the catalogue wins, on a proxy the report does.
// A sign makes the reported price unreadable, and since "half" has no output price either, nothing
// is left to fall back on.
for (const [name, model, route, expected] of [
  ['the catalogue', 'paid', undefined, ['model-catalog', 2]],
  [
    'the catalogue on the official endpoint',
    'paid',
    { reported, baseUrl: 'https://api.openai.com/v1' },
    ['model-catalog', 2],
  ],
  ['a proxy', 'paid', { reported, baseUrl: 'https://proxy.example.org' }, ['endpoint-report', 3]],
  ['an endpoint for a model at no price', 'free', { reported }, ['endpoint-report', 3]],
  ['an endpoint with a sign in its price', 'half', { reported: { ...reported, prompt: '+1' } }, ['unknown', undefined]],
  ['a catalogue without an output price', 'half', undefined, ['unknown', undefined]],
] as const) {
  test(`prices from ${name}`, () => {
    const pricing = resolveModelPricing('openai', model, [], route);
    assert.deepEqual([pricing.source, 'rates' in pricing ? pricing.rates.inputPer1M : undefined], expected);
  });
}

test('a model listed at no price is told apart from one that is not listed', () => {
  assert.deepEqual(resolveModelPricing('openai', 'free'), { source: 'unknown', catalogListsZero: 'openai/free' });
  assert.deepEqual(resolveModelPricing('openai', 'none'), { source: 'unknown' });
  // The user's price wins even where the catalogue lists the model at zero, and the rates come
  // back without vendor and model.
  const override = { vendor: 'openai', model: 'free', ...price(7, 7) };
  assert.deepEqual(resolveModelPricing('openai', 'free', [override]), { source: 'user', rates: price(7, 7) });
});

const usage = { inputTokens: 1000, outputTokens: 100, cacheReadTokens: 500, cacheWriteTokens: 200 };
const tiered: TokenRates = { ...price(1, 1), tiers: [{ afterInputTokens: 200_000, inputPer1M: 2 }] };
const reasoning: TokenRates = { ...price(0, 1), reasoningPer1M: 10 };

// With prices 3 and 15 the plain sum is 1000 × 3 + 100 × 15 = 4500 millionths, or 0.0045; Claude
// adds 0.0009 for the 700 cached tokens on top. One token above the tier moves the whole prompt to
// the higher price: 200,001 × 2. Reasoning at its own price gives 60 × 1 + 40 × 10 = 460
// millionths, while the output scope charges all 100 tokens at 10.
for (const [name, used, rates, vendor, cost] of [
  ['Claude, cached tokens beside the input', usage, price(3, 15), 'claude', 0.0054],
  ['the others, cached tokens within it', usage, price(3, 15), 'openai', 0.0045],
  ['a prompt at the tier', { inputTokens: 200_000, outputTokens: 0 }, tiered, 'openai', 0.2],
  ['a prompt above the tier', { inputTokens: 200_001, outputTokens: 0 }, tiered, 'openai', 0.400002],
  [
    'reasoning at its own price',
    { inputTokens: 0, outputTokens: 100, reasoningTokens: 40 },
    reasoning,
    'openai',
    0.00046,
  ],
  [
    'reasoning that prices the whole output',
    { inputTokens: 0, outputTokens: 100, reasoningTokens: 1 },
    { ...reasoning, reasoningRateScope: 'output' },
    'openai',
    0.001,
  ],
] as const) {
  test(`the cost of ${name}`, () => {
    // Nine decimals hide the rounding noise of floating-point sums and still show a difference of
    // a thousandth of a millionth.
    assert.equal(computeCost(used, rates as TokenRates, vendor).toFixed(9), cost.toFixed(9));
  });
}

test('only Claude’s input loses its cached part', () => {
  const counted = { ...usage, cacheReadTokens: 900, cacheWriteTokens: 200 };
  // 1000 - 900 - 200 would be -100, so the input stops at 0. For other vendors the same object is
  // returned untouched.
  assert.equal(normalizeAiSdkUsageForCost(counted, 'claude').inputTokens, 0);
  assert.equal(normalizeAiSdkUsageForCost(counted, 'gemini'), counted);
});

const surcharge = { surchargeInputThreshold: 128_000, surchargeInputMultiplier: 2, surchargeOutputMultiplier: 1.5 };

// A surcharge becomes a tier: input 1 × 2, output 2 × 1.5 and cache read 0.5 × 2. The cache write
// price of 2 appears though the record has none, equal to the doubled input price. A surcharge
// beside tiers, even an empty list, or beside a reasoning price drops the record, as does one bad
// number.
for (const [name, rates, expected] of [
  ['plain', { ...price(1, 2), own: 'x' }, price(1, 2)],
  [
    'with a surcharge',
    { ...price(1, 2), cacheReadPer1M: 0.5, ...surcharge },
    {
      ...price(1, 2),
      cacheReadPer1M: 0.5,
      tiers: [{ afterInputTokens: 128_000, ...price(2, 3), cacheReadPer1M: 1, cacheWritePer1M: 2 }],
    },
  ],
  ['with a surcharge and tiers', { ...price(1, 2), ...surcharge, tiers: [] }, undefined],
  ['with a surcharge on reasoning', { ...price(1, 2), ...surcharge, reasoningPer1M: 1 }, undefined],
  ['with a broken tier', { ...price(1, 2), tiers: [{ afterInputTokens: 1, inputPer1M: '1' }] }, undefined],
  ['with a negative price', price(-1, 2), undefined],
] as const) {
  test(`a stored price record ${name} is ${expected ? 'read' : 'dropped'}`, () => {
    const pricing = parseResolvedModelPricing({ source: 'model-catalog', rates });
    // Where nothing is expected the whole result must be undefined, not a record without rates.
    assert.deepEqual(pricing, expected && { source: 'model-catalog', rates: expected });
  });
}
