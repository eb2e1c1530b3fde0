/*
 * Holds the settings and secrets of one home and joins the parts that do the work: a store for the
 * settings file, one for the secrets, the handling of preset keys, and the counters by which
 * borrowers of a secret notice a change. A change of settings is put into memory first and then
 * saved. If it removes a preset or moves it to another host, the key of that preset is deleted
 * along with the save. Whoever reads a single secret gets nothing for a key that is still waiting
 * for its deletion.
 */
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { AppSettings, AppSettingsPatch } from '../../shared/app-settings.ts';
import type { LlmSettings } from '../../shared/models/llm-settings.ts';
import type { InstalledProviderPreset } from '../../shared/models/provider-preset.ts';
import { llmVendorSecretKey, RETIRED_LLM_VENDORS } from '../../shared/models/vendors.ts';
import { copyJsonCompatibleValue, type PluginConfig } from '../../shared/settings/plugin-configs.ts';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import type { EncryptionPolicy } from '../secrets/secret-cipher.ts';
import { SecretDocumentStore } from '../secrets/secret-document-store.ts';
import type { SecretEncryption } from '../secrets/secret-encryption.ts';
import { loadSettings } from './load-settings.ts';
import { mergeSettingsPatch } from './merge-patch.ts';
import { type NormalizeContext, SECTION_NORMALIZERS, type SectionName } from './normalize-sections.ts';
import { PresetKeys } from './preset-keys.ts';
import { marketplaceProviderPresetSecretInvalidationIds } from './provider-presets.ts';
import { SecretState } from './secret-state.ts';
import { settingsFilePath } from './settings-file.ts';
import { SettingsStore } from './settings-store.ts';
import { storedKeys } from './stored-keys.ts';

// The one place of the user's settings and secrets in the main process.

export interface SettingsServiceOptions {
  /** The app home. */
  userDataPath: string;
  secretPolicy?: EncryptionPolicy;
  encryption: SecretEncryption;
  appVersion: string;
  systemLocale: string;
}

export class SettingsService {
  readonly settingsPath: string;
  readonly secretsPath: string;
  readonly #store: SettingsStore;
  readonly #secrets: SecretDocumentStore;
  readonly #state: SecretState;
  readonly #presetKeys: PresetKeys;
  readonly #context: NormalizeContext;

