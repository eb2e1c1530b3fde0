import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startModelServer } from '../../../test/model-server/model-server.ts';
import { installModelCatalog, type ModelCatalog } from '../../shared/models/catalog.ts';
import type { LlmSettings } from '../../shared/models/llm-settings.ts';
import { freshVendorBlocks } from '../../shared/models/vendor-settings.ts';
import type { SubscriptionRuntimeSelection } from '../../shared/subscription-runtimes.ts';
import { type LoopProviderDeps, resolveLoopProvider } from './provider-loop.ts';
import type { LlmProvider, ProviderStreamEvent } from './provider.ts';

installModelCatalog({ schemaVersion: 1, providers: {} } as ModelCatalog);
for (const name of ['GOOGLE_CLOUD_PROJECT', 'GCLOUD_PROJECT']) delete process.env[name];

interface Stored {
  llm: Partial<LlmSettings>;
  presets?: { providerId: string; baseUrl: string; requiresApiKey?: boolean }[];
  secrets?: Record<string, string>;
}

function deps({ llm, presets = [], secrets = {} }: Stored): LoopProviderDeps {
  const fresh = {
    provider: 'openai',
    vendors: freshVendorBlocks(),
    fallbackChain: [],
    activeChatRuntime: { kind: 'api' },
  };
  const sections = { llm: { ...fresh, ...llm }, marketplace: { installedProviderPresets: presets } };
  return {
    settingsService: {
      get: (section: 'llm' | 'marketplace') => sections[section] as never,
      getSecret: async (key) => secrets[key] ?? null,
    },
  };
}

const block = (vendor: string, fields: object) =>
  ({
    [vendor]: { model: 'm', enableThinking: true, thinkingBudgetTokens: 8_000, ...fields },
  }) as LlmSettings['vendors'];
const throughPreset = (preset: object): Stored => ({
  llm: {
    provider: 'openai-compatible',
    marketplaceProviderPresetId: 'p',
    vendors: block('openai-compatible', { presetModels: { p: 'm' } }),
  },
  presets: [{ providerId: 'p', baseUrl: 'https://p.example/v1', ...preset }],
});
const openai = { vendors: block('openai', {}) };
const openaiKey = { 'llm.apiKey.openai': 'k' };

for (const [name, stored, builds] of [
  ['a key and a model', { llm: openai, secrets: openaiKey }, true],
  ['no key', { llm: openai }, false],
  ['no model', { llm: {}, secrets: openaiKey }, false],
  ['a retired provider', { llm: { ...openai, retiredProvider: 'copilot' }, secrets: openaiKey }, false],
  ['a server of the own, without a key', { llm: { provider: 'ollama', vendors: block('ollama', {}) } }, true],
  [
    'an endpoint without an address',
    { llm: { provider: 'openai-compatible', vendors: block('openai-compatible', {}) } },
    false,
  ],
  [
    'a cloud project instead of a key',
    { llm: { provider: 'vertex-ai', vendors: block('vertex-ai', { vertexProject: 'p' }) } },
    true,
  ],
  ['no cloud project', { llm: { provider: 'vertex-ai', vendors: block('vertex-ai', {}) } }, false],
  ['a preset that needs no key', throughPreset({ requiresApiKey: false }), true],
  ['a preset that needs no key but has no address', throughPreset({ requiresApiKey: false, baseUrl: ' ' }), false],
  ['a preset without its key', throughPreset({}), false],
  ['a preset with its key', { ...throughPreset({}), secrets: { 'llm.marketplaceProvider.p.apiKey': 'k' } }, true],
  ['a preset that was removed', { ...throughPreset({ requiresApiKey: false }), presets: [] }, false],
] as [string, Stored, boolean][]) {
  test(`${name} ${builds ? 'leads' : 'does not lead'} to a provider`, async () => {
    assert.equal((await resolveLoopProvider(deps(stored))) !== null, builds);
  });
}

test('the chain takes the addresses of its own vendors, and no custom endpoint beside a preset', async () => {
  const fallbackChain = [
    { provider: 'claude', model: 'c' },
    { provider: 'openai-compatible', model: 'x' },
    { provider: 'gemini', model: '' },
  ] satisfies LlmSettings['fallbackChain'];
  const vendors = { ...openai.vendors, ...block('claude', { baseUrl: 'https://c.example' }) };
  const direct = deps({ llm: { vendors, fallbackChain }, secrets: openaiKey });
  assert.deepEqual((await resolveLoopProvider(direct))?.chain, [
    { provider: 'claude', model: 'c', baseUrl: 'https://c.example' },
    { provider: 'openai-compatible', model: 'x', wire: 'openai-chat' },
  ]);
  assert.deepEqual((await resolveLoopProvider(direct, { fallbackEnabled: false }))?.chain, []);
  const stored = throughPreset({ requiresApiKey: false });
  const preset = await resolveLoopProvider(deps({ ...stored, llm: { ...stored.llm, fallbackChain } }));
  assert.deepEqual(
    preset?.chain.map(({ provider }) => provider),
    ['claude'],
  );
});

test('from the settings to an answer, without any key', async () => {
  await using server = await startModelServer({ script: { text: ['Hel', 'lo'] } });
  const baseUrl = server.baseUrl('openai-chat');
  const provider = await resolveLoopProvider(
    deps({ llm: { provider: 'ollama', vendors: block('ollama', { baseUrl }) } }),
  );
  const events: ProviderStreamEvent[] = [];
  for await (const event of provider!.streamTurn({
    systemPrompt: '',
    messages: [{ role: 'user', content: 'hi' }],
    model: 'm',
  })) {
    events.push(event);
  }
  assert.deepEqual(
    events.map((event) => event.type),
    ['text_delta', 'text_delta', 'message_complete'],
  );
  assert.equal(server.requests[0]?.headers.authorization, undefined);
});

test('a subscription serves only what was asked of it', async () => {
  const configured = { kind: 'subscription', provider: 'codex', model: 'a' } as const;
  const asked: unknown[] = [];
  const resolve = (runtime: SubscriptionRuntimeSelection, modelOverride?: string) =>
    resolveLoopProvider({
      ...deps({ llm: { activeChatRuntime: configured } }),
      modelOverride,
      subscriptionProviderFactory: (selection, fallback) => {
        asked.push([selection.model, fallback?.model]);
        return { vendor: 'openai', subscriptionRuntime: runtime } as LlmProvider;
      },
    });
  assert.ok(await resolve(configured));
  assert.ok(await resolve({ ...configured, model: 'b' }, 'b'));
  assert.equal(await resolve({ ...configured, model: 'other' }), null);
  assert.deepEqual(asked, [
    ['a', undefined],
    ['b', 'a'],
    ['a', undefined],
  ]);
  assert.equal(await resolveLoopProvider(deps({ llm: { activeChatRuntime: configured } })), null);
});
