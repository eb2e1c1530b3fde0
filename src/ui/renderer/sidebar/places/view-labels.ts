/*
 * Maps view keys and settings tabs to translation keys, and views to icons as well. The values are
 * not text to show: a caller passes them to its translate function first. Both tables are records
 * over their whole key type, so a new built-in view or settings tab does not compile until it has
 * an entry here.
 */
import type { SettingsTab } from '../../../../shared/settings/settings-tabs.ts';
import { type BuiltinViewKey, parseViewKey } from '../../../../shared/view-key.ts';
import type { IconName } from '../../kit/icon.tsx';

// What the window's own views are called, wherever they are named, and the icon that stands for each.
export const VIEW_LABELS: Readonly<Record<BuiltinViewKey, { label: string; icon: IconName }>> = {
  home: { label: 'sidebar.chatsTab', icon: 'message' },
  'project-home': { label: 'sidebar.view.projectHome', icon: 'home' },
  settings: { label: 'sidebar.view.settings', icon: 'settings' },
  'work-board': { label: 'sidebar.view.workBoard', icon: 'tasks' },
  routines: { label: 'sidebar.view.routines', icon: 'clock' },
  memory: { label: 'sidebar.view.memory', icon: 'layers' },
  starred: { label: 'sidebar.view.starred', icon: 'star' },
  insights: { label: 'sidebar.view.insights', icon: 'zap' },
  terminal: { label: 'sidebar.view.terminal', icon: 'terminal' },
  web: { label: 'sidebar.view.web', icon: 'globe' },
  folder: { label: 'sidebar.view.folder', icon: 'folder' },
};

/**
 * Gives undefined for a plugin view and for a key that does not parse, so the caller has to bring
 * its own name. The built-in 'work-board' gives 'sidebar.view.workBoard'.
 */
export function viewLabelKey(viewKey: string): string | undefined {
  const view = parseViewKey(viewKey);
  return view?.kind === 'builtin' ? VIEW_LABELS[view.key].label : undefined;
}

/**
 * Written out because the key cannot be joined from the tab's id: 'plugin-config' ends in
 * 'pluginConfig'.
 */
export const SETTINGS_TAB_LABELS: Readonly<Record<SettingsTab, string>> = {
  general: 'sidebar.settingsTab.general',
  appearance: 'sidebar.settingsTab.appearance',
  llm: 'sidebar.settingsTab.llm',
  chat: 'sidebar.settingsTab.chat',
  permissions: 'sidebar.settingsTab.permissions',
  privacy: 'sidebar.settingsTab.privacy',
  web: 'sidebar.settingsTab.web',
  mcp: 'sidebar.settingsTab.mcp',
  marketplace: 'sidebar.settingsTab.marketplace',
  'plugin-config': 'sidebar.settingsTab.pluginConfig',
  roles: 'sidebar.settingsTab.roles',
  'remote-surfaces': 'sidebar.settingsTab.remoteSurfaces',
  shortcuts: 'sidebar.settingsTab.shortcuts',
  audit: 'sidebar.settingsTab.audit',
  about: 'sidebar.settingsTab.about',
};
