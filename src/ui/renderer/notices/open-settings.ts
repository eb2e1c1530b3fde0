/*
 * Leads to a chosen settings page, as a plain function for code outside React and as a hook for
 * components.
 */
import { useMemo } from 'react';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import { useWindowService, type WindowServices } from '../shell/window-services.ts';
import { chooseSettingsTab } from '../sidebar/places/settings-tab.ts';

/** Goes to a page of the settings. */
export function openSettings(
  { api, viewNavigation }: Pick<WindowServices, 'api' | 'viewNavigation'>,
  tab: SettingsTab,
): void {
  // The tab is chosen before the view is switched, so settings are not selected ahead of the
  // choice.
  chooseSettingsTab(api, tab);
  viewNavigation.handleViewSelect('settings');
}

export function useOpenSettings(): (tab: SettingsTab) => void {
  const api = useWindowService('api');
  const viewNavigation = useWindowService('viewNavigation');
  // Stays the same function until one of the two services changes.
  return useMemo(() => (tab) => openSettings({ api, viewNavigation }, tab), [api, viewNavigation]);
}
