/*
 * Creates the window's theme store and keeps it current from two sides, settings updates and the
 * system's preference for dark.
 */
import { defineSlots } from '../shell/slot-lists.ts';
import { ThemeStore } from './theme-store.ts';

export default defineSlots({
  services: [
    {
      key: 'theme',
      order: 0,
      create: ({ api, startSettings }) => {
        const theme = new ThemeStore({
          appearance: startSettings.appearance,
          document,
          announce: (host) => {
            // The store announces from its constructor too, so this first runs before the
            // listeners below exist. A rejection is logged and the page keeps its look.
            api.notifyPluginTheme(host).catch((error: unknown) => {
              console.warn('[qor] the theme could not be announced to plugins:', error);
            });
          },
        });
        api.onSettingsUpdated(({ appearance }) => theme.setAppearance(appearance));
        matchMedia('(prefers-color-scheme: dark)').addEventListener('change', theme.refresh);
        return { theme };
      },
    },
  ],
});
