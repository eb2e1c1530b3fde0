/*
 * Pins down how a patch is merged into the LLM settings and how stored model lists are cleaned.
 * The merge tests lay a patch over the defaults with one preset installed and look at the members
 * that the merge settles by itself. The last test feeds oversized and partly malformed records to
 * the cache normaliser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LlmSettings } from '../models/llm-settings.ts';
import { DEFAULT_LLM, type LlmPatch, mergeLlmPatch } from './llm.ts';
import { normalizeModelListCache } from './model-list-cache.ts';

const preset = { providerId: 'acme', baseUrl: 'https://acme.example/v1' };
/**
 * Takes any object as a patch, so that the tests can pass values which the LlmPatch type would
 * forbid.
 */
const merge = (base: Partial<LlmSettings>, patch: object) =>
  mergeLlmPatch({ ...DEFAULT_LLM, ...base }, patch as LlmPatch, [preset]);

test('an output limit is the user’s from the moment it is set until it is cleared', () => {
  // The patch sets only the limit; the mark that the user set it has to come from the merge.
  const set = merge({}, { vendors: { openai: { outputTokenLimit: 5000 } } });
  assert.equal(set.vendors.openai?.outputTokenLimitSetByUser, true);
  const kept = merge(set, { vendors: { openai: { model: 'm' } } }).vendors.openai;
  assert.deepEqual([kept?.outputTokenLimit, kept?.outputTokenLimitSetByUser, kept?.model], [5000, true, 'm']);
  // Null clears the limit. The check uses "in", since both members must be gone and not merely
  // undefined.
  const cleared = merge(set, { vendors: { openai: { outputTokenLimit: null } } }).vendors.openai ?? {};
  assert.equal('outputTokenLimit' in cleared || 'outputTokenLimitSetByUser' in cleared, false);
});

const custom = { provider: 'openai-compatible', marketplaceProviderPresetId: 'acme' };
/**
 * "gone" is no known provider, so its entry is missing from every expected chain.
 */
const chain = [
  { provider: 'openai-compatible', model: 'a' },
  { provider: 'claude', model: 'b' },
  { provider: 'gone', model: 'c' },
];
// Each case starts with "copilot" as the retired provider. A change that takes hold clears it,
// while a refused one leaves it there with openai as the provider. "constructor" is a name that
// plain objects inherit, so a lookup that ignores ownership would take it for a provider.
for (const [name, patch, expected] of [
  [
    'an installed preset',
    { ...custom, fallbackChain: chain },
    { ...custom, retiredProvider: undefined, chain: ['claude'] },
  ],
  [
    'a preset that is not installed',
    { ...custom, marketplaceProviderPresetId: 'other' },
    { provider: 'openai', retiredProvider: 'copilot', chain: [] },
  ],
  ['an unknown provider', { provider: 'constructor' }, { provider: 'openai', retiredProvider: 'copilot', chain: [] }],
  [
    'another provider',
    { provider: 'claude', fallbackChain: chain },
    { provider: 'claude', retiredProvider: undefined, chain: ['openai-compatible', 'claude'] },
  ],
] as const) {
  test(`a change that names ${name}`, () => {
    const { provider, marketplaceProviderPresetId, retiredProvider, fallbackChain } = merge(
      { retiredProvider: 'copilot' },
      patch,
    );
    // Strict deepEqual tells a missing member from an undefined one, so the expectation names the
    // preset id even where there is none.
    assert.deepEqual(
      { provider, marketplaceProviderPresetId, retiredProvider, chain: fallbackChain.map((entry) => entry.provider) },
      { marketplaceProviderPresetId: undefined, ...expected },
    );
  });
}

// Only the field of the error is compared, as it tells the caller which setting was refused.
test('a custom protocol that nobody speaks is refused', () => {
  assert.throws(() => merge({}, { vendors: { 'openai-compatible': { wire: 'smoke' } } }), {
    field: 'llm.vendors.openai-compatible.wire',
  });
});

test('the choice of the compaction model survives in its old form until it can be resolved', () => {
  const route = JSON.stringify(['api', 'claude\nhttps://api.anthropic.com/v1\n', '', '']);
  const { compactionModelSelection: _none, ...older } = DEFAULT_LLM;
  // Gives the selected model, or else the selection itself, so that null (no model chosen) stays
  // distinct from undefined (not resolved yet). The old text form comes second.
  const read = (patch: object) => {
    const merged = merge(older, patch);
    return [merged.compactionModelSelection?.model ?? merged.compactionModelSelection, merged.compactionModel];
  };
  assert.deepEqual(read({ compactionModel: 'm', compactionModelRoute: route }), ['m', '']);
  assert.deepEqual(read({ compactionModel: 'm' }), [undefined, 'm']);
  assert.deepEqual(read({ compactionModel: '' }), [null, '']);
  assert.deepEqual(read({ compactionModelSelection: { vendor: 'claude', model: ' n ' } }), ['n', '']);
  // A selection that cannot be read stays undefined, and the text kept in its place is cut to 200
  // characters.
  const [selection, text] = read({ compactionModelSelection: { odd: 'x'.repeat(300) } });
  assert.deepEqual([selection, (text as string).length], [undefined, 200]);
});

test('cached model lists stay bounded and belong to endpoints that may still be asked', () => {
  const entry = { vendor: 'ollama', endpoint: 'http://127.0.0.1/v1/models', models: ['a'], complete: true };
  // Sixty distinct base URLs go in and 48 lists remain. The one for h0 is then found under a key
  // made from its own members, not under the stored key 0, and its missing time is filled with the
  // epoch.
  const many = Array.from({ length: 60 }, (_, index) => [index, { ...entry, baseUrl: `http://h${index}` }]);
  const cache = normalizeModelListCache(Object.fromEntries(many), []);
  assert.equal(Object.keys(cache).length, 48);
  assert.equal(cache['ollama\nhttp://h0\n']?.fetchedAt, '1970-01-01T00:00:00.000Z');

  // A list with a credential scope stays only while the scope names an installed preset: "acme"
  // does, "other" does not.
  const scoped = (credentialScope: unknown) =>
    Object.values(normalizeModelListCache({ x: { ...entry, credentialScope } }, [preset])).length;
  assert.deepEqual(['acme', 'other', ''].map(scoped), [1, 0, 0]);

  const models = Array.from({ length: 2000 }, (_, index) => `m${index}`);
  // Only the first "m1" is left: its double goes, and so does "z", which is not among the models.
  // The name goes as it only repeats the id, and so does a context length of 0.5.
  const modelEntries = [
    { id: 'm1', name: 'm1', contextLength: 0.5, pricing: { prompt: '1' } },
    { id: 'm1' },
    { id: 'z' },
  ];
  // The entry claims to be complete, but after a list of 2000 names that claim must be gone.
  const [large] = Object.values(normalizeModelListCache({ x: { ...entry, models, modelEntries } }, []));
  assert.equal(large?.complete, undefined);
  assert.deepEqual(large?.modelEntries, [{ id: 'm1', pricing: { prompt: '1' } }]);
});
