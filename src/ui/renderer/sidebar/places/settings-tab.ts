import type { SettingsTab } from '../../../../shared/settings/settings-tabs.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import type { QorApi } from '../../qor-api.ts';

/** The settings view follows what the settings say of it. */
export function chooseSettingsTab(api: Pick<QorApi, 'updateSettings'>, settingsTab: SettingsTab): void {
  patchSettings(api, { system: { settingsTab } }).catch((error: unknown) =>
    console.warn('[qor] the page of the settings was not chosen:', error),
  );
}
