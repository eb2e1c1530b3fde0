/*
 * Checks how a stored vendor block is turned into a complete one, and how endpoints and vendor
 * names are judged. A table drives the block cases: each row is stored under its vendor, read
 * through getLlmVendorSettings and compared strictly, so a member left in place as undefined fails
 * too. The other tests cover a refused wire, the endpoint signature and the vendor lookups.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LlmProviderSettingsError } from './llm-settings.ts';
import { getLlmVendorSettings, llmImageInputKey, llmRouteBaseUrlSignature } from './vendor-settings.ts';
import { VENDOR_PRESETS } from './vendor-presets.ts';
import { catalogProviderIds, isLLMVendor, isMarketplaceEligibleLLMVendor, LLM_VENDORS } from './vendors.ts';

const defaults = { model: '', enableThinking: true, thinkingBudgetTokens: 8000 };

/**
 * Both padded parts are trimmed and the scope goes first, so this is '["p","m"]', the one key that
 * the last row keeps.
 */
const imageKey = llmImageInputKey(' m ', ' p ');

for (const [name, vendor, stored, expected] of [
  ['a vendor without a block', 'claude', undefined, defaults],
  [
    'the address of a preset',
    'ollama',
    { model: 'a' },
    { ...defaults, model: 'a', baseUrl: VENDOR_PRESETS.ollama.baseUrl },
  ],
  ['an emptied address', 'openai', { baseUrl: ' ' }, defaults],
  ['a wire that is not its own', 'claude', { wire: 'openai-chat', presetModels: { a: 'b' } }, defaults],
  [
    'the custom provider',
    'openai-compatible',
    { presetModels: { ' acme ': ' m ', blank: ' ', number: 1 }, own: 'kept' },
    { ...defaults, wire: 'openai-chat', presetModels: { acme: 'm' }, own: 'kept' },
  ],
  ['a mark without a limit', 'openai', { outputTokenLimit: 0, outputTokenLimitSetByUser: true }, defaults],
  [
    'limits',
    'openai',
    { outputTokenLimit: 9, outputTokenLimitSetByUser: true, contextWindow: 1.5, thinkingBudgetTokens: -1 },
    { ...defaults, outputTokenLimit: 9, outputTokenLimitSetByUser: true },
  ],
  ['a catalogue name without a provider', 'openai', { catalogModel: '/m' }, defaults],
  ['a catalogue name', 'openai', { catalogModel: ' a/b/c ' }, { ...defaults, catalogModel: 'a/b/c' }],
  [
    'image settings under keys of any form',
    'openai',
    { imageInput: { [imageKey]: false, '["p", "m"]': true, '["",""]': true, m: true, '["","m"]': 'yes' } },
    { ...defaults, imageInput: { '["p","m"]': false } },
  ],
] as const) {
  test(`getLlmVendorSettings makes whole ${name}`, () => {
    // Without a stored block the whole vendors argument is undefined, so the first row also covers
    // settings that have no vendors section.
    assert.deepEqual(getLlmVendorSettings(stored && { [vendor]: stored }, vendor), expected);
  });
}

test('an unknown wire is refused with the setting at fault', () => {
  assert.throws(
    () => getLlmVendorSettings({ 'openai-compatible': { wire: 'smoke' } }, 'openai-compatible'),
    (error) => error instanceof LlmProviderSettingsError && error.field === 'llm.vendors.openai-compatible.wire',
  );
});

test('the signature of endpoints changes with an address, not with its order', () => {
  const [a, b] = [{ baseUrl: 'https://a' }, { baseUrl: 'https://b ' }];
  const signature = (vendors: object, presetId?: string) =>
    llmRouteBaseUrlSignature({ vendors: vendors as never, marketplaceProviderPresetId: presetId }, [
      { providerId: 'acme', baseUrl: 'https://acme' },
    ]);
  // groq repeats the address of openai and repeated addresses count once; sorting takes care of
  // the different order.
  assert.equal(signature({ openai: a, xai: b }), signature({ xai: b, openai: a, groq: a }));
  // The vendors are the same, but the chosen preset adds its own address.
  assert.notEqual(signature({ openai: a }), signature({ openai: a }, 'acme'));
});

test('vendor questions take any value', () => {
  assert.equal(LLM_VENDORS.length, 40);
  // Inherited names such as constructor must not pass for table keys.
  assert.equal(isLLMVendor('constructor'), false);
  // openrouter is part of a new installation, which rules it out; deepseek is not.
  assert.equal(isMarketplaceEligibleLLMVendor('openrouter'), false);
  assert.equal(isMarketplaceEligibleLLMVendor('deepseek'), true);
  // vertex-ai brings two catalogue providers, while qwen and qwen-code share one that counts once.
  assert.equal(catalogProviderIds().length, 29);
});
