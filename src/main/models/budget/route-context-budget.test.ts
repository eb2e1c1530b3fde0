/*
 * Runs resolveCompactionPreflightBudget over a table of conversations and compares the identity,
 * the compaction threshold and the two sources of each budget. A small catalog with two models is
 * installed once for all cases. The settings service and the network are faked, so no real
 * settings or endpoint take part.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import { resolveCompactionPreflightBudget, type BudgetedConversation } from './route-context-budget.ts';

const models = {
  big: { id: 'big', limits: { context: 400_000 } },
  capped: { id: 'capped', limits: { context: 400_000, input: 100_000 } },
};
// Has to run before the tests, as model limits are looked up in the installed catalog. The cast is
// needed because the fixture has nothing but providers.
installModelCatalog({ providers: { openai: { models } } } as unknown as ModelCatalog);

const codex = (model?: string) =>
  ({ subscriptionRuntime: { kind: 'subscription', provider: 'codex', model } }) as const;

/**
 * What a case does not name is that of an API route without a report; model and baseUrl go into
 * the LLM settings, the rest over the conversation itself.
 */
function conversation(
  more: Partial<BudgetedConversation> & { model?: string; baseUrl?: string },
): BudgetedConversation {
  const { model = '', baseUrl, ...rest } = more;
  const llm = { provider: 'openai', vendors: { openai: { model, baseUrl } }, modelListCache: {} };
  const sections = { llm, marketplace: { installedProviderPresets: [] } };
  return {
    provider: null,
    lastReportedSubscriptionContextWindow: null,
    settingsService: {
      get: (section: keyof typeof sections) => sections[section],
      getSecret: async () => undefined,
      patch: async () => {},
    } as unknown as BudgetedConversation['settingsService'],
    // Serves the probe that the unknown model sets off.
    networkFetch: async () => new Response('{}', { status: 503 }),
    ...rest,
  };
}

/**
 * Provider and model match the Codex cases, as a report about another model would be ignored.
 */
const told = (contextWindow: number) =>
  ({ lastReportedSubscriptionContextWindow: { provider: 'codex', model: 'big', contextWindow } }) as const;

// A report counts only downwards: 100,000 tokens lower the threshold from 288,000 to 64,000, while
// 900,000 leave it alone.
for (const [name, given, identity, preflight, source] of [
  ['an API route', { model: 'big' }, 'openai/big', 288_000, 'context-window model-catalog'],
  ['a model that reads less than it holds', { model: 'capped' }, 'openai/capped', 80_000, 'input-limit model-catalog'],
  [
    'the model of this conversation',
    { model: 'x', modelOverride: 'big' },
    'openai/big',
    288_000,
    'context-window model-catalog',
  ],
  [
    'a model that nobody knows',
    { model: 'x', baseUrl: 'https://x.invalid' },
    'openai/x',
    78_400,
    'context-window fallback',
  ],
  ['Codex', { provider: codex('big') }, 'subscription:codex/big', 288_000, 'context-window model-catalog'],
  [
    'Codex with a smaller window than known',
    { provider: codex('big'), ...told(100_000) },
    'subscription:codex/big',
    64_000,
    'reported-context-window provider-reported',
  ],
  [
    'Codex with a larger window than known',
    { provider: codex('big'), ...told(900_000) },
    'subscription:codex/big',
    288_000,
    'context-window model-catalog',
  ],
  [
    'a subscription without a model',
    { provider: codex() },
    'subscription:codex/default',
    78_400,
    'subscription-fallback subscription-fallback',
  ],
] as const) {
  test(`the context budget of ${name}`, () => {
    const budget = resolveCompactionPreflightBudget(conversation(given));
    assert.deepEqual(
      [budget.identity, budget.preflight, `${budget.thresholdSource} ${budget.contextWindowSource}`],
      [identity, preflight, source],
    );
  });
}
