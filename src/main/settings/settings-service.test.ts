/*
 * Checks the real settings service against files in temporary folders: what holds at once, what is
 * saved, and what comes back when a save or the deletion of a key fails. Each test opens its own
 * folder and starts one or two services over it, the second one playing a restart or another
 * process. Between the calls some tests damage, cut or put back a file by hand. Where a promise is
 * left unawaited at first, the test looks at the state before the save has finished, so the order
 * of those lines matters.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { providerPresetSecretKey } from '../../shared/models/provider-preset.ts';
import { setQorHomeConfigurationRefusedAtBoot } from '../home/home-refusal.ts';
import type { SecretEncryption } from '../secrets/secret-encryption.ts';
import { readSettingsDocument, withSettingsFileLock, writeSettingsFile } from './settings-file.ts';
import { testEncryption } from './settings-service.fixture.ts';
import { SettingsService } from './settings-service.ts';

/**
 * The folder goes after the test, also when the test failed. The services from `start` share its
 * files, but each loads them for itself.
 */
function openHome(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'qor-settings-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const settingsPath = join(home, 'settings.json');
  return {
    settingsPath,
    // `changes` replaces single members of the test encryption, for example to make it unavailable
    // halfway through a test.
    start: (changes: Partial<SecretEncryption> = {}) =>
      new SettingsService({
        userDataPath: home,
        encryption: { ...testEncryption, ...changes },
        appVersion: '0.1.0',
        systemLocale: 'en',
      }),
    onDisk: () => JSON.parse(readFileSync(settingsPath, 'utf8')),
  };
}

test('a change holds at once, is told to its listeners and survives a restart', async (t) => {
  const { start } = openHome(t);
  const service = start();
  const heard: string[] = [];
  // Registered before the others, so an error that got through would keep the next listener of the
  // same section from being called.
  service.onChanged('appearance', () => {
    throw new Error('a broken listener');
  });
  for (const section of ['appearance', 'features', 'chat'] as const) {
    service.onChanged(section, () => heard.push(section));
  }
  // Not awaited yet, as the next line looks at what holds before the save is done. `chat` carries
  // no change, so its listener has to stay silent.
  const saved = service.patch({ appearance: { zoomLevel: 2 }, features: { shellEgressAsk: false }, chat: {} });
  assert.deepEqual([service.get('appearance').zoomLevel, heard], [2, ['appearance']]);
  assert.equal((await saved).appearance.zoomLevel, 2);
  assert.deepEqual(heard, ['appearance', 'features']);
  assert.deepEqual(start().getAll(), service.getAll());
});

test('the permission settings in the same file outlive any number of saves, also simultaneous ones', async (t) => {
  const { start, settingsPath, onDisk } = openHome(t);
  const service = start();
  // Plays the permission settings: it reads, changes and writes within one hold of the lock. If it
  // read before taking the lock, minutes saved in between would be overwritten with the old
  // document.
  const grant = (directory: string) =>
    withSettingsFileLock(settingsPath, async () => {
      const document = readSettingsDocument(settingsPath) ?? {};
      const permissions = (document.permissions ?? {}) as { additionalDirectories?: string[] };
      const additionalDirectories = [...(permissions.additionalDirectories ?? []), directory];
      const changed = { ...document, permissions: { ...permissions, additionalDirectories } };
      await writeSettingsFile(settingsPath, JSON.stringify(changed));
    });
  const minutes = (ownerAwayAutoSkipMinutes: number) => service.patch({ permissions: { ownerAwayAutoSkipMinutes } });
  // Five changes start without waiting for one another. Both directories and the last number of
  // minutes, 3, must be there in the end, so each writer has to keep the members of the other.
  await Promise.all([minutes(1), grant('/a'), minutes(2), grant('/b'), minutes(3)]);
  assert.deepEqual(onDisk().permissions, { additionalDirectories: ['/a', '/b'], ownerAwayAutoSkipMinutes: 3 });
});

