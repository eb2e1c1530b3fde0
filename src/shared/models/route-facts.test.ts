/*
 * Checks which source wins for each fact of a route: the user's settings, the endpoint's cached
 * model list, the catalogue or the fallback. A small catalogue is installed once and shared by all
 * tests, and settings() builds routes around its model 'big'. Two tables drive most cases, one
 * through resolveContextWindowForRoute and one through resolveModelRetirement.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installModelCatalog, type ModelCatalog } from './catalog.ts';
import { resolveModelContextWindow } from './model-limits.ts';
import { llmModelListCacheKey, type ModelListCacheEntry, type ModelListEntry } from './model-list.ts';
import { resolveModelRetirement } from './model-retirement.ts';
import { resolveContextWindowForRoute, supportsVision, type ChatRouteSettings } from './route-facts.ts';

/**
 * 'big' has known limits, images and a release month; 'gone' has nothing but its deprecated mark,
 * so a verdict on it can come from nowhere else.
 */
const models = {
  big: {
    id: 'big',
    limits: { context: 400_000, input: 272_000, output: 8192 },
    modalities: { input: ['text', 'image'], output: ['text'] },
    toolCall: true,
    reasoning: { supported: true, effort: ['low', 'high'] },
    releaseDate: '2025-06',
  },
  gone: { id: 'gone', limits: {}, status: 'deprecated' },
};
// Runs as the module loads, before any test body looks a model up.
installModelCatalog({ providers: { openai: { models } } } as unknown as ModelCatalog);

/**
 * The list is stored under a key made from the block's own baseUrl, so the route finds it only at
 * the same address. Its entry is spelled 'BIG' while the route asks for 'big', so the lookup has
 * to ignore case.
 */
const settings = (block: object, listing?: Partial<ModelListEntry>): ChatRouteSettings => ({
  provider: 'openai',
  vendors: { openai: { model: 'big', enableThinking: true, thinkingBudgetTokens: 8000, ...block } },
  modelListCache: listing
    ? {
        [llmModelListCacheKey('openai', (block as { baseUrl?: string }).baseUrl)]: {
          vendor: 'openai',
          endpoint: '',
          models: ['big'],
          modelEntries: [{ id: 'BIG', ...listing }],
          fetchedAt: '',
        },
      }
    : {},
});

const proxy = { baseUrl: 'https://proxy.example.org' };

// The effective output starts from a request of 32,000, as no row sets a limit. The catalogue
// lowers it to 8192 and the proxy's list to 1000, while the silent proxy leaves it whole. A window
// set by the user drops the catalogue's input limit but keeps its output limit.
for (const [name, llm, expected] of [
  [
    'the catalogue on the official endpoint',
    settings({}),
    { contextWindow: 400_000, source: 'model-catalog', inputLimit: 272_000, effective: 8192, vision: true },
  ],
  [
    'the window that the user set',
    settings({ contextWindow: 50_000 }),
    { contextWindow: 50_000, source: 'vendor-setting', inputLimit: undefined, effective: 8192, vision: true },
  ],
  [
    'nothing for a proxy that says nothing',
    settings(proxy),
    { contextWindow: 128_000, source: 'fallback', inputLimit: undefined, effective: 32_000, vision: false },
  ],
  [
    'the list of a proxy',
    settings(proxy, { contextLength: 9000, maxOutputTokens: 1000, inputModalities: [' Image '] }),
    { contextWindow: 9000, source: 'provider-reported', inputLimit: undefined, effective: 1000, vision: true },
  ],
  [
    'the entry that the user named for a proxy',
    settings({ ...proxy, catalogModel: 'openai/big' }),
    { contextWindow: 400_000, source: 'model-catalog', inputLimit: 272_000, effective: 8192, vision: true },
  ],
] as const) {
  test(`the facts of a route come from ${name}`, () => {
    const facts = resolveContextWindowForRoute(llm, []);
    const { contextWindow, source, inputLimit } = facts;
    // Vision is read from the facts, not looked up again: the silent proxy expects false although
    // the catalogue lists images for 'big'.
    assert.deepEqual(
      {
        contextWindow,
        source,
        inputLimit,
        effective: facts.output.effective,
        vision: supportsVision('openai', 'big', facts),
      },
      expected,
    );
  });
}

// On the official endpoint 'big' would be found under its own name. A named entry that is missing
// must not fall back to that, hence the source 'fallback'.
test('a name that the catalogue does not know silences it', () => {
  const facts = resolveContextWindowForRoute(settings({ catalogModel: 'openai/none' }), []);
  assert.equal(facts.unresolvedCatalogModel, 'openai/none');
  assert.equal(facts.source, 'fallback');
  // another model on the same endpoint is not the one that was named
  assert.equal(
    resolveContextWindowForRoute(settings({ catalogModel: 'openai/none' }), [], 'gone').catalogModel,
    undefined,
  );
});

test('the user decides about images', () => {
  const facts = resolveContextWindowForRoute(settings({ imageInput: { '["","big"]': false } }), []);
  // The catalogue lists text and image for 'big', and the stored false takes the image away.
  assert.deepEqual(facts.inputModalities, { input: ['text'], source: 'vendor-setting' });
});

test('a window beyond four million tokens is no window', () => {
  // One token above the bound, so the configured value is passed over and the catalogue answers.
  const query = { vendor: 'openai', model: 'big', configured: 4_000_001 };
  assert.equal(resolveModelContextWindow(query).source, 'model-catalog');
});

/**
 * An incomplete list lacks the field altogether. The default ids leave 'big' out.
 */
const listing = (fetchedAt: string, ids = ['other'], complete = true) =>
  ({ vendor: 'openai', endpoint: '', models: ids, fetchedAt, ...(complete && { complete }) }) as ModelListCacheEntry;

// 'big' came out in 2025-06. A list fetched on 20 June falls in that month and proves nothing,
// while one from 2 July that lacks it gives 'unlisted'. The proxy row uses the same July list and
// differs only in its address.
for (const [name, query, verdict] of [
  ['a complete later list without it', { listing: listing('2025-07-02T00:00:00Z') }, 'unlisted'],
  ['a list from the month it came out', { listing: listing('2025-06-20T00:00:00Z') }, undefined],
  ['a list with it in other letters', { listing: listing('2025-07-02T00:00:00Z', ['BIG']) }, undefined],
  ['an incomplete list', { listing: listing('2025-07-02T00:00:00Z', ['other'], false) }, undefined],
  ['the list of a proxy', { ...proxy, listing: listing('2025-07-02T00:00:00Z') }, undefined],
  ['the catalogue’s mark', { model: 'gone' }, 'catalog-deprecated'],
] as const) {
  test(`a model is ${verdict ?? 'in use'} by ${name}`, () => {
    // The row is spread last so that it can replace the model, as the 'gone' row does.
    assert.equal(resolveModelRetirement({ vendor: 'openai', model: 'big', ...query }), verdict);
  });
}
