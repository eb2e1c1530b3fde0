import { CHANNELS } from '../contract/app-contract.ts';
import type { PluginUninstallResult } from '../contract/types/plugins.ts';
import type { Locale } from '../i18n/locale.ts';
import en from '../i18n/messages/en/be_preload.ts';
import ko from '../i18n/messages/ko/be_preload.ts';
import { isRecord } from '../shared/is-record.ts';
import type { Channels } from './channels.ts';

/** A refusal passes as it is. An answer that does not say what was removed proves nothing. */
export function normalizePluginActionResult(answer: unknown, locale: Locale): PluginUninstallResult {
  const { ok, pluginId, uninstalled } = isRecord(answer) ? answer : {};
  if (ok === false) return answer as PluginUninstallResult;
  const id = typeof pluginId === 'string' ? pluginId.trim() : '';
  if (id === '' || uninstalled !== true) return invalidPluginActionResult(locale);
  return { ok: true, pluginId: id, uninstalled: true };
}

// A bridge has two texts of its own, so it carries them instead of a whole catalogue.
const invalidPluginActionResult = (locale: Locale): PluginUninstallResult => ({
  ok: false,
  error: 'invalid-result',
  message: (locale === 'ko' ? ko : en)['be_preload.invalidPluginActionResult'],
});

/** The right to uninstall goes to the first that asks on a page: the host's own code, which runs before any other. */
export function buildQorHostWorld({ invoke }: Channels, locale: Locale) {
  let isTaken = false;
  return {
    takePluginMarketplaceApi: () => {
      if (isTaken) return null;
      isTaken = true;
      return {
        uninstallMarketplacePlugin: async (pluginId: string) =>
          normalizePluginActionResult(await invoke(CHANNELS.plugins.uninstall, pluginId), locale),
      };
    },
  };
}
