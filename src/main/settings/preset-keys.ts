import { isDeepStrictEqual } from 'node:util';
import type { AppSettings } from '../../shared/app-settings.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { type InstalledProviderPreset, providerPresetSecretKey } from '../../shared/models/provider-preset.ts';
import { createLogger } from '../logging/logger.ts';
import type { SecretDocumentStore } from '../secrets/secret-document-store.ts';
import { notePresetSecrets } from './preset-secret-record.ts';
import { presetOf, restoreProviderPresets } from './provider-presets.ts';
import type { SecretState } from './secret-state.ts';
import type { SettingsDocument } from './settings-file.ts';
import type { SettingsStore } from './settings-store.ts';
import { storedKeys } from './stored-keys.ts';

// The API key of a provider preset goes when its preset does. These are writes to two files, and meanwhile the user may
// enter a new key. So each key on its way out is marked, a new entry remembers the preset that it was made for, and what
// could not be deleted is withheld until it is.
const log = createLogger('preset-keys');

interface PresetKeysNeeds {
  readonly store: () => Pick<SettingsStore, 'commit' | 'get' | 'getAll' | 'put'>;
  readonly secrets: Pick<SecretDocumentStore, 'deleteMany' | 'has' | 'set'>;
  readonly state: SecretState;
  /** Keys that the last run noted as to be deleted. */
  readonly leftOver: readonly string[];
}

export class PresetKeys {
  readonly #needs: PresetKeysNeeds;
  /** How many invalidations of a key are running. */
  readonly #invalidatingSecretKeys = new Map<string, number>();
  readonly #reenteredSecretKeys = new Map<string, InstalledProviderPreset | undefined>();
  readonly #writtenReentries = new Set<string>();
  readonly #restoringSecretKeys = new Set<string>();
  readonly #withheldSecretKeys: Set<string>;
  readonly #writes = new Map<string, Set<Promise<void>>>();
  /** The keys to be deleted as the settings file notes them, and as the running write will. */
  #noted: readonly string[];
  #noting: readonly string[] = [];

  constructor(needs: PresetKeysNeeds) {
    this.#needs = needs;
    this.#withheldSecretKeys = new Set(needs.leftOver);
    this.#noted = needs.leftOver;
  }

