/*
 * Ties the pane layout, the project selection and the settings tab to one ViewHistory. A change in
 * any of them runs follow, which records the present place and the last view of the selected
 * project. Going back or on takes the other way: the history calls goTo, which sets project,
 * settings tab and view.
 */
import type { AppSettings } from '../../../../shared/app-settings.ts';
import type { ProjectSelection } from '../projects/project-selection.ts';
import type { QorApi } from '../../qor-api.ts';
import type { MainSurfaces } from '../../shell/surfaces/main-surfaces.ts';
import type { PaneLayout } from '../../shell/panes/pane-layout.ts';
import type { PluginViewNavigation } from '../../shell/plugin-view-navigation.ts';
import { chooseSettingsTab } from './settings-tab.ts';
import { type Place, ViewHistory } from './view-history.ts';

interface PlacesNeeds {
  api: Pick<QorApi, 'updateSettings' | 'onSettingsUpdated'>;
  startSettings: AppSettings;
  layout: PaneLayout;
  surfaces: MainSurfaces;
  selection: ProjectSelection;
  navigation: Pick<PluginViewNavigation, 'handleViewSelect'>;
}

/** Keeps the history of the window, and where the user last was in each project. */
export function followPlaces({
  api,
  startSettings,
  layout,
  surfaces,
  selection,
  navigation,
}: PlacesNeeds): ViewHistory {
  // A local copy that here can read at once; only the settings event moves it.
  let { settingsTab } = startSettings.system;
  const shown = () => layout.contentOf(layout.getSnapshot().focusedId);
  const here = (): Place => {
    const { view } = shown();
    const projectRoot = selection.getSnapshot().selectedProject?.projectRoot;
    return { view, ...(view === 'settings' && { settingsTab }), ...(projectRoot && { projectRoot }) };
  };
  const goTo = (place: Place) => {
    const { selectedProject, selection: current } = selection.getSnapshot();
    const { projectRoot } = place;
    // A place without a project lifts a selection of kind 'root' and leaves other kinds alone.
    if (projectRoot && projectRoot !== selectedProject?.projectRoot) trySelect(selection, projectRoot);
    else if (!projectRoot && current?.kind === 'root') selection.selectAll();
    if (place.settingsTab && place.settingsTab !== settingsTab) chooseSettingsTab(api, place.settingsTab);
    navigation.handleViewSelect(place.view);
  };

  // An undefined selection means that the project is not known yet, and the history is told so.
  const isSettled = () => selection.getSnapshot().selection !== undefined;
  const history = new ViewHistory(here(), goTo, isSettled());
  const follow = () => {
    history.visit(here(), isSettled());
    const { selectedProject } = selection.getSnapshot();
    const { view, surface } = shown();
    if (!selectedProject) return;
    // The focused surface can belong to another project than the selected one; its view is then
    // not recorded. A view without a surface always counts.
    const belongs = !surface || surfaces.get(surface)?.projectRoot === selectedProject.projectRoot;
    if (belongs) selection.recordLastView(selectedProject.projectRoot, { view, ...(surface && { surface }) });
  };
  layout.subscribe(follow);
  selection.subscribe(follow);
  api.onSettingsUpdated(({ system }) => {
    // Set before follow, or the visit would carry the old tab.
    settingsTab = system.settingsTab;
    follow();
  });
  return history;
}

function trySelect(selection: ProjectSelection, root: string): void {
  try {
    selection.selectRoot(root);
  } catch {
    // the project was closed since: the view alone comes back
  }
}
