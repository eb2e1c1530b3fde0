import { type Appearance, normalizeAppearance } from '../../shared/appearance.ts';
import { readEarlySettings } from '../desktop-boot/early-settings.ts';
import type { SettingsService } from '../settings/settings-service.ts';

// How windows look. The first one opens before the boot has read and repaired the settings.
let read = (): Appearance => normalizeAppearance(readEarlySettings().appearance);

export const currentAppearance = (): Appearance => read();

export function readAppearanceFrom(settings: Pick<SettingsService, 'get'>): void {
  read = () => settings.get('appearance');
}