  /** Whether what is stored under the key may be used now. */
  isUsable(key: string): boolean {
    if (this.#withheldSecretKeys.has(key) || this.#restoringSecretKeys.has(key)) return false;
    return !this.#invalidatingSecretKeys.has(key) || this.#writtenReentries.has(key);
  }

  async setSecret(key: string, value: string): Promise<void> {
    const { state } = this.#needs;
    const isReentry = this.#invalidatingSecretKeys.has(key);
    if (isReentry) {
      this.#reenteredSecretKeys.set(key, structuredClone(this.#presetOfKey(key)));
      this.#writtenReentries.delete(key);
      state.secretStatesChanged([key]);
    }
    try {
      await this.#track(key, this.#write(key, value));
    } catch (error) {
      if (isReentry) {
        this.#reenteredSecretKeys.delete(key);
        this.#withhold([key]);
      }
      throw error;
    }
    state.secretStatesChanged([key]);
    await this.#updateNote();
  }

  /** Saves settings in which presets are gone or moved, then deletes the keys of these presets. */
  async commitPresetKeyInvalidation(previous: AppSettings, providerIds: readonly string[]): Promise<void> {
    const { state } = this.#needs;
    if (providerIds.length === 0) return this.#store.commit();
    const applied = this.#store.getAll();
    const keys = providerIds.map(providerPresetSecretKey);
    for (const key of keys) this.#invalidatingSecretKeys.set(key, (this.#invalidatingSecretKeys.get(key) ?? 0) + 1);
    state.secretStatesChanged(keys);
    try {
      await this.#store.commit();
      await this.#deleteMarketplaceProviderPresetSecretsAtomically(previous, applied, providerIds);
    } finally {
      for (const key of keys) this.#endInvalidation(key);
      state.secretStatesChanged(keys);
      await this.#updateNote();
    }
  }

  /** What could not be deleted when it should have been. Never fails: it is tried again after the next save. */
  async deleteWithheldSecrets(): Promise<void> {
    const { secrets, state } = this.#needs;
    try {
      const keys = await storedKeys(secrets, [...this.#withheldSecretKeys]);
      await this.#settleWrites([...this.#withheldSecretKeys]);
      const doomed = [...this.#withheldSecretKeys];
      const present = doomed.filter((key) => keys.has(key));
      if (present.length > 0) await secrets.deleteMany(present);
      for (const key of doomed) this.#withheldSecretKeys.delete(key);
      state.secretStatesChanged(doomed);
    } catch (error) {
      log.warn({ err: error }, 'keys of removed providers could not be deleted; they stay withheld');
      return;
    }
    await this.#updateNote();
  }

  /** The settings were read again and name keys that are still to go. */
  withholdLeftOver(keys: readonly string[]): void {
    this.#noted = keys;
    this.#withhold(keys);
  }

  amend(document: SettingsDocument): SettingsDocument {
    this.#noting = this.#pendingDeletions();
    return notePresetSecrets(document, this.#noting);
  }

  onSaved(): void {
    this.#noted = this.#noting;
    if (this.#withheldSecretKeys.size > 0) void this.deleteWithheldSecrets();
  }

  get #store() {
    return this.#needs.store();
  }

  async #deleteMarketplaceProviderPresetSecretsAtomically(
    previous: AppSettings,
    applied: AppSettings,
    providerIds: readonly string[],
  ): Promise<void> {
    try {
      await this.#deleteMarketplaceProviderPresetSecrets(applied, providerIds);
    } catch (error) {
      await this.#restorePresets(previous, applied, providerIds);
      throw error;
    }
  }

  async #deleteMarketplaceProviderPresetSecrets(applied: AppSettings, providerIds: readonly string[]): Promise<void> {
    const { secrets } = this.#needs;
    const keys = providerIds.map(providerPresetSecretKey);
    const stored = await storedKeys(secrets, keys);
    await this.#settleWrites(keys);
    // No wait between this choice and the deletion: a key entered from now on is written after it.
    const doomed = providerIds
      .filter((providerId) => !this.#enteredForApplied(providerId, applied))
      .map(providerPresetSecretKey)
      .filter((key) => stored.has(key) || this.#writtenReentries.has(key));
    if (doomed.length > 0) await secrets.deleteMany(doomed);
  }

  async #restorePresets(previous: AppSettings, applied: AppSettings, providerIds: readonly string[]): Promise<void> {
    const { state } = this.#needs;
    const current = this.#store.getAll();
    const restorable = providerIds.filter(
      (providerId) =>
        !this.#enteredForApplied(providerId, applied) &&
        this.#invalidatingSecretKeys.get(providerPresetSecretKey(providerId)) === 1 &&
        isDeepStrictEqual(presetOf(current, providerId), presetOf(applied, providerId)),
    );
    const lost = providerIds.filter(
      (providerId) => !restorable.includes(providerId) && !this.#enteredForApplied(providerId, current),
    );
    this.#withhold(lost.map(providerPresetSecretKey));
    const keys = restorable.map(providerPresetSecretKey);
    for (const key of keys) this.#restoringSecretKeys.add(key);
    state.secretStatesChanged(keys);
    const isUntouched = restorable.length === providerIds.length && isDeepStrictEqual(current, applied);
    this.#store.put(isUntouched ? previous : { marketplace: restoreProviderPresets(current, previous, restorable) });
    state.providerConfigChanged();
    try {
      await this.#store.commit();
      for (const key of keys) this.#restoringSecretKeys.delete(key);
      state.secretStatesChanged(keys);
    } catch (error) {
      log.error('settings rollback after provider preset secret deletion failure failed: %s', errorMessageOf(error));
      for (const key of keys) this.#restoringSecretKeys.delete(key);
      this.#withhold(keys);
    }
  }

  /** The user gave a new key meanwhile, for the very preset that these settings hold under this id. */
  #enteredForApplied(providerId: string, settings: AppSettings): boolean {
    const key = providerPresetSecretKey(providerId);
    return (
      this.#writtenReentries.has(key) &&
      isDeepStrictEqual(this.#reenteredSecretKeys.get(key), presetOf(settings, providerId))
    );
  }

  #endInvalidation(key: string): void {
    const running = (this.#invalidatingSecretKeys.get(key) ?? 1) - 1;
    if (running > 0) {
      this.#invalidatingSecretKeys.set(key, running);
      return;
    }
    this.#invalidatingSecretKeys.delete(key);
    this.#reenteredSecretKeys.delete(key);
    this.#writtenReentries.delete(key);
  }

  #withhold(keys: readonly string[]): void {
    for (const key of keys) this.#withheldSecretKeys.add(key);
    this.#needs.state.secretStatesChanged(keys);
  }

  #presetOfKey(key: string): InstalledProviderPreset | undefined {
    return this.#store
      .get('marketplace')
      .installedProviderPresets.find(({ providerId }) => providerPresetSecretKey(providerId) === key);
  }

  #pendingDeletions(): string[] {
    const invalidated = [...this.#invalidatingSecretKeys.keys()].filter(
      (key) => !this.#restoringSecretKeys.has(key) && !this.#writtenReentries.has(key),
    );
    return [...new Set([...this.#withheldSecretKeys, ...invalidated])].toSorted();
  }

  /** A key entered after its deletion must not be deleted by the next start. */
  async #updateNote(): Promise<void> {
    if (isDeepStrictEqual(this.#noted, this.#pendingDeletions())) return;
    await this.#store.commit().catch((error: unknown) => {
      log.warn({ err: error }, 'the note of keys to be deleted could not be updated');
    });
  }

  async #write(key: string, value: string): Promise<void> {
    await this.#needs.secrets.set(key, value);
    this.#withheldSecretKeys.delete(key);
    if (this.#reenteredSecretKeys.has(key)) this.#writtenReentries.add(key);
  }

  async #track(key: string, write: Promise<void>): Promise<void> {
    const running = this.#writes.get(key) ?? new Set();
    this.#writes.set(key, running.add(write));
    try {
      await write;
    } finally {
      running.delete(write);
      if (running.size === 0) this.#writes.delete(key);
    }
  }

  async #settleWrites(keys: readonly string[]): Promise<void> {
    for (;;) {
      const running = keys.flatMap((key) => [...(this.#writes.get(key) ?? [])]);
      if (running.length === 0) return;
      await Promise.allSettled(running);
    }
  }
}
