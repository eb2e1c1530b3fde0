/*
 * Checks how providers are classified, how sizes are shortened, what a connection row says, and
 * which models the picker offers. The translator is a stub that returns keys and values, so
 * expectations name message keys instead of wording. Row cases come from one table and are merged
 * over a default view, while the picker test goes from settings through buildConnections to the
 * finished options.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SETTINGS } from '../../../../shared/app-settings.ts';
import { installModelCatalog } from '../../../../shared/models/catalog.ts';
import { llmModelListCacheKey } from '../../../../shared/models/model-list.ts';
import { subscriptionRuntimeDescriptor } from '../../../../shared/subscription-runtime-descriptors.ts';
import { isLoopbackHost, connectionKindOf } from '../blocks/connection-kind.ts';
import { connectionStateOf, connectionSublineOf, type ConnectionView } from './connection-status.ts';
import { buildConnections, type LlmConnection } from './connections.ts';
import { formatTokenCount } from './model-option-facts.tsx';
import { buildModelPickerOptions } from './model-picker-options.ts';
import { projectSubscriptionStatus, type SubscriptionProvider } from './subscription-status.ts';

// Installed before any test runs and without providers, so expectations do not depend on catalog
// data.
installModelCatalog({ schemaVersion: 1, providers: {} } as never);
/**
 * Appends the variables to the key, so a count of 2 reads "llmTab.connectionModelCount 2" and a
 * test sees both the message and its values.
 */
const t = (key: string, vars?: object) => [key, ...Object.values(vars ?? {})].join(' ');

test('providers are told apart by where they answer', () => {
  const kinds = ['codex', 'openai-compatible', 'ollama', 'claude', 'nobody'].map(connectionKindOf);
  assert.deepEqual(kinds, ['subscription', 'custom', 'local', 'api', 'api']);
  // Letter case and a trailing dot do not matter. The last three must fail: an octet above 255, a
  // shortened address, and one outside the 127 block.
  const hosts = ['127.0.0.1', '[::1]', 'LOCALHOST.', '127.0.0.256', '127.1', '128.0.0.1'];
  assert.deepEqual(hosts.map(isLoopbackHost), [true, true, true, false, false, false]);
});

test('sizes read short', () => {
  // Covers both sides of the thousand limit, plus 999999, which rounds up yet keeps the smaller
  // unit.
  const sizes = [999, 1000, 32_768, 128_000, 999_999, 1_048_576].map(formatTokenCount);
  assert.deepEqual(sizes, ['999', '1k', '32.8k', '128k', '1000k', '1M']);
});

/**
 * Sends the raw status through the real projection, so cases see the shape the app uses. The
 * case's fields are spread last and may replace the default capabilities.
 */
const plan = (id: string, status: object): SubscriptionProvider => ({
  descriptor: subscriptionRuntimeDescriptor(id)!,
  status: projectSubscriptionStatus({ status: { provider: id, capabilities: { chat: true }, ...status } as never }),
  refreshPending: false,
});
const api: LlmConnection = {
  id: 'x',
  label: 'X',
  apiVendorId: 'ollama',
  apiConfigured: true,
  modelListKey: 'ollama\nhttp://a\n',
};
const failed = { status: 'error' } as const;

// Each row holds a name, the changes to the default view, the expected state and the expected
// subline. A failed sync counts as connected once models are known, and a plan still being checked
// has no state yet.
for (const [name, view, state, subline] of [
  ['an API that lacks its key', { connection: { ...api, apiConfigured: false } }, 'needs-setup', ''],
  ['a silent server', { list: failed }, 'attention', 'http://a · llmTab.modelSyncFailed'],
  [
    'a silent server whose models are known',
    { list: { ...failed, options: ['m'] }, modelCount: 1 },
    'connected',
    'http://a · llmTab.modelSyncFailedUsingCache',
  ],
  [
    'models without a list',
    { connection: { ...api, modelListKey: undefined }, modelCount: 2 },
    'connected',
    'llmTab.connectionModelCount 2',
  ],
  [
    'a program that nobody found',
    { route: plan('codex', { runtime: 'not-configured', connection: 'unknown' }) },
    'needs-setup',
    'subscriptionProvidersSection.statusCliNotFound',
  ],
  [
    'a program that nobody chose',
    { route: plan('kimi-code', { runtime: 'not-configured', connection: 'unknown' }) },
    'needs-setup',
    'subscriptionProvidersSection.statusRuntimeNotConfigured',
  ],
  [
    'a plan that is being asked',
    { route: plan('codex', { runtime: 'checking', connection: 'unknown' }) },
    undefined,
    '',
  ],
  [
    'a code that was not typed yet',
    { route: plan('codex', { runtime: 'ready', connection: 'pending', pendingLogin: 'device-code' }) },
    'pending',
    'subscriptionProvidersSection.statusDeviceCodePending',
  ],
] as const) {
  test(`a row shows ${name}`, () => {
    // The case is spread last, so it names only what differs from a configured API with no list
    // and no models.
    const whole = { connection: api, route: undefined, list: undefined, modelCount: 0, ...view } as ConnectionView;
    assert.deepEqual([connectionStateOf(whole), connectionSublineOf(whole, t)], [state, subline]);
  });
}

test('the picker offers what can answer: connected providers, and plans that are signed in', () => {
  // The chosen model is deliberately absent from the list below, so it should still be offered,
  // but marked as unlisted.
  const ollama = { ...DEFAULT_SETTINGS.llm.vendors.openai!, baseUrl: 'http://o.test/v1', model: 'gone' };
  const settings = {
    ...DEFAULT_SETTINGS,
    llm: { ...DEFAULT_SETTINGS.llm, provider: 'ollama' as const, vendors: { ollama } },
  };
  // The key must be built from the same address as in the settings, or the list would not be found
  // for this connection. The blank option must not turn into a choice.
  const lists = {
    [llmModelListCacheKey('ollama', ollama.baseUrl)]: { status: 'ready', options: ['small', ' '] } as const,
  };
  const model = { id: 'gpt', displayName: 'GPT', isDefault: true };
  const connected = { runtime: 'ready', connection: 'connected' };
  // The second plan bypasses the projection to supply its models directly, one with a blank id.
  // The first expects no option although it is connected, the third expects a fixed default, and
  // the signed-out one is skipped.
  const subscriptions = [
    { ...plan('chatgpt-plan', connected) },
    { ...plan('claude-code', connected), status: { ...connected, models: [model, { ...model, id: ' ' }] } },
    { ...plan('kimi-code', connected) },
    { ...plan('codex', { runtime: 'ready', connection: 'signed-out' }) },
  ];
  const facts = { settings, lists, storedKeys: new Set<string>(), subscriptions };
  const options = buildModelPickerOptions({ connections: buildConnections(facts), t, ...facts });
  // The third element is true for either mark: "gone" gets it from unlisted, and the default of
  // kimi-code from fixed.
  assert.deepEqual(
    options.map(({ value, unlisted, fixed }) => [...JSON.parse(value), unlisted ?? fixed]),
    [
      ['ollama', 'gone', true],
      ['ollama', 'small', undefined],
      ['claude-code', '', undefined],
      ['claude-code', 'gpt', undefined],
      ['kimi-code', '', true],
    ],
  );
});
