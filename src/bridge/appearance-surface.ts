/*
 * Lets a page read, change and follow the settings, and pass on a notice about a plugin's theme.
 * Reading is the one step with logic: it listens for changes while its own request is under way.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { PluginThemeNotice } from '../contract/types/app.ts';
import type { AppSettings, AppSettingsPatch } from '../shared/app-settings.ts';
import { SETTINGS } from '../shared/ipc-channels.ts';
import type { Channels } from './channels.ts';

export const appearanceApiSurface = ({ invoke, subscribe }: Channels) => ({
  /** An answer that was on its way while newer settings were announced is older than them: the announced ones win. */
  getSettings: async (): Promise<AppSettings> => {
    let announced: AppSettings | undefined;
    // Subscribed before the request leaves, so no announcement slips between the two. If the
    // answer carries A and B is announced meanwhile, the caller gets B.
    const unsubscribe = subscribe(SETTINGS.updated, (settings) => {
      announced = settings;
    });
    try {
      const answer = await invoke(CHANNELS.settings.get);
      return announced ?? answer;
    } finally {
      // Runs after a failed request too, so no listener outlives the call.
      unsubscribe();
    }
  },
  updateSettings: (patch: AppSettingsPatch) => invoke(CHANNELS.settings.update, patch),
  onSettingsUpdated: (handler: (settings: AppSettings) => void) => subscribe(SETTINGS.updated, handler),
  notifyPluginTheme: (theme: PluginThemeNotice) => invoke(CHANNELS.host.pluginThemeNotify, theme),
});