test('a save that fails puts everybody back to what is on disk', async (t) => {
  const { start, settingsPath } = openHome(t);
  const service = start();
  await service.patch({ documents: { openMode: 'link' } });
  const heard: string[] = [];
  service.onChanged('documents', () => heard.push(service.get('documents').openMode));
  writeFileSync(settingsPath, 'not json');
  // Both saves start before either has failed. The second one changes no value and is refused all
  // the same.
  const refused = [service.patch({ documents: { openMode: 'direct' } }), service.patch({ webView: {} })];
  for (const save of refused) await assert.rejects(save, { code: 'settings-unreadable' });
  // `direct` was told at once and `link` when the failed save was taken back. There is no third
  // entry, so the other refusal did not tell the listeners again.
  assert.deepEqual(heard, ['direct', 'link']);
  assert.equal(readFileSync(settingsPath, 'utf8'), 'not json');
});

test('defaults that stand in for a damaged file never replace it, and give way when it is repaired', async (t) => {
  const { start, settingsPath, onDisk } = openHome(t);
  // The closing brace is missing, so the text cannot be parsed although the prompt is plain to see
  // in it.
  writeFileSync(settingsPath, '{"chat": {"systemPrompt": "mine"}');
  const service = start();
  await assert.rejects(service.patch({ appearance: { zoomLevel: 1 } }), { code: 'settings-unreadable' });
  assert.deepEqual([service.get('appearance').zoomLevel, service.isUnreadable], [0, true]);
  assert.equal(readFileSync(settingsPath, 'utf8'), '{"chat": {"systemPrompt": "mine"}');
  // The same service goes on after the repair. The prompt must then come from the file and not
  // from the defaults that the service held until now.
  writeFileSync(settingsPath, '{"chat": {"systemPrompt": "mine"}}');
  await service.patch({ appearance: { zoomLevel: 1 } });
  assert.deepEqual([onDisk().chat.systemPrompt, onDisk().appearance.zoomLevel], ['mine', 1]);
  assert.equal(service.isUnreadable, false);
});

test('a home whose configuration may not be written keeps its settings as they are', async (t) => {
  const { start, settingsPath } = openHome(t);
  const service = start();
  // Set after the start, because the refusal is looked up whenever the lock is asked for. That
  // happens before the lock is taken, which would already create the file; hence the check that
  // none exists.
  setQorHomeConfigurationRefusedAtBoot(dirname(settingsPath));
  await assert.rejects(service.patch({ appearance: { zoomLevel: 1 } }), { code: 'home-folder-refused' });
  assert.deepEqual([service.get('appearance').zoomLevel, existsSync(settingsPath)], [0, false]);
});

/**
 * The host follows the id unless one is given: `preset('acme', 'elsewhere')` is the same preset at
 * another origin.
 */
const preset = (providerId: string, host = providerId) => ({
  providerId,
  label: providerId,
  baseUrl: `https://${host}.example/v1`,
  defaultModel: 'm',
  modelOptions: ['m'],
  requiresApiKey: true,
});
const key = providerPresetSecretKey('acme');

// A key belongs to the origin of the base URL, not to the whole of it. Going from `v1` to `v2` on
// one host leaves the origin equal, so the key stays; a preset that is missing afterwards has no
// origin and counts as changed.
for (const [name, presets, expected] of [
  ['is removed', [preset('other')], null],
  ['moves to another host', [preset('acme', 'elsewhere')], null],
  ['gets another path', [{ ...preset('acme'), baseUrl: 'https://acme.example/v2' }], 'secret'],
] as const) {
  test(`a provider preset ${name}: its key ${expected ? 'stays' : 'goes'}`, async (t) => {
    const { start, settingsPath } = openHome(t);
    const service = start();
    await service.replaceMarketplaceProviderPresets([preset('acme')]);
    await service.setSecret(key, 'secret');
    await service.patch({ llm: { provider: 'openai-compatible', marketplaceProviderPresetId: 'acme' } });
    const { llm } = await service.replaceMarketplaceProviderPresets(presets);
    // Without its preset the chosen provider falls back to `openai`. After a move the chosen id
    // still names an installed preset, so the choice stays.
    assert.equal(llm.provider, name === 'is removed' ? 'openai' : 'openai-compatible');
    assert.equal(await service.getSecret(key), expected);
    const text = readFileSync(settingsPath, 'utf8');
    // Once the key is deleted the note about it has to be gone as well, and the value of the key
    // must not stand in the settings.
    assert.equal(text.includes('secretsToDelete') || text.includes('"secret"'), false);
  });
}