  /** Throws `LlmProviderSettingsError` when the file holds a provider setting that nobody may guess. */
  constructor({ userDataPath, secretPolicy, encryption, appVersion, systemLocale }: SettingsServiceOptions) {
    const home = resolve(userDataPath);
    // A home that exists is no error, and it keeps the mode it has: the mode given here applies
    // only to folders that this call creates.
    mkdirSync(home, { recursive: true, mode: OWNER_ONLY_FOLDER });
    this.settingsPath = settingsFilePath(home);
    this.secretsPath = join(home, 'qor-secrets.json');
    this.#context = { appVersion, log: createLogger('settings') };

    // The closure looks up `#secrets` when it is called, not now: the secret store comes next and
    // in turn needs `observeCommit` of this object. Nothing may ask for a generation before both
    // are there.
    this.#state = new SecretState(() => this.#secrets.identity());
    this.#secrets = new SecretDocumentStore({
      path: this.secretsPath,
      policy: secretPolicy,
      encryption,
      onCommittedSecretsChanged: this.#state.observeCommit,
    });
    // Loaded before the next two parts are built, as both need the result. The left-over keys
    // reach `PresetKeys` at its creation, so none of them can be handed out first.
    const loaded = loadSettings(this.settingsPath, { appVersion, systemLocale });
    // The preset keys and the settings store need each other. `store` is therefore a function,
    // which must not be called before the constructor has set `#store`.
    this.#presetKeys = new PresetKeys({
      store: () => this.#store,
      secrets: this.#secrets,
      state: this.#state,
      leftOver: loaded.secretsToDelete,
    });
    this.#store = new SettingsStore(this.settingsPath, { appVersion, systemLocale }, loaded, {
      amend: (document) => this.#presetKeys.amend(document),
      onSaved: () => this.#presetKeys.onSaved(),
      onReplaced: () => this.#state.providerConfigChanged(),
      onLoaded: ({ secretsToDelete }) => this.#presetKeys.withholdLeftOver(secretsToDelete),
    });
  }

  /** The saved values: what the environment forces is laid over them by who reads (`env-backed-settings`). */
  get<S extends SectionName>(section: S): Readonly<AppSettings[S]> {
    return this.#store.get(section);
  }

  /** The file cannot be read: nobody chose the present values, and no change is saved. */
  get isUnreadable(): boolean {
    return this.#store.isStandIn;
  }

  getAll(): AppSettings {
    return this.#store.getAll();
  }

  /** The listener of "features" is called once the change is saved, those of all others at once. */
  onChanged(section: SectionName, listener: () => void): () => void {
    return this.#store.onChanged(section, listener);
  }

  async set<S extends SectionName>(section: S, value: AppSettings[S]): Promise<void> {
    this.#store.ensureLoaded();
    // The installed presets go along because settings can refer to them: `llm` names one by its
    // `marketplaceProviderPresetId`.
    const context = { ...this.#context, installedPresets: this.get('marketplace').installedProviderPresets };
    await this.#apply({ [section]: SECTION_NORMALIZERS[section](value, context) } as Partial<AppSettings>);
  }

  /** The new values hold when this returns; the promise settles when they are saved. */
  async patch(patch: AppSettingsPatch): Promise<AppSettings> {
    this.#store.ensureLoaded();
    // No await may come before this call. An async method runs at once up to its first await, and
    // `#apply` puts the values in place before its own; that is why they hold when `patch`
    // returns.
    await this.#apply(mergeSettingsPatch(this.#store.current, patch, this.#context));
    return this.getAll();
  }

  async replaceLlm(llm: LlmSettings): Promise<void> {
    this.#store.ensureLoaded();
    // The section is neither merged with the present one nor normalized here, unlike in `patch`
    // and `set`, so the caller has to hand over complete settings.
    await this.#apply({ llm });
  }

  /** The keys of presets that are gone, or that moved to another host, are deleted. */
  replaceMarketplaceProviderPresets(presets: readonly InstalledProviderPreset[]): Promise<AppSettings> {
    return this.patch({ marketplace: { installedProviderPresets: [...presets] } });
  }

  installMarketplaceProviderPreset(preset: InstalledProviderPreset): Promise<AppSettings> {
    // A preset of the same id is replaced, not doubled: with `a, b` installed, a new `a` hands on
    // `b, a`. If the new one has another host, the key of the old one is deleted.
    return this.replaceMarketplaceProviderPresets([...this.#presetsBut(preset.providerId), preset]);
  }

  uninstallMarketplaceProviderPreset(providerId: string): Promise<AppSettings> {
    // An unknown id leaves the list as it is, so no key is deleted, but the save still takes
    // place.
    return this.replaceMarketplaceProviderPresets(this.#presetsBut(providerId));
  }

  getPluginConfig(pluginId: string): PluginConfig | undefined {
    const configs = this.get('pluginConfigs');
    // Looks at own members only: an id such as `toString` would otherwise find the function that
    // plain objects inherit.
    return Object.hasOwn(configs, pluginId) ? configs[pluginId] : undefined;
  }

  async setPluginConfig(pluginId: string, config: PluginConfig): Promise<void> {
    // Copied before anything is changed: if this throws, the present settings are untouched.
    const copy = copyJsonCompatibleValue(config, `pluginConfigs.${pluginId}`) as PluginConfig;
    this.#store.ensureLoaded();
    // The config of this plugin is replaced as a whole, not merged; those of the other plugins are
    // carried along.
    await this.#apply({ pluginConfigs: { ...this.get('pluginConfigs'), [pluginId]: copy } });
  }

  async deletePluginConfig(pluginId: string): Promise<void> {
    this.#store.ensureLoaded();
    const { [pluginId]: _config, ...others } = this.get('pluginConfigs');
    await this.#apply({ pluginConfigs: others });
  }

  async hasStoredSecret(key: string): Promise<boolean> {
    // A withheld key counts as missing even while the store still has it.
    return this.#presetKeys.isUsable(key) && this.#secrets.has(key);
  }

  /** All that is kept secret, for those who must make sure that it stands nowhere else. */
  async readAllSecrets(): Promise<string[]> {
    // Asks the store directly, so withheld keys are included: they are still secret. A value that
    // cannot be read is left out and does not make the whole list fail.
    const values = await Promise.all(this.#secrets.keys().map((key) => this.#secrets.get(key).catch(() => null)));
    return values.filter((value) => value !== null);
  }

  async getSecret(key: string): Promise<string | null> {
    return this.#presetKeys.isUsable(key) ? this.#secrets.get(key) : null;
  }

  /** Nothing for a secret that lies there in plain text. */
  async getEncryptedSecret(key: string): Promise<string | null> {
    return this.#presetKeys.isUsable(key) ? this.#secrets.getEncrypted(key) : null;
  }

  setSecret(key: string, value: string): Promise<void> {
    // Goes through the preset keys, because a value entered while the old key is being deleted
    // must outlive that deletion.
    return this.#presetKeys.setSecret(key, value);
  }

  async deleteSecret(key: string): Promise<void> {
    await this.#secrets.delete(key);
  }

  async deletePluginSecrets(pluginId: string, keyNames: Iterable<string>): Promise<void> {
    // The plugin `demo` and the name `token` give `plugin.demo.token`.
    await this.#deleteStored([...keyNames].map((name) => `plugin.${pluginId}.${name}`));
  }

  isSecretStorageEncrypted(): Promise<boolean> {
    return this.#secrets.canStoreEncrypted();
  }

  async migrateSecrets(): Promise<void> {
    await this.#secrets.migrate();
  }

  async deleteRetiredLlmVendorApiKeys(): Promise<void> {
    await this.#deleteStored(RETIRED_LLM_VENDORS.map(llmVendorSecretKey));
  }

  /** Keys that an earlier run meant to delete and could not. */
  deleteWithheldSecrets(): Promise<void> {
    return this.#presetKeys.deleteWithheldSecrets();
  }

  getSecretGeneration(key: string): number {
    return this.#state.getSecretGeneration(key);
  }

  getProviderConfigRevision(): number {
    return this.#state.getProviderConfigRevision();
  }

  isSecretIdentityUsable(): boolean {
    return this.#state.isSecretIdentityUsable();
  }

  onLeaseStateChanged(listener: () => void): () => void {
    return this.#state.onLeaseStateChanged(listener);
  }

  async #apply(sections: Partial<AppSettings>): Promise<void> {
    // Read before `put`, as the old origins are needed for the comparison. A change without a
    // marketplace section compares the list with itself and so finds no key to delete.
    const before = this.get('marketplace').installedProviderPresets;
    const after = sections.marketplace?.installedProviderPresets ?? before;
    const removed = marketplaceProviderPresetSecretInvalidationIds(before, after);
    // Needed only when a key has to go: the presets are brought back from it if the deletion
    // fails. After `put` the old values could no longer be read from the store.
    const previous = removed.length > 0 ? this.#store.getAll() : undefined;
    const providers = this.#providerConfig();
    this.#store.put(sections);
    // Compared by content, so saving equal values in new objects does not raise the revision. It
    // happens before the save, since the new values already hold.
    if (!isDeepStrictEqual(providers, this.#providerConfig())) this.#state.providerConfigChanged();
    // Both ways save the file. With keys to delete, the save and the deletion belong together, and
    // a deletion that fails takes the removal of the presets back.
    if (previous) await this.#presetKeys.commitPresetKeyInvalidation(previous, removed);
    else await this.#store.commit();
  }

  /** Where model calls go, and with which key. */
  #providerConfig(): unknown[] {
    // What is missing from this list, such as `modelListCache`, can change without a new revision.
    // A new setting that decides on the endpoint or the key has to be added here.
    const { provider, marketplaceProviderPresetId, vendors } = this.get('llm');
    return [provider, marketplaceProviderPresetId, vendors, this.get('marketplace').installedProviderPresets];
  }

  async #deleteStored(keys: readonly string[]): Promise<void> {
    // Only keys that are really stored are deleted; if there are none, the secret store is not
    // asked to delete at all, so a clean-up can be repeated.
    const stored = await storedKeys(this.#secrets, keys);
    if (stored.size > 0) await this.#secrets.deleteMany([...stored]);
  }

  #presetsBut(providerId: string): InstalledProviderPreset[] {
    return this.get('marketplace').installedProviderPresets.filter((preset) => preset.providerId !== providerId);
  }
}
