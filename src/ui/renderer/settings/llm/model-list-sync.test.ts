/*
 * Checks the syncing of model lists against a fake api that records queries and saved caches. The
 * tests cover when a fetch happens, what a failure leaves behind, what a missing key does, how
 * presets get separate lists, and how cached lists give way to fetched ones. The record of lists
 * already asked for belongs to the module and outlives a single ModelListSync, so the tests use
 * different addresses or vendors.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SETTINGS } from '../../../../shared/app-settings.ts';
import { llmModelListCacheKey } from '../../../../shared/models/model-list.ts';
import { ModelListSync } from './model-list-sync.ts';

/**
 * A successful answer, as the api would give it.
 */
const listing = (vendor: string, models: string[]) => ({
  ok: true as const,
  vendor,
  endpoint: 'http://x.test/models',
  models,
  fetchedAt: '2026-03-01T10:00:00Z',
});

function openSync(list: (query: any) => unknown, hasKey = true) {
  const queries: any[] = [];
  const saved: any[] = [];
  // An object and not a plain value, so a test can store a key after the api was built.
  const stored = { value: hasKey };
  const api = {
    hasApiKey: async () => stored.value,
    listLlmModels: async (query: unknown) => {
      queries.push(query);
      return list(query);
    },
    updateSettings: async (patch: any) => {
      // Keeps just the cache part of the patch, in the order of saving.
      saved.push(patch.llm.modelListCache);
      return DEFAULT_SETTINGS;
    },
  };
  const lists = new ModelListSync(api as never);
  // Reads the snapshot at the moment of the call, under the same key that sync builds; missing
  // address and scope are empty strings there.
  const state = (vendor: string, baseUrl = '', scope = '') =>
    lists.getSnapshot()[llmModelListCacheKey(vendor, baseUrl, scope)];
  return { lists, queries, saved, stored, state };
}

const cached = (key: string, vendor: string, models: string[]) => {
  // The entry reuses an answer, but blanks the ok flag that belongs to answers alone.
  const modelListCache = { [key]: { ...listing(vendor, models), ok: undefined } } as never;
  return { ...DEFAULT_SETTINGS, llm: { ...DEFAULT_SETTINGS.llm, modelListCache } };
};

test('a list is fetched once by itself, and again when the user asks; a failure keeps the last one on offer', async () => {
  // Handed out one after the other: the first fetch succeeds, the second is refused with 401.
  const answers: unknown[] = [listing('ollama', ['a', 'b']), { ok: false, error: 'e', message: 'down', status: 401 }];
  const { lists, queries, saved, state } = openSync(() => answers.shift());
  const baseUrl = 'http://once.test/v1';
  await lists.sync('ollama', { baseUrl });
  // Returns without a query, because the list was asked for and force is not set.
  await lists.sync('ollama', { baseUrl });
  assert.deepEqual([queries.length, state('ollama', baseUrl)?.source], [1, 'network']);
  assert.deepEqual(Object.keys(saved[0]), [llmModelListCacheKey('ollama', baseUrl)]);
  // Force gets past the record of asked lists but not past a request under way, so two calls make
  // one query: 1 + 1 = 2 in all.
  await Promise.all([lists.sync('ollama', { baseUrl, force: true }), lists.sync('ollama', { baseUrl, force: true })]);
  const { status, options, error, keyRefused } = state('ollama', baseUrl)!;
  // The options of the first answer survive the failure, and 401 marks the key as refused.
  assert.deepEqual([queries.length, status, options, error, keyRefused], [2, 'error', ['a', 'b'], 'down', true]);
});

test('without a stored key nobody is asked, and the next request tries again', async () => {
  const { lists, queries, stored, state } = openSync(() => listing('groq', ['a']), false);
  await lists.sync('groq');
  // The missing key is noticed before the query, hence the count of 0.
  assert.deepEqual([state('groq')?.status, queries.length], ['needs-credential', 0]);
  stored.value = true;
  // Works without force, since a request that lacked its key is taken off the record.
  await lists.sync('groq');
  assert.equal(state('groq')?.status, 'ready');
});

test('only custom endpoints have a list for each preset', async () => {
  const { lists, queries, state } = openSync(({ vendor }) => listing(vendor, ['a']));
  const baseUrl = 'http://scope.test/v1';
  // The preset's scope goes into the query and its wire is left out; without a scope, as in the
  // next call, the wire is sent.
  await lists.sync('openai-compatible', { baseUrl, credentialScope: 'p1', wire: 'google-gemini' });
  await lists.sync('openai-compatible', { baseUrl, wire: 'google-gemini' });
  // Another vendor has no presets, so the scope is dropped from both the query and the key.
  await lists.sync('lmstudio', { baseUrl, credentialScope: 'p1' });
  assert.deepEqual(queries, [
    { vendor: 'openai-compatible', baseUrl, credentialScope: 'p1' },
    { vendor: 'openai-compatible', baseUrl, wire: 'google-gemini' },
    { vendor: 'lmstudio', baseUrl },
  ]);
  assert.equal(state('lmstudio', baseUrl)?.status, 'ready');
});

test('lists of earlier runs stand in, go with the settings, and never displace one of this run', async () => {
  const { lists, state, saved } = openSync(() => listing('ollama', ['new']));
  const baseUrl = 'http://cache.test/v1';
  const key = llmModelListCacheKey('ollama', baseUrl);
  lists.follow(cached(key, 'ollama', ['old']));
  assert.deepEqual([state('ollama', baseUrl)?.source, state('ollama', baseUrl)?.options], ['cache', ['old']]);
  // An entry without models is treated as absent, so the state that came from the cache goes away.
  lists.follow(cached(key, 'ollama', []));
  assert.equal(state('ollama', baseUrl), undefined);
  await lists.sync('ollama', { baseUrl });
  // The settings still tell of the old list, but a fetched one with models is not displaced.
  lists.follow(cached(key, 'ollama', ['old']));
  assert.deepEqual(state('ollama', baseUrl)?.options, ['new']);
  // The second save has to carry both the ollama list and the new lmstudio list, which makes the 2
  // keys below.
  await lists.sync('lmstudio', { baseUrl });
  assert.equal(Object.keys(saved[1]).length, 2, 'a list that the settings do not know yet is written again');
});
