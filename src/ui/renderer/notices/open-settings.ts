import { useMemo } from 'react';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import { useWindowService } from '../shell/window-services.ts';
import { chooseSettingsTab } from '../sidebar/places/settings-tab.ts';

/** Goes to a page of the settings. */
export function useOpenSettings(): (tab: SettingsTab) => void {
  const api = useWindowService('api');
  const navigation = useWindowService('viewNavigation');
  return useMemo(
    () => (tab) => {
      chooseSettingsTab(api, tab);
      navigation.handleViewSelect('settings');
    },
    [api, navigation],
  );
}
