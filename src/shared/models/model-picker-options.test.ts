/*
 * Installs a small catalogue for the process, then checks the ids that llmVendorModelOptions takes
 * from it and the lists that the picker offers for 'openai-compatible'. The installation has to
 * come before the tests run, because activeModelCatalog throws without a catalogue. The picker
 * cases are variants of one settings object, each compared with an exact, ordered list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installModelCatalog, type ModelCatalog } from './catalog.ts';
import { llmVendorModelOptions } from './model-options.ts';
import { createModelPickerOptions, type ModelPickerSettings } from './model-picker-options.ts';
import { LLM_VENDORS } from './vendors.ts';

const chat = { limits: {}, toolCall: true, modalities: { input: ['text'], output: ['text'] } };
/**
 * 'painter' falls out for its image output and 'gone' for its status. This 'shared' has neither
 * tools nor modalities, yet it hides the usable 'shared' of the second provider, so the id is
 * missing from the expected list.
 */
const google = {
  old: { ...chat, id: 'old', releaseDate: '2024' },
  new: { ...chat, id: 'new', releaseDate: '2026-01' },
  painter: { ...chat, id: 'painter', modalities: { input: ['text'], output: ['image'] } },
  gone: { ...chat, id: 'gone', status: 'deprecated' },
  shared: { id: 'shared', limits: {} },
};
const providers = {
  'google-vertex': { models: google },
  'google-vertex-anthropic': { models: { shared: { ...chat, id: 'shared' }, claude: { ...chat, id: 'claude' } } },
};
// The cast is needed because only the providers are filled in; catalogProviderModels reads nothing
// else of a catalogue.
installModelCatalog({ providers } as unknown as ModelCatalog);

test('every vendor has model options, newest first and chat models alone', () => {
  for (const vendor of LLM_VENDORS) assert.ok(Array.isArray(llmVendorModelOptions(vendor)), vendor);
  // 'new' of 2026-01 precedes 'old' of 2024, and 'claude' has no date and so comes last.
  assert.deepEqual(llmVendorModelOptions('vertex-ai'), ['new', 'old', 'claude']);
});

const listed = (endpoint: string, models: string[], fetchedAt: string, credentialScope?: string) => ({
  vendor: 'openai-compatible' as const,
  endpoint,
  models,
  fetchedAt,
  ...(credentialScope && { credentialScope }),
});

/**
 * The cache keys a to d are not those that llmModelListCacheKey builds, so a list has to be found
 * by the fields of its entry. Entries a and b share an endpoint and b is newer; its ['a', 'a', '
 * '] is expected to shrink to 'a' behind the chosen 'mine'.
 */
const settings = (more: Partial<ModelPickerSettings> = {}): ModelPickerSettings => ({
  provider: 'openai-compatible',
  vendors: {
    'openai-compatible': {
      model: 'mine',
      baseUrl: 'https://own.example.org/v1/',
      enableThinking: true,
      thinkingBudgetTokens: 1,
      presetModels: { acme: 'acme-2' },
    },
  },
  modelListCache: {
    a: listed('https://own.example.org/v1/models', ['stale'], '2025-01-01'),
    b: listed('https://own.example.org/v1/models', ['a', 'a', ' '], '2026-01-01'),
    c: listed('https://other.example.org/v1/models', ['other'], '2026-02-01'),
    d: listed('https://acme.example.org/models', ['live'], '2026-02-01', 'acme'),
  },
  installedProviderPresets: [],
  ...more,
});

/**
 * 'acme-1' is expected only under the static policy; otherwise the cached 'live' takes its place.
 * 'acme-2' comes from presetModels and leads in both cases.
 */
const acme = { providerId: 'acme', baseUrl: 'https://acme.example.org', modelOptions: ['acme-1'] };

for (const [name, llm, expected] of [
  ['the newest list of its own endpoint, with the chosen model first', settings(), ['mine', 'a']],
  ['no list: the chosen model alone', settings({ modelListCache: {} }), ['mine']],
  [
    'a preset with a live list',
    settings({ marketplaceProviderPresetId: 'acme', installedProviderPresets: [acme] }),
    ['acme-2', 'live'],
  ],
  [
    'a preset whose models are fixed',
    settings({
      marketplaceProviderPresetId: 'acme',
      installedProviderPresets: [{ ...acme, modelDiscoveryPolicy: 'static' }],
    }),
    ['acme-2', 'acme-1'],
  ],
  ['a preset that is gone', settings({ marketplaceProviderPresetId: 'acme' }), []],
] as const) {
  // The case of the missing preset expects an empty list: neither 'mine' nor the remembered
  // 'acme-2' may appear once the preset is no longer installed.
  test(`the picker offers for ${name}`, () => {
    assert.deepEqual(createModelPickerOptions(llm).optionsFor('openai-compatible'), expected);
  });
}
