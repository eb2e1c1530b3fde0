import { useCallback, useRef, useState } from 'react';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import { useSettingsListener } from '../hooks/use-settings-listener.ts';
import { useWindowService } from '../shell/window-services.ts';
import { chooseSettingsTab } from '../sidebar/places/settings-tab.ts';

/** The page that is open. Links, the history and other windows change it through the settings; a click shows at once. */
export function useSettingsTab(): [SettingsTab, (tab: SettingsTab) => void] {
  const api = useWindowService('api');
  const { system } = useWindowService('startSettings');
  const stored = useRef(system.settingsTab);
  const [tab, setTab] = useState(system.settingsTab);
  useSettingsListener(api, ({ system: { settingsTab } }) => {
    if (settingsTab === stored.current) return; // news about something else
    stored.current = settingsTab;
    setTab(settingsTab);
  });
  const open = useCallback(
    (next: SettingsTab) => {
      setTab(next);
      chooseSettingsTab(api, next);
    },
    [api],
  );
  return [tab, open];
}
