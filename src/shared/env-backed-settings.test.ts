/*
 * Checks which raw environment texts force a setting, which value wins when several are present,
 * and how a received list of paths is filtered. Each case passes its own environment object, so
 * the variables of the process running the tests play no part. In the table, undefined in the last
 * column means that the setting is left alone, which differs from being forced to false.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  envForcedSettingsPaths,
  envForcedValueForSettingsPath,
  parseEnvForcedSettingsPaths,
  resolveEnvBackedBoolean,
  resolveEnvBackedNumber,
} from './env-backed-settings.ts';

// The rules differ in strictness: ' 1' does not switch the local API on, while ' Yes ' does switch
// the offline cache on. An empty text turns that cache off, but an absent variable decides
// nothing.
for (const [path, envVar, raw, forced] of [
  ['system.localApiServer', 'QOR_LOCAL_API', '1', true],
  ['system.localApiServer', 'QOR_LOCAL_API', ' 1', undefined],
  ['system.localApiServer', 'QOR_LOCAL_API', 'true', undefined],
  ['system.corpCaEnabled', 'QOR_SKIP_CORP_CA', '1', false],
  ['system.corpCaEnabled', 'QOR_SKIP_CORP_CA', '0', undefined],
  ['marketplace.updateCheckEnabled', 'QOR_MARKETPLACE_UPDATE_CHECK', 'FALSE', false],
  ['marketplace.updateCheckEnabled', 'QOR_MARKETPLACE_UPDATE_CHECK', '1', undefined],
  ['marketplace.updateCheckEnabled', 'QOR_MARKETPLACE_UPDATE_CHECK', ' 0', undefined],
  ['marketplace.offlineCacheEnabled', 'QOR_MARKETPLACE_USE_CACHE', ' Yes ', true],
  ['marketplace.offlineCacheEnabled', 'QOR_MARKETPLACE_USE_CACHE', '', false],
  ['marketplace.offlineCacheEnabled', 'QOR_MARKETPLACE_USE_CACHE', undefined, undefined],
  ['llm.modelCatalogRefresh', 'QOR_MODEL_CATALOG', '/a/file', 'off'],
  ['llm.modelCatalogRefresh', 'QOR_MODEL_CATALOG', '  ', undefined],
  ['system.corpCaCommonName', 'QOR_CORP_CA_CN', ' Our CA ', 'Our CA'],
  ['system.corpCaCommonName', 'QOR_CORP_CA_CN', 'a\nb', undefined],
  ['telemetry.sentryDsn', 'QOR_SENTRY_DSN', ' x ', 'x'],
  ['system.shutdownCleanupTimeoutMs', 'QOR_SHUTDOWN_CLEANUP_TIMEOUT_MS', '45000', 45_000],
  ['system.shutdownCleanupTimeoutMs', 'QOR_SHUTDOWN_CLEANUP_TIMEOUT_MS', 'abc', undefined],
] as const) {
  test(`${envVar} at ${JSON.stringify(raw)} forces ${String(forced)}`, () => {
    const environment = { [envVar]: raw };
    assert.equal(envForcedValueForSettingsPath(path, environment), forced);
    // The list must name just this path, or nothing when no value is forced, so a forced false has
    // to be listed too.
    assert.deepEqual(envForcedSettingsPaths(environment), forced === undefined ? [] : [path]);
  });
}

test('a forced value wins over the stored one, and that over the fallback', () => {
  assert.equal(resolveEnvBackedBoolean('system.corpCaEnabled', true, { QOR_SKIP_CORP_CA: '1' }), false);
  assert.equal(resolveEnvBackedBoolean('system.corpCaEnabled', false, {}), false);
  // A stored null counts as not set, and the fallback for booleans is true unless the caller gives
  // another.
  assert.equal(resolveEnvBackedBoolean('system.corpCaEnabled', null, {}), true);
  assert.equal(resolveEnvBackedNumber('system.shutdownCleanupTimeoutMs', undefined, {}), undefined);
  // The stored 5 wins over the fallback 7.
  assert.equal(resolveEnvBackedNumber('system.shutdownCleanupTimeoutMs', 5, {}, 7), 5);
});

test('a window keeps the paths that it knows', () => {
  assert.equal(parseEnvForcedSettingsPaths({}), null);
  // Entries that are no text or no known path are dropped without failing the list.
  assert.deepEqual(parseEnvForcedSettingsPaths(['system.localApiServer', 5, 'system.other']), [
    'system.localApiServer',
  ]);
});
