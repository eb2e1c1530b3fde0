import assert from 'node:assert/strict';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test, type TestContext } from 'node:test';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import type { InstalledProviderPreset } from '../../../shared/models/provider-preset.ts';
import { parseStandardModelListEntries } from './list-entries.ts';
import { listLlmModelsFromSettings, type ModelListSettings } from './list-models.ts';
import { refreshRouteModelList } from './refresh-route-list.ts';

const acme = {
  providerId: 'acme',
  baseUrl: 'https://acme.example.org/v1',
  requiresApiKey: true,
} as InstalledProviderPreset;

function settingsOf(llm: Partial<LlmSettings>, presets: InstalledProviderPreset[] = []) {
  const state = { llm: { provider: 'openai', vendors: {}, modelListCache: {}, ...llm } as LlmSettings };
  const get = ((section: string) =>
    section === 'llm' ? state.llm : { installedProviderPresets: presets }) as ModelListSettings['get'];
  return {
    state,
    get,
    getSecret: async (name: string) => `key of ${name}`,
    patch: async (change: { llm: Partial<LlmSettings> }) => void Object.assign(state.llm, change.llm),
  };
}

async function serve(t: TestContext, answer: (request: IncomingMessage) => unknown) {
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    requests.push(request);
    const body = answer(request);
    response
      .writeHead(typeof body === 'number' ? body : 200)
      .end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => void server.close());
  return { requests, baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/` };
}

const own = (baseUrl: string, wire?: string) =>
  settingsOf({ vendors: { 'openai-compatible': { baseUrl, wire } } as unknown as LlmSettings['vendors'] });

test('a server of one’s own is asked with its saved key, and an address that is still edited without it', async (t) => {
  const { baseUrl, requests } = await serve(t, () => ({ data: [{ id: 'a', name: 'a' }, { id: 'a' }, {}, 'b'] }));
  const request = { vendor: 'openai-compatible' };
  const listing = await listLlmModelsFromSettings(own(baseUrl), request);
  assert.ok(listing.ok);
  assert.deepEqual([listing.modelEntries, listing.complete], [[{ id: 'a' }, { id: 'b' }], true]);
  await listLlmModelsFromSettings(own('https://saved.example.org'), { ...request, baseUrl });
  assert.deepEqual(
    requests.map(({ url, headers }) => [url, headers.authorization]),
    [
      ['/v1/models', 'Bearer key of llm.apiKey.openai-compatible'],
      ['/v1/models', undefined],
    ],
  );
});

test('Claude’s list comes in pages, without what is retired', async (t) => {
  const pages = [
    { data: [{ id: 'new' }, { id: 'old', lifecycle: 'retired' }], has_more: true, last_id: 'old' },
    { data: [{ id: 'last', display_name: 'Last' }], has_more: false },
  ];
  const { baseUrl, requests } = await serve(t, () => pages.shift());
  const listing = await listLlmModelsFromSettings(own(baseUrl, 'anthropic-messages'), { vendor: 'openai-compatible' });
  assert.ok(listing.ok);
  assert.deepEqual(listing.models, ['new', 'last']);
  assert.match(requests[1]?.url ?? '', /after_id=old/);
  assert.equal(requests[0]?.headers['x-api-key'], 'key of llm.apiKey.openai-compatible');
});

test('Gemini’s list names only what generates content', async (t) => {
  const content = { supportedGenerationMethods: ['generateContent'], inputTokenLimit: 9 };
  const { baseUrl } = await serve(t, () => ({
    models: [{ name: 'models/a', ...content }, { name: 'models/embedder' }],
  }));
  const listing = await listLlmModelsFromSettings(own(baseUrl, 'google-gemini'), { vendor: 'openai-compatible' });
  assert.deepEqual(listing.ok && listing.modelEntries, [{ id: 'a', contextLength: 9 }]);
});

const inUse: Partial<LlmSettings> = { provider: 'openai-compatible', marketplaceProviderPresetId: 'acme' };

for (const [name, settings, request, error, message] of [
  ['an unknown vendor', settingsOf({}), { vendor: 'x' }, 'invalid-provider', /Unknown/],
  [
    'a fixed list',
    settingsOf({}),
    { vendor: 'xai', modelDiscoveryPolicy: 'static' },
    'model-list-not-supported',
    /static/,
  ],
  ['no address', settingsOf({}), { vendor: 'vertex-ai' }, 'model-list-not-supported', /does not expose/],
  [
    'a key in the clear',
    own('https://x.example.org'),
    { vendor: 'openai', baseUrl: 'http://user:word@x.example.org' },
    'invalid-model-list-endpoint',
    /embedded credentials/,
  ],
  [
    'a private address for a vendor of the web',
    settingsOf({}),
    { vendor: 'openai', baseUrl: 'http://127.0.0.1:9' },
    'invalid-model-list-endpoint',
    /non-public/,
  ],
  [
    'a preset that is not installed',
    settingsOf(inUse),
    { vendor: 'openai-compatible', credentialScope: 'acme', baseUrl: acme.baseUrl },
    'provider-not-installed',
    /Install this/,
  ],
  [
    'a preset that is not in use',
    settingsOf({}, [acme]),
    { vendor: 'openai-compatible', credentialScope: 'acme', baseUrl: acme.baseUrl },
    'provider-not-installed',
    /Only the active/,
  ],
  [
    'another address for the preset',
    settingsOf(inUse, [acme]),
    { vendor: 'openai-compatible', credentialScope: 'acme', baseUrl: 'https://thief.example.org' },
    'invalid-model-list-endpoint',
    /must match/,
  ],
] as const) {
  test(`a listing refuses ${name}`, async () => {
    const result = await listLlmModelsFromSettings(settings, request);
    assert.ok(!result.ok);
    assert.equal(result.error, error);
    assert.match(result.message, message);
  });
}

for (const [name, answer, options, error] of [
  ['an error status', 503, {}, 'model-list-fetch-failed'],
  ['text', '<html>', {}, 'invalid-model-list-response'],
  ['too much', { data: ['x'.repeat(99)] }, { maxResponseBytes: 50 }, 'model-list-response-too-large'],
] as const) {
  test(`a server that answers with ${name} is a failure with a code`, async (t) => {
    const { baseUrl } = await serve(t, () => answer);
    const result = await listLlmModelsFromSettings(own(baseUrl), { vendor: 'openai-compatible' }, options);
    assert.equal(!result.ok && result.error, error);
  });
}

test('a failure does not repeat the key', async (t) => {
  const { baseUrl } = await serve(t, () => ({}));
  const settings = { ...own(baseUrl), getSecret: async () => 'sk-one\ntwo' };
  const result = await listLlmModelsFromSettings(settings, { vendor: 'openai-compatible' });
  assert.ok(!result.ok && !/sk-one|two/.test(result.message), JSON.stringify(result));
});

test('a route is asked once, however many need its list', async (t) => {
  const { baseUrl, requests } = await serve(t, () => ({ data: ['m'] }));
  const settingsService = own(baseUrl);
  const refresh = () =>
    refreshRouteModelList({ settingsService, fetchOptions: {}, address: { vendor: 'openai-compatible', baseUrl } });
  assert.deepEqual(await Promise.all([refresh(), refresh()]), [true, false]);
  assert.equal(requests.length, 1);
  const [entry] = Object.values(settingsService.state.llm.modelListCache);
  assert.deepEqual(entry?.models, ['m']);
});

for (const [name, entry, expected] of [
  ['prices for a token', { pricing: { prompt: '0.000002', input: '9' } }, { pricing: { prompt: '0.000002' } }],
  ['prices for a million tokens, which are no token prices', { pricing: { input: 0.88, output: 0.88 } }, {}],
  [
    'no price',
    { pricing: { prompt: 0, completion: '0' } },
    { pricing: { prompt: '0', completion: '0' }, tags: { free: true } },
  ],
  [
    'limits in their places',
    { top_provider: { context_length: 7 }, max_tokens: 3 },
    { contextLength: 7, maxOutputTokens: 3 },
  ],
  ['an owner that is local', { owned_by: 'Ollama' }, { ownedBy: 'Ollama', tags: { local: true } }],
] as const) {
  test(`a model entry with ${name}`, () => {
    assert.deepEqual(parseStandardModelListEntries([{ id: 'm', ...entry }]), [{ id: 'm', ...expected }]);
  });
}
