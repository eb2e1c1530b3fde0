import { SETTINGS_TABS, type SettingsTab } from './settings-tabs.ts';

/** Where a link into the settings leads: "marketplace", or "marketplace/sources" for a section of that page. */
export function parseSettingsNavigationPath(path: string): { tab: SettingsTab; section?: string } | undefined {
  const [name, section, ...rest] = path.split('/');
  const tab = SETTINGS_TABS.find((known) => known === name);
  if (!tab || section === '' || rest.length > 0) return undefined;
  return { tab, ...(section && { section }) };
}
