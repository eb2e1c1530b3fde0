/*
 * Tracks in memory which vendor names have a stored key and lets React components read that set.
 * Each round of questions ends in a new set and a fired event, on which useSyncExternalStore reads
 * the snapshot again. The hook asks on mount and whenever the list of installed presets changes;
 * refreshKey asks again for single names.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { PRESET_VENDOR_PREFIX } from '../../../../contract/types/settings.ts';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { Emitter } from '../../../../shared/event.ts';
import { LLM_VENDORS } from '../../../../shared/models/vendors.ts';
import type { QorApi } from '../../qor-api.ts';

/** The vendors whose key is stored. Keys themselves never come here. */
class StoredKeys {
  readonly #api: Pick<QorApi, 'hasApiKey'>;
  readonly #changed = new Emitter<void>();
  #names: ReadonlySet<string> = new Set();

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ReadonlySet<string> => this.#names;

  constructor(api: Pick<QorApi, 'hasApiKey'>) {
    this.#api = api;
  }

  readonly ask = async (...names: string[]): Promise<void> => {
    const answers = await Promise.all(names.map((name) => this.#api.hasApiKey(name).catch(() => undefined)));
    // A lookup that failed gives undefined and passes neither test, so its name keeps the state it
    // had. The set is copied after the await, so answers of another call that finished meanwhile
    // are not lost.
    const known = new Set(this.#names);
    names.forEach((name, index) => {
      if (answers[index] === true) known.add(name);
      if (answers[index] === false) known.delete(name);
    });
    this.#names = known;
    this.#changed.fire();
  };
}

export function useStoredKeys(api: QorApi, settings: AppSettings) {
  const [keys] = useState(() => new StoredKeys(api));
  // Joined into one string so that the effect compares by value: a new settings object with the
  // same presets asks nothing again.
  const presets = settings.marketplace.installedProviderPresets.map(({ providerId }) => providerId).join('\n');
  useEffect(() => {
    const installed = presets.split('\n').filter(Boolean);
    void keys.ask(...LLM_VENDORS, ...installed.map((id) => PRESET_VENDOR_PREFIX + id));
  }, [keys, presets]);
  return { storedKeys: useSyncExternalStore(keys.subscribe, keys.getSnapshot), refreshKey: keys.ask };
}
