/*
 * Picks the non-empty strings from the stored folder list, spelled as they are, or gives an empty
 * list.
 */
import { isRecord } from '../../../shared/is-record.ts';
import type { SettingsDocument } from '../../settings/settings-file.ts';

export function storedDirectories({ permissions }: SettingsDocument): string[] {
  const stored: unknown = isRecord(permissions) ? permissions.additionalDirectories : undefined;
  return Array.isArray(stored) ? stored.filter((path) => typeof path === 'string' && path !== '') : [];
}
