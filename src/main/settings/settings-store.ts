import { isDeepStrictEqual } from 'node:util';
import type { AppSettings } from '../../shared/app-settings.ts';
import { isRecord } from '../../shared/is-record.ts';
import { createLogger } from '../logging/logger.ts';
import { type LoadedSettings, loadSettings, type LoadOptions } from './load-settings.ts';
import type { SectionName } from './normalize-sections.ts';
import {
  readSettingsDocument,
  type SettingsDocument,
  settingsText,
  SettingsUnreadableError,
  withSettingsFileLock,
  writeSettingsFile,
} from './settings-file.ts';

// The settings in memory and on disk. A change holds at once and is then saved, one write at a time; when a write fails,
// everybody is back at what the disk has.
const log = createLogger('settings');

export interface SavedSettingsHooks {
  /** The last word on what is written. */
  amend(document: SettingsDocument): SettingsDocument;
  onSaved(): void;
  /** The provider settings may be others than a moment ago. */
  onReplaced(): void;
  /** The file could be read after all. */
  onLoaded(loaded: LoadedSettings): void;
}

export class SettingsStore {
  readonly #path: string;
  readonly #options: LoadOptions;
  readonly #hooks: SavedSettingsHooks;
  readonly #listeners = new Map<SectionName, Set<() => void>>();
  #settings: AppSettings;
  #saved: AppSettings;
  #unsaved: PromiseWithResolvers<void>[] = [];
  #saving = false;
  #failure: unknown;

  constructor(path: string, options: LoadOptions, loaded: LoadedSettings, hooks: SavedSettingsHooks) {
    this.#path = path;
    this.#options = options;
    this.#hooks = hooks;
    this.#settings = loaded.settings;
    this.#saved = loaded.settings;
    this.#failure = loaded.failure;
    if (loaded.writeBack) void this.commit().catch(() => {}); // the next save brings the file up to date as well
  }

  /** For reading; `getAll` gives a copy to work on. */
  get<S extends SectionName>(section: S): Readonly<AppSettings[S]> {
    return this.#settings[section];
  }

  get current(): Readonly<AppSettings> {
    return this.#settings;
  }

  /** The defaults stand in for a file that cannot be read. */
  get isStandIn(): boolean {
    return this.#failure !== undefined;
  }

  getAll(): AppSettings {
    return structuredClone(this.#settings);
  }

  onChanged(section: SectionName, listener: () => void): () => void {
    const entry = () => listener(); // one function may listen twice
    const listeners = this.#listeners.get(section) ?? new Set();
    this.#listeners.set(section, listeners.add(entry));
    return () => void listeners.delete(entry);
  }

  /**
   * Call it before a change is worked out. Where the defaults stand in for a file that could not be read, a save would
   * destroy the user's settings: they are taken over as soon as the file can be read again, and refused until then.
   */
  ensureLoaded(): void {
    if (this.#failure === undefined) return;
    const loaded = loadSettings(this.#path, this.#options);
    if (loaded.failure !== undefined) throw new SettingsUnreadableError(this.#path, loaded.failure);
    this.#failure = undefined;
    this.#saved = loaded.settings;
    this.#hooks.onLoaded(loaded);
    this.#replaceAll(loaded.settings);
    this.#announce(['features']);
  }

  /** Sections are replaced, never changed in place: whoever holds one can tell whether it still is the current one. */
  put(sections: Partial<AppSettings>): void {
    const changed = (Object.keys(sections) as SectionName[]).filter(
      (section) => !isDeepStrictEqual(this.#settings[section], sections[section]),
    );
    this.#settings = {
      ...this.#settings,
      ...Object.fromEntries(changed.map((section) => [section, sections[section]])),
    };
    // These are told once the change is on disk: they start and stop what a restart would find again.
    this.#announce(changed.filter((section) => section !== 'features'));
  }

  commit(): Promise<void> {
    const pending = Promise.withResolvers<void>();
    this.#unsaved.push(pending);
    void this.#drain();
    return pending.promise;
  }

  async #drain(): Promise<void> {
    if (this.#saving) return;
    this.#saving = true;
    while (this.#unsaved.length > 0) {
      const batch = this.#unsaved.splice(0);
      const snapshot = this.#settings;
      try {
        await this.#write(snapshot);
      } catch (error) {
        this.#replaceAll(this.#saved);
        for (const { reject } of [...batch, ...this.#unsaved.splice(0)]) reject(error);
        continue;
      }
      const hasNewFeatures = !isDeepStrictEqual(snapshot.features, this.#saved.features);
      this.#saved = snapshot;
      if (hasNewFeatures) this.#announce(['features']);
      this.#hooks.onSaved();
      for (const { resolve } of batch) resolve();
    }
    this.#saving = false;
  }

  async #write(snapshot: AppSettings): Promise<void> {
    if (this.#failure !== undefined) throw new SettingsUnreadableError(this.#path, this.#failure);
    await withSettingsFileLock(this.#path, async () => {
      const onDisk = readSettingsDocument(this.#path) ?? {};
      const permissions = { ...(isRecord(onDisk.permissions) && onDisk.permissions), ...snapshot.permissions };
      await writeSettingsFile(this.#path, settingsText(this.#hooks.amend({ ...onDisk, ...snapshot, permissions })));
    });
  }

  #replaceAll(settings: AppSettings): void {
    this.put(settings);
    this.#hooks.onReplaced();
  }

  #announce(sections: readonly SectionName[]): void {
    for (const listener of sections.flatMap((section) => [...(this.#listeners.get(section) ?? [])])) {
      try {
        listener();
      } catch (error) {
        log.error({ err: error }, 'settings change listener failed');
      }
    }
  }
}
