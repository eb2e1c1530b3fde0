/*
 * Runs the lookup rules against a small invented catalogue and checks which entry is found and by
 * which rule. The first table covers resolveCatalogKey, the middle test the "provider/model"
 * references, and the last table the addresses for which the catalogue's limits may be assumed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelCatalog } from './catalog.ts';
import { allowsImplicitModelLimits, lookupCatalogModel, resolveCatalogKey } from './catalog-lookup.ts';

const provider = (...ids: (string | [id: string, canonicalId: string])[]) => ({
  models: Object.fromEntries(
    ids.map((entry) => {
      // A plain string leaves canonicalId undefined, so that entry cannot be found by the
      // canonical rule.
      const [id, canonicalId] = typeof entry === 'string' ? [entry] : entry;
      return [id, { id, canonicalId, limits: {} }];
    }),
  ),
});

/**
 * The data sets up doubts on purpose: twice has two dated versions, both is in two providers, and
 * a/Same and b/same fold to the same last part.
 */
const catalog = {
  providers: {
    'google-vertex': provider('gemini-3@20260101', 'twice@20260101', 'twice@20260202', 'both'),
    'google-vertex-anthropic': provider('claude-4@default', 'both'),
    openai: provider('gpt-5.1', 'gpt-4o', ['o9', 'openai/o9-preview'], 'a/Same', 'b/same'),
  },
} as unknown as ModelCatalog;

// The first provider with a candidate wins, so both is found under google-vertex, but two
// candidates within a provider find nothing, as for twice and same. The ending 0613 reads as month
// and day and is cut off; 1306 has no month 13 and stays.
for (const [vendor, id, found, match] of [
  ['openai', 'gpt-4o', 'openai/gpt-4o', 'exact'],
  ['vertex-ai', 'both', 'google-vertex/both', 'exact'],
  ['vertex-ai', 'gemini-3', 'google-vertex/gemini-3@20260101', 'version-tag'],
  ['vertex-ai', 'claude-4@20260505', 'google-vertex-anthropic/claude-4@default', 'version-tag'],
  ['vertex-ai', 'twice', undefined, undefined],
  ['openai', 'openai/o9-preview', 'openai/o9', 'canonical'],
  ['openai', 'gpt-4o-2024-08-06', 'openai/gpt-4o', 'date-suffix'],
  ['openai', 'gpt-4o-0613', 'openai/gpt-4o', 'date-suffix'],
  ['openai', 'gpt-4o-1306', undefined, undefined],
  ['openai', 'GPT-5-1', 'openai/gpt-5.1', 'folded'],
  ['openai', 'models/gpt-4o', 'openai/gpt-4o', 'unprefixed'],
  ['openai', 'same', undefined, undefined],
  ['openai', 'toString', undefined, undefined],
  ['ollama', 'gpt-4o', undefined, undefined],
  ['nobody', 'gpt-4o', undefined, undefined],
] as const) {
  test(`${vendor} ${id} is ${found ?? 'not in the catalogue'}`, () => {
    const entry = resolveCatalogKey(catalog, vendor, id);
    assert.deepEqual([entry && `${entry.provider}/${entry.id}`, entry?.match], [found, match]);
  });
}

test('a reference names an entry only when both of its sides are there', () => {
  assert.equal(lookupCatalogModel(catalog, 'openai/a/Same')?.id, 'a/Same');
  // In turn: an empty id, an empty provider, no slash at all, and a provider that the catalogue
  // lacks.
  for (const reference of ['openai/', '/gpt-4o', 'gpt-4o', 'nobody/gpt-4o']) {
    assert.equal(lookupCatalogModel(catalog, reference), undefined);
  }
});

// An official address must be https on the default port and match the host as a whole, so
// api.openai.com.example.org fails. The ollama row passes with plain http.
for (const [vendor, baseUrl, allowed] of [
  ['openai', undefined, true],
  ['openai', 'https://eu.api.openai.com/v1', true],
  ['openai', 'https://api.openai.com:8443/v1', false],
  ['openai', 'http://api.openai.com/v1', false],
  ['openai', 'https://api.openai.com.example.org', false],
  ['claude', 'https://api.anthropic.com/v1', true],
  ['claude', 'https://proxy.example.org', false],
  ['vertex-ai', 'https://europe-west4-aiplatform.googleapis.com', true],
  ['vertex-ai', 'https://storage.googleapis.com', false],
  ['azure-foundry', undefined, false],
  ['zai', 'https://api.z.ai/api/paas/v4/', true],
  ['zai', 'https://api.z.ai/api/coding/paas/v4', false],
  ['ollama', 'http://127.0.0.1:1', true],
  ['groq', 'not an address', false],
] as const) {
  test(`the catalogue ${allowed ? 'speaks' : 'is silent'} for ${vendor} at ${baseUrl ?? 'its own address'}`, () => {
    assert.equal(allowsImplicitModelLimits(vendor, baseUrl), allowed);
  });
}
