/*
 * Checks how the user's thinking budget turns into the request that a model accepts, and what is
 * offered in the settings. A small catalogue is installed while the module loads and serves all
 * the tests, so model names such as "levels" or "adaptive" stand for the controls given there. The
 * large table covers the plans, and the later tests cover rounding, the choice of wire, the
 * warning and the offered levels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installModelCatalog, type ModelCatalog } from './catalog.ts';
import { getLlmThinkingBudgetLimit, reasoningEffortForBudget } from './reasoning-levels.ts';
import {
  nearestAcceptedEffort,
  planReasoning,
  reasoningLevelRungs,
  usesOpenAIResponsesWire,
  warnReasoningFallback,
} from './reasoning-plan.ts';

/**
 * Returns a pair of id and model, ready for Object.fromEntries. The second argument adds the
 * controls the model takes, or none at all.
 */
const reasons = (id: string, reasoning: object) => [
  id,
  { id, limits: {}, reasoning: { supported: true, ...reasoning } },
];
const openai = Object.fromEntries([
  reasons('levels', { effort: ['low', 'medium', 'high'] }),
  reasons('bare', {}),
  ['plain', { id: 'plain', limits: {}, reasoning: { supported: false } }],
]);
/**
 * The first model has both a budget and a level, which lets the table show that the budget wins.
 */
const anthropic = Object.fromEntries([
  reasons('budget', { budgetTokens: {}, effort: ['low'] }),
  reasons('adaptive', { effort: ['low', 'max'] }),
]);
// The Claude cases below find their models under the provider name anthropic, not under the
// vendor's name.
installModelCatalog({
  providers: { openai: { models: openai }, anthropic: { models: anthropic } },
} as unknown as ModelCatalog);

/**
 * Without a control the report says only that the model reasons. The cast to never lets it fit the
 * request type without all of its members.
 */
const report = (control?: string) =>
  ({ supported: true, source: 'endpoint-report', ...(control && { control }) }) as const as never;

// The expected text is the plan's kind, the level or budget sent, and the source, with a dash
// where nothing is sent. A plan of kind none differs from undefined, which means no plan at all.
// The budget of 64,000 asks for max, so "levels" gives high, its top level, while a model known
// only from the report gets max itself.
for (const [name, request, expected] of [
  ['the highest level of a model', { vendor: 'openai', model: 'levels' }, 'openai-effort high model-catalog'],
  ['a model without levels', { vendor: 'openai', model: 'bare' }, 'none - host-fallback'],
  ['a model that does not reason', { vendor: 'openai', model: 'plain' }, 'none - model-catalog'],
  ['thinking switched off', { vendor: 'openai', model: 'levels', enableThinking: false }, undefined],
  [
    'the control of the other wire',
    { vendor: 'azure-foundry', model: 'x', reasoning: report('reasoning_effort') },
    'none - endpoint-report',
  ],
  [
    'a control that decides the wire',
    { vendor: 'openai', model: 'x', reasoning: report('reasoning_effort') },
    'openai-effort max endpoint-report',
  ],
  [
    'a control without a level',
    { vendor: 'openrouter', model: 'x', reasoning: report('include_reasoning') },
    'endpoint-reasoning - endpoint-report',
  ],
  [
    'a gateway’s own control',
    { vendor: 'openrouter', model: 'x', reasoning: report('reasoning') },
    'endpoint-reasoning max endpoint-report',
  ],
  ['a gateway that reports nothing', { vendor: 'openrouter', model: 'x' }, undefined],
  ['a server of one’s own', { vendor: 'ollama', model: 'x', reasoning: report('reasoning') }, undefined],
  ['Claude with a budget', { vendor: 'claude', model: 'budget' }, 'anthropic-numeric 64000 model-catalog'],
  ['Claude with levels', { vendor: 'claude', model: 'adaptive' }, 'anthropic-adaptive max model-catalog'],
  ['another vendor', { vendor: 'gemini', model: 'x' }, undefined],
] as const) {
  test(`the reasoning plan for ${name}`, () => {
    // The request is spread last, so a case can switch thinking off over the default.
    const plan = planReasoning({ enableThinking: true, budgetTokens: 64_000, ...request });
    const sent = plan && ('budgetTokens' in plan ? plan.budgetTokens : 'effort' in plan ? plan.effort : undefined);
    assert.equal(plan && `${plan.kind} ${sent ?? '-'} ${plan.source}`, expected);
  });
}

test('an effort outside the scale is refused even with thinking off', () => {
  const request = { vendor: 'openai', model: 'x', enableThinking: false, budgetTokens: 1, requestedEffort: 'huge' };
  // The check of the effort has to come before the one for thinking, or a bad value would pass
  // unseen while thinking is off.
  assert.throws(() => planReasoning(request as never), { message: 'Invalid reasoning effort' });
});

test('levels and budgets meet in the middle, the cheaper way', () => {
  // The nearest accepted level is chosen by its place on the scale, not by its place in the list,
  // as the second case with high before low shows.
  assert.equal(nearestAcceptedEffort('high', ['low', 'medium']), 'medium');
  assert.equal(nearestAcceptedEffort('minimal', ['high', 'low']), 'low');
  assert.equal(reasoningEffortForBudget(6000), 'low');
  // A budget equal to the output limit does not fit: 8,000 allows only 4,000, and 32,000 allows
  // 16,000, while 16,001 just admits 16,000. At 4,000 no rung fits, which leaves 3,999.
  assert.deepEqual(
    [8000, 16_001, 32_000, 64_001, 4000].map(getLlmThinkingBudgetLimit),
    [4000, 16_000, 16_000, 64_000, 3999],
  );
});

test('an OpenAI model that reasons uses the responses wire on the vendor’s own endpoint alone', () => {
  assert.equal(usesOpenAIResponsesWire('openai', 'levels'), true);
  assert.equal(usesOpenAIResponsesWire('openai', 'plain'), false);
  // The same model behind another address must not get the responses wire, even though the
  // catalogue knows that it reasons.
  assert.equal(usesOpenAIResponsesWire('openai', 'levels', undefined, 'https://proxy.example.org'), false);
});

test('a model that cannot be asked to reason is reported once for each route', () => {
  const warnings: string[] = [];
  const route = { identity: 'openai/bare', model: 'bare', vendor: 'openai' };
  // Three plans for one route, one of them marked as suppressed, must give a single warning in
  // all.
  for (const plan of [{ suppressed: true as const }, {}, {}]) {
    warnReasoningFallback(
      route,
      { kind: 'none', source: 'host-fallback', ...plan },
      (text) => void warnings.push(text),
    );
  }
  assert.equal(warnings.length, 1);
});

test('the settings offer the levels that a route takes, else those below the output limit', () => {
  const keys = (...query: Parameters<typeof reasoningLevelRungs>) =>
    reasoningLevelRungs(...query).map((rung) => rung.key);
  // Without a route the limit alone decides, and high drops out because it equals 16,000.
  assert.deepEqual(keys(16_000), ['low', 'medium']);
  // With a route the limit no longer cuts the list: xhigh is offered although its budget is twice
  // the limit. Of the two models only "adaptive", which accepts max, is offered it.
  assert.deepEqual(keys(16_000, { vendor: 'openai', model: 'levels' }), ['low', 'medium', 'high', 'xhigh']);
  assert.deepEqual(keys(16_000, { vendor: 'claude', model: 'adaptive' }), ['low', 'medium', 'high', 'xhigh', 'max']);
});
