import { type Appearance, normalizeAppearance } from '../../shared/appearance.ts';
import { readEarlySettings } from '../desktop-boot/early-settings.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { appWindows } from './app-windows.ts';

// How windows look. The first one opens before the boot has read and repaired the settings.
let read = (): Appearance => normalizeAppearance(readEarlySettings().appearance);

export const currentAppearance = (): Appearance => read();

export function readAppearanceFrom(settings: Pick<SettingsService, 'get' | 'onChanged'>): void {
  read = () => settings.get('appearance');
  settings.onChanged('appearance', () => {
    for (const window of appWindows()) window.setTheme(read().mode);
  });
}
