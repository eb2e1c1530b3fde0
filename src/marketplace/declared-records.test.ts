/*
 * Feeds declared hosts, provider presets and messaging connections straight to their parsers, with
 * no state shared between tests. A refused host list throws, so those cases match the message; a
 * refused preset or connection comes back as undefined. The two tables make one test per row, each
 * row changing one thing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeDomainEntries } from './host-allow-list.ts';
import { parseMessagingConnection } from './messaging-connection.ts';
import { normalizeInstalledProviderPresets, parseProviderPreset } from './provider-preset.ts';

// The pattern shows which check fired, as they run in a fixed order. 'co.uk' has a dot, so the
// suffix list has to stop it; 'localhost' falls to the dot check because loopback is not allowed
// by default.
for (const [entry, reason] of [
  ['*.a.example', /wildcard/],
  ['https://a.example/', /must be a hostname/],
  ['co.uk', /public-suffix/],
  ['intranet', /at least one dot/],
  ['xn--pypal-4ve.example', /homoglyph/],
  ['localhost', /at least one dot/],
] as const) {
  test(`a package may not ask for the host ${entry}`, () =>
    assert.throws(() => normalizeDomainEntries([entry]), reason));
}

test('hosts count once, whatever their letters, and only so many of them', () => {
  const hosts = Array.from({ length: 16 }, (_, index) => `h${index}.example`);
  // 'H0.Example' becomes h0.example, which is in the set already, and the blank is skipped, so 18
  // entries leave 16.
  assert.deepEqual(normalizeDomainEntries([...hosts, 'H0.Example', ' ']), hosts);
  assert.throws(() => normalizeDomainEntries([...hosts, 'one.more']), /at most 16 entries permitted \(got 17\)/);
  assert.deepEqual(normalizeDomainEntries(['localhost'], { allowLoopback: true }), ['localhost']);
});

test('a provider preset is read in any spelling and stays the same when it is read again', () => {
  const declared = {
    base_url: 'https://api.a.example/v1/',
    models: ['a', 'b', 'a'],
    defaultModel: 'c',
    requiresApiKey: 'no',
    trust: { credentialUse: 'sometimes', credential_use: 'required', data_policy: 'local-only' },
    capabilities: { vision: true, tool_calls: false },
  };
  const preset = parseProviderPreset('my-provider', declared);
  // The default 'c' is missing from the models and is put first, and the second 'a' goes. The
  // unusable credentialUse hides the valid credential_use, so trust keeps dataPolicy alone.
  assert.deepEqual(preset, {
    label: 'My Provider',
    baseUrl: 'https://api.a.example/v1',
    defaultModel: 'c',
    modelOptions: ['c', 'a', 'b'],
    requiresApiKey: true,
    capabilities: { vision: true, toolCalls: false },
    trust: { dataPolicy: 'local-only' },
  });
  const installed = [{ providerId: 'my-provider', ...preset }];
  assert.deepEqual(normalizeInstalledProviderPresets([...installed, ...installed, { providerId: 'x' }]), installed);
});

for (const [name, change] of [
  ['without a model', { models: undefined }],
  ['that would send its key in the clear', { baseUrl: 'http://api.a.example' }],
  ['with a sign-in in its address', { baseUrl: 'https://u:p@api.a.example' }],
] as const) {
  test(`a provider preset ${name} is refused`, () => {
    // The change is spread last, so even models: undefined replaces the valid list.
    assert.equal(parseProviderPreset('p', { baseUrl: 'https://api.a.example', models: ['a'], ...change }), undefined);
  });
}

test('a messaging connection says whom it reaches, or it is refused', () => {
  const connection = {
    label: 'Chat',
    summary: 'Talk to Qor from your phone.',
    pairing: 'owner-code',
    credentials: [{ key: 'botToken', label: 'Bot token' }],
  };
  const parse = (more: object) => parseMessagingConnection('chat', { ...connection, ...more });
  assert.deepEqual(parse({ egress: ['Api.Chat.example'] })?.egress, ['api.chat.example']);
  assert.deepEqual(parse({})?.credentials, [{ key: 'botToken', label: 'Bot token', secret: true }]);
  // The wildcard makes the host list throw, which the parser turns into a refusal.
  assert.equal(parse({ egress: ['*.chat.example'] }), undefined);
  assert.equal(parse({ network: {} }), undefined);
});
