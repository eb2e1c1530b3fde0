/*
 * Stands the banners for announcements, a retired provider or model, and a deprecated model one
 * above the other. Settings start from the window's first copy and are replaced by the listener;
 * modelProspects derives from them which model notice is due. Both model notices lead to the same
 * settings tab.
 */
import { useCallback, useMemo, useState, useSyncExternalStore } from 'react';
import type { AnnouncementTarget } from '../../../shared/announcement.ts';
import type { AppSettings } from '../../../shared/app-settings.ts';
import { resolveRouteModelRetirement } from '../../../shared/models/route-facts.ts';
import { activeLlmRouteModel } from '../../../shared/models/vendor-settings.ts';
import { normalizeSettingsTab } from '../../../shared/settings/settings-tabs.ts';
import { useSettingsListener } from '../hooks/use-settings-listener.ts';
import { useWindowService } from '../shell/window-services.ts';
import { MarketplaceAnnouncementBanner } from './marketplace-announcement-banner.tsx';
import { DeprecatedModelNotice, type RetiredProvider, RetiredProviderNotice } from './model-notices.tsx';
import { useOpenSettings } from './open-settings.ts';

export interface ModelProspects {
  retired?: RetiredProvider;
  deprecated?: string;
}

/** What becomes of the model that answers the chat. A subscription chooses its own models. */
export function modelProspects({ llm, marketplace }: Pick<AppSettings, 'llm' | 'marketplace'>): ModelProspects {
  // Comes first, so that a retired provider left in the settings raises no notice while another
  // kind of runtime answers.
  if (llm.activeChatRuntime.kind !== 'api') return {};
  // A retired provider outweighs whatever could be said of its model.
  if (llm.retiredProvider) return { retired: llm.retiredProvider };
  const model = activeLlmRouteModel(llm);
  const reason = resolveRouteModelRetirement(llm, marketplace.installedProviderPresets);
  // "unlisted" gives a retired model, "catalog-deprecated" a deprecated one, and other results
  // nothing, so at most one of the two fields is set.
  if (reason === 'unlisted') return { retired: { model, reason } };
  return reason === 'catalog-deprecated' ? { deprecated: model } : {};
}

export default function AppBanners() {
  const api = useWindowService('api');
  const store = useWindowService('announcements');
  const announcements = useSyncExternalStore(store.subscribe, store.getSnapshot);
  // The hook inside the call runs in each render, but useState takes its value only in the first.
  const [settings, setSettings] = useState(useWindowService('startSettings'));
  useSettingsListener(api, setSettings);
  const { llm, marketplace } = settings;
  // Changes to other settings leave the result, and its `retired` object, the same.
  const { retired, deprecated } = useMemo(() => modelProspects({ llm, marketplace }), [llm, marketplace]);

  const openSettings = useOpenSettings();
  const chooseModel = useCallback(() => openSettings('llm'), [openSettings]);
  // Kept stable because the announcement banner rebuilds its notice content whenever this callback
  // changes. A link that fails to open is only logged.
  const follow = useCallback(
    (target: AnnouncementTarget) => {
      if (target.kind === 'settings') openSettings(normalizeSettingsTab(target.settingsTab));
      else api.openExternalUrl(target.url).catch((error: unknown) => console.warn('[qor] a link did not open:', error));
    },
    [api, openSettings],
  );
  return (
    <>
      <MarketplaceAnnouncementBanner announcements={announcements} onDismiss={store.dismiss} onAction={follow} />
      <RetiredProviderNotice retiredProvider={retired} onChooseProvider={chooseModel} />
      <DeprecatedModelNotice model={deprecated} onChooseModel={chooseModel} />
    </>
  );
}
