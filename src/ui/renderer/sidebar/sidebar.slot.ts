/*
 * Builds the sidebar's services for a window and registers them together with the sidebar's
 * section and its project dialogs. One ProjectMemory stands between the saved settings and both
 * selection and preferences. Commands build on projects, selection and adding, and removal borrows
 * functions from several of them, so the order of creation follows these dependencies. The pane
 * layout, the surfaces and their commands are taken from the window's services and must exist
 * before.
 */
import { lazy } from 'react';
import type { QorNamespace } from '../../../bridge/globals.ts';
import { t } from '../../../i18n/runtime.ts';
import { projectRootEquals } from '../../../shared/project-names.ts';
import { patchSettings } from '../hooks/patch-settings.ts';
import type { ToastInput } from '../notices/toast.ts';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { followPlaces } from './places/follow-places.ts';
import { OpenProjects } from './projects/open-projects.ts';
import { ProjectAdding } from './projects/project-adding.ts';
import { ProjectCommands } from './projects/project-commands.ts';
import { ProjectMemory } from './projects/project-memory.ts';
import { ProjectPreferences } from './projects/project-preferences.ts';
import { ProjectRemoval } from './projects/project-removal.ts';
import { ProjectSelection } from './projects/project-selection.ts';
import { SessionsList } from './sessions/sessions-list.ts';
import { Starred } from './sessions/starred.ts';
import Sidebar from './sidebar.tsx';

function createSidebar(services: WindowServices): Partial<WindowServices> {
  const { api, startSettings, paneLayout: layout, mainSurfaces: surfaces, surfaceCommands } = services;
  const { workspace } = (globalThis as unknown as { qor: Pick<QorNamespace, 'workspace'> }).qor;
  // Looked up at each call, not once at creation, so a `notify` that is set or replaced later is
  // used; while there is none, the notice is dropped.
  const notify = (notice: ToastInput) => services.notify?.(notice);

  const memory = new ProjectMemory({
    readSettings: () => api.getSettings(),
    patchSettings: (patch) => patchSettings(api, patch),
    onSettingsUpdated: api.onSettingsUpdated,
    // A saved project that cannot be read is only logged, while changes that wait to be saved are
    // also shown to the user.
    onUnreadable: (error) =>
      console.warn('[project-selection] the saved project could not be read; starting in the 기본 프로젝트', error),
    onWaiting: (error) => {
      console.warn('[qor] changes to projects wait to be saved:', error);
      notify({ severity: 'warning', message: t('sidebar.projectChangesWaiting') });
    },
  });
  const projects = new OpenProjects(() => workspace.listRoots());
  const selection = new ProjectSelection(memory, projects);
  const preferences = new ProjectPreferences(memory);
  const adding = new ProjectAdding(workspace.pickRoot);
  const commands = new ProjectCommands({
    projects,
    selection,
    adding,
    layout,
    surfaces,
    notifyError: (message) => notify({ severity: 'error', message }),
  });
  // `forgetProject`, `refresh`, `projectName` and `reportError` are handed over detached from
  // their objects, so they must work without a `this` from the caller. Turning one into an
  // ordinary method that uses `this` would break removal.
  const removal = new ProjectRemoval({
    workspace,
    // Takes a new snapshot at each call, so surfaces opened since the start count too.
    surfacesIn: (root) => surfaces.getSnapshot().filter(({ projectRoot }) => projectRootEquals(projectRoot, root)),
    closeSurface: surfaceCommands.close,
    forgetProject: selection.forgetProject,
    refreshProjects: projects.refresh,
    projectName: preferences.projectName,
    pushToast: notify,
    reportError: commands.reportError,
  });
  return {
    projects,
    projectSelection: selection,
    projectPreferences: preferences,
    projectAdding: adding,
    projectCommands: commands,
    projectRemoval: removal,
    sessionsList: new SessionsList(api),
    starred: new Starred(api),
    viewHistory: followPlaces({
      api,
      startSettings,
      layout,
      surfaces,
      selection,
      navigation: services.viewNavigation,
    }),
  };
}

/**
 * The dialogs' module is loaded only when they are first rendered. The test fixture picks this
 * overlay by its key.
 */
export default defineSlots({
  services: [{ key: 'sidebar', order: 20, create: createSidebar }],
  sidebarSections: [{ key: 'sidebar', order: 10, view: Sidebar }],
  overlays: [{ key: 'project-dialogs', order: 40, view: lazy(() => import('./projects/project-dialogs.tsx')) }],
});
