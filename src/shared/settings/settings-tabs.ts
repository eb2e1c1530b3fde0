// The pages of the settings view, in the order in which it lists them.
export const SETTINGS_TABS = [
  'general',
  'appearance',
  'llm',
  'chat',
  'permissions',
  'privacy',
  'web',
  'mcp',
  'marketplace',
  'plugin-config',
  'roles',
  'remote-surfaces',
  'shortcuts',
  'audit',
  'about',
] as const;
export type SettingsTab = (typeof SETTINGS_TABS)[number];
export const DEFAULT_SETTINGS_TAB: SettingsTab = 'llm';

export function normalizeSettingsTab(value: unknown): SettingsTab {
  return SETTINGS_TABS.find((tab) => tab === value) ?? DEFAULT_SETTINGS_TAB;
}
