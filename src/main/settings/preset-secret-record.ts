import { isRecord } from '../../shared/is-record.ts';
import { isValidProviderPresetId, providerPresetSecretKey } from '../../shared/models/provider-preset.ts';
import type { SettingsDocument } from './settings-file.ts';

// A provider preset and its key lie in two files. The save that removes the preset notes the key as well: after a crash
// in between, the key is still deleted before another preset of that name could send it elsewhere. The note is never
// derived from the list of presets, which a damaged file would show as empty.
const MEMBER = 'secretsToDelete';

export function presetSecretsToDelete({ marketplace }: SettingsDocument): string[] {
  const noted = isRecord(marketplace) ? marketplace[MEMBER] : undefined;
  return Array.isArray(noted) ? noted.filter(isPresetSecretKey) : [];
}

export function notePresetSecrets(document: SettingsDocument, keys: readonly string[]): SettingsDocument {
  const { [MEMBER]: _previous, ...marketplace } = isRecord(document.marketplace) ? document.marketplace : {};
  return { ...document, marketplace: { ...marketplace, ...(keys.length > 0 && { [MEMBER]: keys }) } };
}

function isPresetSecretKey(key: unknown): key is string {
  const id = typeof key === 'string' ? key.split('.')[2] : undefined;
  return isValidProviderPresetId(id) && key === providerPresetSecretKey(id);
}
