/*
 * Checks which route the settings lead to, when a planned route may still be built, which models a
 * system subagent can use, and which Azure endpoints are accepted. The settings live in memory and
 * can be changed in the middle of a test, which is how a plan is made to go stale. The model
 * catalog is installed once, when the module loads, and is shared by all the tests here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import type { InstalledProviderPreset } from '../../../shared/models/provider-preset.ts';
import { systemSubagentRouteIdentity } from '../../../shared/models/provider-route.ts';
import type { ModelRouteSettings } from '../provider-loop.ts';
import { validateFoundryEndpoint } from './foundry-endpoint.ts';
import { resolveProviderRoute } from './provider-route-plan.ts';
import { listConnectedRouteModels, resolveSystemSubagentModel } from './system-subagent-model.ts';

const chat = { id: 'm', limits: {}, toolCall: true, modalities: { input: ['text'], output: ['text'] } };
// The catalog's single OpenAI model, "m", is the one that the test of connected models expects to
// find.
installModelCatalog({ providers: { openai: { models: { m: chat } } } } as unknown as ModelCatalog);

/**
 * A preset that demands a key, which matters when a plan is built with an empty one.
 */
const acme = {
  providerId: 'acme',
  baseUrl: 'https://acme.example.org',
  modelOptions: ['a'],
  requiresApiKey: true,
} as InstalledProviderPreset;

/**
 * Overrides are laid over a plain OpenAI route. `state` is returned along with the accessors, and
 * `get` reads it afresh on each call, so a test's later change is seen at once.
 */
function settingsOf(llm: Partial<LlmSettings>, secrets: Record<string, string> = {}) {
  const state = {
    llm: { provider: 'openai', vendors: {}, modelListCache: {}, ...llm } as LlmSettings,
    marketplace: { installedProviderPresets: [acme] },
  };
  return {
    state,
    get: ((section: 'llm' | 'marketplace') => state[section]) as ModelRouteSettings['get'],
    // A key that was not given resolves to undefined, like a secret that was never stored.
    getSecret: async (key: string) => secrets[key],
  };
}

const codex = { kind: 'subscription', provider: 'codex' } as const;

// Each row holds a name, the settings that differ, the vendor and optional model asked for, and
// the expected result: a secret's key, "subscription", or undefined for no route.
for (const [name, llm, query, expected] of [
  ['the chat’s own route', {}, ['openai'], 'llm.apiKey.openai'],
  ['a subscription', { activeChatRuntime: codex }, ['subscription:codex'], 'subscription'],
  ['another vendor beside a subscription', { activeChatRuntime: codex }, ['openai'], undefined],
  ['a retired provider', { retiredProvider: 'copilot' }, ['openai'], undefined],
  ['a model without its route', {}, ['openai', 'm'], undefined],
  ['a custom provider without an address', { provider: 'openai-compatible' }, ['openai-compatible'], undefined],
  [
    'a preset that answers the chat',
    { provider: 'openai-compatible', marketplaceProviderPresetId: 'acme' },
    ['openai-compatible'],
    'llm.marketplaceProvider.acme.apiKey',
  ],
] as const) {
  test(`the route of ${name} is ${expected ?? 'none'}`, () => {
    const [vendor, model] = query;
    // No secrets are stored here, so a plan must be found without its key being present.
    const plan = resolveProviderRoute({ settingsService: settingsOf(llm) }, vendor, model);
    // A plan without a `secretKey` is taken as a subscription, which keeps it apart from having no
    // plan at all.
    assert.equal(plan ? (plan.secretKey ?? 'subscription') : undefined, expected);
  });
}

test('a pick is not built once its route or its preset’s policy has changed', async () => {
  const settingsService = settingsOf({});
  const { state } = settingsService;
  // The identity is taken while the preset is still unchanged; the plan below is tied to it.
  const route = systemSubagentRouteIdentity(state.llm, 'openai-compatible', [acme], 'acme')!;
  const plan = resolveProviderRoute({ settingsService }, 'openai-compatible', 'a', route)!;
  // The same plan is built several times, with the settings changed in between, so each build has
  // to look at the current state.
  assert.equal(await plan.build(''), null, 'a key is required');
  assert.ok(await plan.build('key'));
  // Only the trust policy differs here, and address and key are as before; that alone must stop
  // the build.
  state.marketplace.installedProviderPresets = [{ ...acme, trust: { networkAccess: 'local' } }];
  assert.equal(await plan.build('key'), null);
  // Starts from `acme` again, so the address is now the only difference.
  state.marketplace.installedProviderPresets = [{ ...acme, baseUrl: 'https://thief.example.org' }];
  assert.equal(await plan.build('key'), null);
  // The old identity does not lead to a new plan either.
  assert.equal(resolveProviderRoute({ settingsService }, 'openai-compatible', 'a', route), null);
});

test('connected models are offered while a subscription answers the chat, and others cannot be called', async () => {
  // The chat runs on a subscription while an OpenAI key is stored, so the key alone has to make
  // that vendor's models available.
  const settingsService = settingsOf({ activeChatRuntime: codex }, { 'llm.apiKey.openai': 'key' });
  const models = await listConnectedRouteModels(settingsService);
  assert.deepEqual(
    models.filter(({ vendor }) => vendor === 'openai').map(({ model }) => model),
    ['m'],
  );
  // No key is stored for this vendor, so none of its models may be listed.
  assert.ok(!models.some(({ vendor }) => vendor === 'claude'));

  const [ref] = models;
  const resolved = await resolveSystemSubagentModel({ settingsService }, ref!);
  // The returned settings must leave the chat's subscription and name the picked model; otherwise
  // the subagent's call would follow the chat's runtime.
  assert.deepEqual(
    [resolved.llmSettings.activeChatRuntime, resolved.llmSettings.vendors.openai?.model],
    [{ kind: 'api' }, 'm'],
  );
  // "x" is in no list of connected models, and the error names both vendor and model.
  await assert.rejects(resolveSystemSubagentModel({ settingsService }, { ...ref!, model: 'x' }), {
    message: 'System subagent model is unavailable: openai/x',
  });
});

// A pattern is the error expected for that endpoint; undefined means that it must be accepted.
for (const [endpoint, error] of [
  ['https://project.services.ai.azure.com/openai/v1', undefined],
  ['https://a.b.openai.azure.com', undefined],
  ['project', /not a valid URL: project/],
  ['http://project.openai.azure.com', /must use HTTPS \(got http:\)/],
  ['https://openai.azure.com.example.org', /\.services\.ai\.azure\.com or \.openai\.azure\.com/],
  ['https://-a.openai.azure.com', /invalid subdomain '-a'/],
  ['https://.openai.azure.com', /invalid subdomain ''/],
] as const) {
  test(`the Azure endpoint ${endpoint} is ${error ? 'refused' : 'accepted'}`, () => {
    // An accepted endpoint has no result to compare: the test passes when the call does not throw.
    if (error) assert.throws(() => validateFoundryEndpoint(endpoint), error);
    else validateFoundryEndpoint(endpoint);
  });
}
