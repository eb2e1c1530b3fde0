/*
 * Gathers from the window's services and the sidebar's hooks what the project home shows, and
 * passes it on as plain props. Each open surface is turned into an id, a project root, a label and
 * an icon. Clicks go back to the surface commands and the view navigation.
 */
import { use, useSyncExternalStore } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import type { IconName } from '../kit/icon.tsx';
import { noticeNeighboursOf } from '../notices/neighbours.ts';
import { useSlots } from '../shell/slot-lists.ts';
import { type MainSurface, type MainSurfaceKind, useMainSurfaces } from '../shell/surfaces/main-surfaces.ts';
import { useWindowService, WindowServicesContext } from '../shell/window-services.ts';
import { noPageTitles } from '../sidebar/neighbours.ts';
import { useOpenProjects } from '../sidebar/projects/open-projects.ts';
import { useProjectPreferences } from '../sidebar/projects/project-preferences.ts';
import { useProjectSelection } from '../sidebar/projects/project-selection.ts';
import { ProjectHome } from './project-home.tsx';

/**
 * Gives each kind its icon and the translation key for its fallback label.
 */
const KINDS: Record<MainSurfaceKind, { name: string; icon: IconName }> = {
  browser: { name: 'sidebar.view.web', icon: 'globe' },
  terminal: { name: 'sidebar.view.terminal', icon: 'terminal' },
  folder: { name: 'sidebar.view.folder', icon: 'folder' },
};

/** The project that the sidebar shows, or all of them. */
export default function ProjectHomeView() {
  const { t } = useI18n();
  const services = use(WindowServicesContext);
  // Page titles are optional in a window. The empty stand-by store lets the hook below be called
  // on every render all the same.
  const { pageTitles = noPageTitles } = services;
  const titles = useSyncExternalStore(pageTitles.subscribe, pageTitles.getSnapshot);
  const { workApprovals: approvals } = noticeNeighboursOf(services);
  const navigation = useWindowService('viewNavigation');
  const commands = useWindowService('surfaceCommands');
  const { selectedProject } = useProjectSelection();
  const { projects } = useOpenProjects();
  const { projectName } = useProjectPreferences();
  const views = useSlots('mainViews');
  // Takes the first text that is not empty: page title, address, folder path, then kind and
  // number. A terminal with ordinal 2 and none of the others gets the translated kind name
  // followed by 2.
  const labelOf = ({ tabId, kind, ordinal, url, folder }: MainSurface): string =>
    titles.get(tabId)?.title || url || folder?.path || `${t(KINDS[kind].name)} ${ordinal}`;
  return (
    <ProjectHome
      project={selectedProject}
      {...{ projects, projectName }}
      surfaces={useMainSurfaces().map((surface) => {
        // The hook feeding this map is called inside the JSX, yet without a condition, so the
        // order of hooks stays the same on every render.
        const { tabId, kind, projectRoot } = surface;
        return { tabId, projectRoot, label: labelOf(surface), icon: KINDS[kind].icon };
      })}
      onOpenSurface={commands.open}
      onOpenView={navigation.handleViewSelect}
      hasView={(view) => views.some(({ key }) => key === view)}
      workApprovals={approvals && <approvals.view onDone={() => {}} />}
    />
  );
}
