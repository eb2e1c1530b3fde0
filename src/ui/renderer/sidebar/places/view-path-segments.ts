/*
 * Turns a place into the labelled steps of a path, the outermost first. Plugin views, settings and
 * the home view of a project's conversation get two steps; other views get one.
 */
import type { Translate } from '../../../../i18n/runtime.ts';
import { DEFAULT_SETTINGS_TAB, type SettingsTab } from '../../../../shared/settings/settings-tabs.ts';
import { parseViewKey } from '../../../../shared/view-key.ts';
import type { Place } from './view-history.ts';
import { SETTINGS_TAB_LABELS, viewLabelKey } from './view-labels.ts';

export interface ViewPathSegment {
  key: string;
  label: string;
  /**
   * Set only where a step leads somewhere; here that is the outer settings step.
   */
  target?: Place;
}

interface PathNames {
  t: Translate;
  /** The project of the conversation that is shown. */
  sessionProject?: { projectName: string } | undefined;
  pluginViewLabel: (viewKey: string) => string | undefined;
}

/** Where the user is, from the outside in. */
export function viewPathSegments({ view, settingsTab }: Place, names: PathNames): ViewPathSegment[] {
  const { t, sessionProject, pluginViewLabel } = names;
  const parsed = parseViewKey(view);
  if (parsed?.kind === 'plugin') {
    // A plugin view without a label of its own is named by its plugin's id.
    const label = pluginViewLabel(view) ?? parsed.pluginId;
    return [
      { key: 'plugins', label: t('sidebar.pluginsLabel') },
      { key: view, label },
    ];
  }
  if (view === 'settings') {
    // A place may leave the tab out; the default then supplies both the key and the label of the
    // inner step.
    const tab: SettingsTab = settingsTab ?? DEFAULT_SETTINGS_TAB;
    const target: Place = { view: 'settings', settingsTab: DEFAULT_SETTINGS_TAB };
    return [
      { key: 'settings', label: t(viewLabelKey('settings')!), target },
      { key: `settings:${tab}`, label: t(SETTINGS_TAB_LABELS[tab]) },
    ];
  }
  if (view === 'home' && sessionProject) {
    return [
      { key: 'projects', label: t('sidebar.projectsTab') },
      { key: 'home', label: sessionProject.projectName },
    ];
  }
  const label = viewLabelKey(view);
  // A view without a known label shows its raw key, so the path is not empty.
  return [{ key: view, label: label ? t(label) : view }];
}