test('a key that cannot be deleted brings its preset back', async (t) => {
  let canEncrypt = true;
  const service = openHome(t).start({ isAsyncEncryptionAvailable: async () => canEncrypt });
  await service.replaceMarketplaceProviderPresets([preset('acme'), preset('other')]);
  await service.setSecret(key, 'secret');
  // The closure reads the variable at each call, so the service that is already running loses its
  // encryption here.
  canEncrypt = false;
  await assert.rejects(service.uninstallMarketplaceProviderPreset('acme'), { code: 'secret-encryption-unavailable' });
  canEncrypt = true;
  assert.deepEqual(
    service.get('marketplace').installedProviderPresets.map(({ providerId }) => providerId),
    ['acme', 'other'],
  );
  assert.equal(await service.getSecret(key), 'secret');
});

test('a key that was entered while its preset was replaced is not deleted with the old one', async (t) => {
  const service = openHome(t).start();
  await service.replaceMarketplaceProviderPresets([preset('acme')]);
  await service.setSecret(key, 'old');
  const replaced = service.replaceMarketplaceProviderPresets([preset('acme', 'elsewhere')]);
  // Withheld already while the replacement is under way; otherwise the old key could go to the new
  // host in the meantime.
  assert.equal(await service.getSecret(key), null);
  // The new value is set while the old one is still to be deleted. Whichever call ends first,
  // `new` has to remain.
  await Promise.all([service.setSecret(key, 'new'), replaced]);
  assert.equal(await service.getSecret(key), 'new');
});

test('a key whose deletion a crash prevented is never used again', async (t) => {
  const { start, settingsPath, onDisk } = openHome(t);
  const before = start();
  await before.replaceMarketplaceProviderPresets([preset('acme')]);
  await before.setSecret(key, 'secret');
  // What the first of the two writes leaves behind.
  const { marketplace, ...others } = onDisk();
  // The second entry is no key of a preset. Such entries are filtered out when the note is read,
  // so that a note can only ever delete keys of presets.
  const cut = { ...marketplace, installedProviderPresets: [], secretsToDelete: [key, 'llm.apiKey.openai'] };
  writeFileSync(settingsPath, JSON.stringify({ ...others, marketplace: cut }));

  const service = start();
  await service.setSecret('llm.apiKey.openai', 'kept');
  assert.equal(await service.getSecret(key), null);
  await service.deleteWithheldSecrets();
  // `before` loaded the file when it had no note and so withholds nothing: null from it shows that
  // the key has left the store and is not merely held back.
  assert.deepEqual([await before.getSecret(key), await service.getSecret('llm.apiKey.openai')], [null, 'kept']);
  assert.equal(onDisk().marketplace.secretsToDelete, undefined);
});

test('whoever lent a secret out learns of each change, also by another process', async (t) => {
  const { start } = openHome(t);
  const [service, another] = [start(), start()];
  // Asking is what makes the service keep a generation for `a`; changes of keys that nobody asked
  // about are not counted.
  assert.equal(service.getSecretGeneration('a'), 0);
  await another.setSecret('b', 'x');
  // `a` itself was not touched. A different fingerprint does not tell which key another process
  // changed, so the generations of all keys asked about go up, here from 0 to 1.
  const seen = service.getSecretGeneration('a');
  assert.ok(seen > 0);
  let calls = 0;
  service.onLeaseStateChanged(() => (calls += 1));
  await service.setSecret('a', 'y');
  assert.ok(service.getSecretGeneration('a') > seen && calls > 0);
  const revision = service.getProviderConfigRevision();
  // The cached model lists do not decide where calls go or with which key, unlike `provider`
  // below.
  await service.patch({ llm: { modelListCache: {} } });
  assert.equal(service.getProviderConfigRevision(), revision);
  await service.patch({ llm: { provider: 'claude' } });
  assert.notEqual(service.getProviderConfigRevision(), revision);
});

test('an older document in the place of a newer one makes the secrets unusable for loans', async (t) => {
  const { start } = openHome(t);
  const service = start();
  await service.setSecret('a', '1');
  const old = readFileSync(service.secretsPath);
  await service.setSecret('a', '2');
  assert.equal(service.isSecretIdentityUsable(), true);
  // Brings back the document in which `a` was `1`. Its mutation number is lower than the last one
  // that the service observed.
  writeFileSync(service.secretsPath, old);
  chmodSync(service.secretsPath, 0o600);
  // The numbers are compared at a commit, so something has to be written, here `b`, before the
  // older document is noticed.
  await service.setSecret('b', '3');
  assert.equal(service.isSecretIdentityUsable(), false);
});
