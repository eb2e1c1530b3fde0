/*
 * Runs loadSettings against a real settings file in a temporary folder and checks what comes back:
 * the settings, whether the file is to be written again, and any failure. The tests share one
 * path, and each load overwrites it first, so no test depends on what an earlier one left there.
 * Two of them feed the result of one load into a second, which shows that migrations run once and
 * then leave the settings alone.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { DEFAULT_SETTINGS } from '../../shared/app-settings.ts';
import { loadSettings } from './load-settings.ts';
import { FIXED_MIGRATIONS } from './migrations.ts';

const folder = mkdtempSync(join(tmpdir(), 'qor-settings-'));
after(() => rmSync(folder, { recursive: true, force: true }));
const path = join(folder, 'settings.json');

/**
 * A string is written as it stands, so a test can supply empty or broken JSON; anything else is
 * serialized first.
 */
function load(content: unknown, systemLocale = 'en') {
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  return loadSettings(path, { systemLocale, appVersion: '0.1.0' });
}

/**
 * With the fixed migrations already marked, a load of this has nothing to migrate, so writeBack
 * can stay false.
 */
const current = { ...DEFAULT_SETTINGS, appliedMigrations: FIXED_MIGRATIONS };

for (const [name, content] of [
  ['an empty file', ''],
  ['an empty record', {}],
  ['only the permission that a new home is given', { permissions: { blockReadsOutsideWorkingDirectories: true } }],
  ['a list', []],
] as const) {
  test(`${name} is a fresh start in the system's language, without migrations`, () => {
    const { settings, writeBack, failure } = load(content, 'ko-KR');
    assert.deepEqual([settings.appearance.language, writeBack, failure], ['ko', false, undefined]);
    assert.deepEqual(settings.appliedMigrations, FIXED_MIGRATIONS);
    // A system locale that is not supported ends in English.
    assert.equal(load(content, 'fr').settings.appearance.language, 'en');
  });
}

test('settings that were saved come back the same, and the file is left alone', () => {
  const { settings, writeBack } = load(current);
  assert.deepEqual(settings, current);
  assert.equal(writeBack, false);
});

test('a damaged file gives the defaults, says so, and is not touched', () => {
  const { settings, failure, writeBack } = load('{"appearance": {', 'ko');
  // The system language is Korean here, yet the result is English: the failure path builds its
  // defaults without the system locale.
  assert.deepEqual([settings.appearance.language, writeBack], ['en', false]);
  assert.equal((failure as { code?: string }).code, 'settings-unreadable');
  assert.equal(readFileSync(path, 'utf8'), '{"appearance": {');
});

test('a provider setting that cannot be guessed stops the start', () => {
  assert.throws(() => load({ llm: { vendors: { 'openai-compatible': { wire: 'smoke' } } } }), {
    name: 'LlmProviderSettingsError',
    field: 'llm.vendors.openai-compatible.wire',
  });
});

test('old content is brought up to date once', () => {
  // Only the openai limit goes: it equals the default and lacks the mark of a user's choice, which
  // claude has.
  const vendors = {
    openai: { model: 'a', outputTokenLimit: 32_000 },
    claude: { model: 'b', outputTokenLimit: 32_000, outputTokenLimitSetByUser: true },
    nebius: { baseUrl: 'https://api.studio.nebius.ai/v1' },
  };
  const cached = { vendor: 'ollama', endpoint: 'http://127.0.0.1/v1/models', models: ['a'] };
  const old = {
    llm: { provider: 'copilot', vendors, modelListCache: { x: cached } },
    appearance: { schemaVersion: 2, bundleId: 'gallery', darkScheme: 'nord', language: 'ko' },
  };
  const { settings, writeBack } = load(old);
  const { llm, appearance, features } = settings;
  assert.equal(writeBack, true);
  assert.deepEqual([llm.provider, llm.retiredProvider, llm.modelListCache], ['openai', 'copilot', {}]);
  assert.deepEqual(
    [llm.vendors.openai?.outputTokenLimit, llm.vendors.claude?.outputTokenLimit, llm.vendors.nebius?.baseUrl],
    [undefined, 32_000, 'https://api.tokenfactory.nebius.com/v1'],
  );
  assert.deepEqual([appearance.mode, appearance.darkScheme, appearance.language], ['light', 'github-dark', 'ko']);
  assert.equal(features.onboardingCompleted, true);

  // The first result now carries the migration identifiers, so a second load finds nothing due.
  const again = load(settings);
  assert.equal(again.writeBack, false);
  assert.deepEqual(again.settings, settings);
});

test('a preset’s default model stops being a choice, once', () => {
  const installedProviderPresets = [
    { providerId: 'acme', baseUrl: 'https://acme.example/v1', defaultModel: 'm1', modelOptions: ['m1'] },
  ];
  const choosing = (model: string, appliedMigrations: readonly string[]) => ({
    ...current,
    appliedMigrations,
    marketplace: { ...current.marketplace, installedProviderPresets },
    llm: { ...current.llm, vendors: { 'openai-compatible': { wire: 'openai-chat', presetModels: { acme: model } } } },
  });
  const chosen = ({ settings }: ReturnType<typeof load>) =>
    settings.llm.vendors['openai-compatible']?.presetModels?.acme;
  // FIXED_MIGRATIONS holds no identifier for a preset, so acme is still due: its choice m1 equals
  // the default m1 and becomes empty.
  const first = load(choosing('m1', FIXED_MIGRATIONS));
  assert.deepEqual([chosen(first), first.writeBack], ['', true]);
  // The list from the first load names acme, so the same m1 now counts as a real choice and stays.
  assert.equal(chosen(load(choosing('m1', first.settings.appliedMigrations))), 'm1');
});
